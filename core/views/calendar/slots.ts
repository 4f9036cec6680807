import { add_days, moment, type Temporal } from '../../expr/temporal';
import { moment_of } from './event-times';
import type { SlotInfo } from './types';

/** A day or a span of time that the user has selected, in hosts with a pointer. */
export interface CalendarSlot {
  date: Temporal;
  start: Temporal;
  end: Temporal | undefined;
}

interface SlotSelection {
  selectedSlots: readonly CalendarSlot[];
  lastClickedSlot: CalendarSlot | null;
}

export interface ModifierKeys {
  shiftKey?: boolean;
  ctrlKey?: boolean;
  metaKey?: boolean;
}

export const day_of = (value: Temporal) => value.clone().local().startOf('day') as Temporal;

export function slot_of(info: SlotInfo | null | undefined): CalendarSlot | null {
  if (!info?.start) return null;
  const start = moment_of(info.start);
  return { date: day_of(start), start, end: info.end ? moment_of(info.end) : undefined };
}

export const day_key = (date: Temporal) => moment(date).local().format('YYYY-MM-DD');

function days_between(one: Temporal, other: Temporal): CalendarSlot[] {
  const [first, last] = one.isBefore(other) ? [one, other] : [other, one];
  const slots: CalendarSlot[] = [];
  for (let date = first; !date.isAfter(last); date = add_days(date, 1)) {
    const end = date.clone().endOf('day') as Temporal;
    slots.push({ date, start: date.clone() as Temporal, end });
  }
  return slots;
}

/**
 * The selection after a click on a day. With Shift, it holds all days since the last click. Ctrl adds the day or
 * removes it.
 */
export function after_click(
  { selectedSlots, lastClickedSlot }: SlotSelection,
  slot: CalendarSlot,
  keys: ModifierKeys,
): readonly CalendarSlot[] {
  if (keys.shiftKey && lastClickedSlot) return days_between(lastClickedSlot.date, slot.date);
  if (!keys.ctrlKey && !keys.metaKey) return [slot];
  const others = selectedSlots.filter(({ date }) => day_key(date) !== day_key(slot.date));
  return others.length < selectedSlots.length ? others : [...selectedSlots, slot];
}
