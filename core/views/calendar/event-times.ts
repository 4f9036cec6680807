import { when } from 'mobx';
import { validateDate } from '../../expr/common/dates';
import {
  add_days,
  is_temporal,
  moment,
  moved_end,
  read_stored,
  read_utc,
  starts_day,
  type Temporal,
  type TemporalKind,
} from '../../expr/temporal';
import type { Domain } from '../../expr/types';
import type { Field } from '../../fields/field/field';
import type { Action } from '../../records/action/action';
import { has_changes } from '../../records/record/edits';
import type { Record } from '../../records/record/record';
import { latest_record, shown_record } from '../../records/record/replacing';
import { type SavedRecord, save_record } from '../../records/record/save';
import type { RecordId, RecordValues } from '../../records/types';
import { may_change } from '../../screens/may-change';
import { in_background } from '../../session/requests/background';
import { Failure, tell_failure } from '../../session/requests/failures';
import { is_session_over } from '../../session/session-owner';
import { set_place, take_back_place } from '../what-follows';

import type { CalendarScreen } from './calendar';
import type { CalendarEvent, Moment } from './types';

/** A copy of the given moment, which shows the same day. A text without an offset is in UTC. */
export function moment_of(value: Moment): Temporal {
  if (is_temporal(value)) return value.clone() as Temporal;
  return (typeof value === 'string' && read_utc(value)) || (moment(value) as Temporal);
}

/**
 * Whether the event fills the whole day that its stored end names. A date always means the whole day, and so does a
 * midnight if the event also begins at midnight. Any other midnight is a time, such as the end of an evening.
 */
function ends_with_day(screen: CalendarScreen, start: Temporal | null, end: Temporal): boolean {
  if (screen.end_date_field?.type === 'date') return true;
  return starts_day(end) && (!start || starts_day(start));
}

function stored(record: Record, field: Field | undefined): Temporal | null {
  const value = field && (field as { get_value(record: Record): Temporal | null }).get_value(record);
  return value?.isValid() ? value : null;
}

export function start_of(screen: CalendarScreen, event: CalendarEvent | null | undefined): Temporal | null {
  if (!event) return null;
  if (screen._isRecord(event)) return stored(event, screen.start_date_field);
  return event.start ? moment_of(event.start) : null;
}

/**
 * The end as calendars show it: the first moment after the event. Pass `start` if you have it: that saves reading it.
 */
export function end_of(
  screen: CalendarScreen,
  event: CalendarEvent | null | undefined,
  start = start_of(screen, event),
): Temporal | null {
  if (!event || !screen.end_date_field) return null;
  if (!screen._isRecord(event)) return event.end ? moment_of(event.end) : null;
  const end = stored(event, screen.end_date_field);
  if (!end) return null;
  if (ends_with_day(screen, start, end)) return add_days(end, 1);
  return start?.valueOf() === end.valueOf() ? (end.clone().add(30, 'minutes') as Temporal) : end;
}

/**
 * All events as the user goes through them: those of the chosen day as its agenda lists them, between those of earlier
 * and of later days. An event of several days belongs to the chosen one, if that is among them.
 */
export function by_day(screen: CalendarScreen): Record[] {
  const day = moment_of(screen.currentDate).startOf('day');
  const next = add_days(day, 1);
  const place_of = (start: Temporal, end: Temporal | null) => {
    if (!start.isBefore(next)) return 1;
    return (end ? end.isAfter(day) : !start.isBefore(day)) ? 0 : -1;
  };
  return screen.data.records
    .flatMap(record => {
      const start = start_of(screen, record);
      return start ? { record, start, place: place_of(start, end_of(screen, record, start)) } : [];
    })
    .sort((one, other) => one.place - other.place || Number(one.start) - Number(other.start))
    .map(({ record }) => record);
}

/** Turns the end that a calendar shows into the one to store: the reverse of `end_of`. */
export function storage_end(screen: CalendarScreen, start: Moment, end: Moment): Temporal | undefined {
  if (!end) return;
  const shown = moment_of(end);
  const from = start ? moment_of(start) : null;
  // For whole days, the shown end may be a midnight in UTC. Only the day that it shows counts.
  if (!ends_with_day(screen, from, shown)) return shown;
  const last = add_days(shown, -1);
  return from && last.isBefore(from) ? from : last;
}

/**
 * Selects the events that touch the visible range. An event without an end counts at its start. Calendars show whole
 * weeks, and the range is a day longer on each side, as other time zones have other first and last days. A list shows
 * all rows that it gets, so its range is exact.
 */
export function range_domain(screen: CalendarScreen): Domain {
  const { calendarVisibleRange: range, chosen_day } = screen;
  if (!range) return [];
  const [start, end] = [moment_of(range.start), moment_of(range.end)];
  if (screen.type !== 'list') {
    start.startOf('isoWeek');
    end.endOf('isoWeek');
  }
  const shown = events_within(screen, { start, end });
  if (!chosen_day || !shown.length) return shown;
  const day = moment_of(chosen_day);
  if (day.isBetween(start, end, undefined, '[]')) return shown;
  return ['OR', shown, events_within(screen, { start: day, end: day.clone().endOf('day') })];
}

function events_within(screen: CalendarScreen, range: { start: Moment; end: Moment }): Domain {
  const { start_date_field: first, end_date_field: last = first } = screen;
  if (!first || !last) return [];
  const margin = screen.type === 'list' ? 0 : 1;
  const begin = moment_of(range.start).subtract(margin, 'day') as Temporal;
  const to = validateDate(moment_of(range.end).add(margin, 'day') as Temporal, first.type || 'date');
  const from = validateDate(begin, last.type || 'date');
  const from_start = validateDate(begin, first.type || 'date');
  if (!from || !from_start || !to) return [];
  return [
    [first.name, '<=', to],
    [
      'OR',
      [last.name, '>=', from],
      [
        [last.name, '=', null],
        [first.name, '>=', from_start],
      ],
    ],
  ];
}

/**
 * The stored values of events that are being moved. The user may move an event again before the server answers. If all
 * fails, it returns to these values.
 */
const before_moves = new WeakMap<Record, RecordValues>();

/** Whether the user may change the times of the event. */
export function may_move(screen: CalendarScreen, event: Record): boolean {
  const { start_date_field: first, end_date_field: last } = screen;
  return !!first && !!last && may_change(event, first) && may_change(event, last);
}

/**
 * Moves an event to a new start and a new shown end. The change shows at once, and is taken back if the server refuses
 * it.
 */
export async function update_times(
  screen: CalendarScreen,
  event: CalendarEvent | null | undefined,
  start: Moment,
  end: Moment,
  is_resize: boolean,
): Promise<false | undefined> {
  const { start_date_field: first, end_date_field: last, default_save_action: save } = screen;
  if (!first || !last || !event) return;
  // A reload may have replaced the record while the user chose.
  const shown = screen.get_record_by_id(event.id as number);
  const record = shown ?? (screen._isRecord(event) ? event : undefined);
  if (!record) return;
  if (!may_move(screen, record)) {
    // The event was locked after the user had begun to move it.
    tell_failure(screen, 'undone');
    screen.redraw_events();
    return false;
  }

  const former = before_moves.get(record) ?? { ...record._values };
  const [former_start, former_end] = [stored(record, first), stored(record, last)];
  const has_no_length = !!former_start && former_start.valueOf() === former_end?.valueOf();
  const new_end = has_no_length && !is_resize ? start : storage_end(screen, start, end);
  const new_start = validateDate(moment_of(start), first.type || 'date');
  set_place(record, {
    // Moving an event without an end doesn't give it one.
    ...((former_end || is_resize) && {
      [last.name]: validateDate(new_end && moment_of(new_end), last.type || 'date'),
    }),
    [first.name]: new_start,
  });
  if (!save) return;

  before_moves.set(record, former);
  // If the user switches to another month and back, another object stands for the same event.
  const latest_move = () =>
    Math.max(...[record, shown_record(record)].map(({ work }) => work.edits.edit_of(first.name)));
  const this_move = latest_move();
  let saved = await save_move(record, save);
  // The user moved the event again during the save.
  while (saved && has_changes(saved.record)) saved = await save_move(saved.record, save);
  // This move failed, but the user has moved the event again. That move is still being saved, and decides.
  if (!saved && latest_move() > this_move) return false;
  before_moves.delete(record);
  const current = latest_record(record);
  current.work.takes_back = false;
  if (saved) {
    // The calendar may by now show the month that the event was moved to.
    screen.take_saved(record.id, saved.record._values);
    return;
  }
  take_back_place(current, former);
  screen.redraw_events();
  in_background(tell_undone(screen, record.id, first, new_start));
  return false;
}

function save_move(record: Record, save: Action): Promise<SavedRecord | false> {
  record.work.takes_back = true;
  return save_record(record, save);
}

/**
 * Tells the user that the move was undone, unless the server has done it and only its answer was lost. Reads the event
 * to find out, as the calendar may show another month by now.
 */
async function tell_undone(
  screen: CalendarScreen,
  id: RecordId,
  start: Field,
  wanted: unknown,
): Promise<void> {
  // If the session has ended, the user learns it after signing in again.
  await when(() => !is_session_over(screen));
  const row = await screen.refresh_event(id);
  const is_moved = row && !(row instanceof Failure) && row[start.name] === wanted;
  if (row && !is_moved) tell_failure(screen, 'undone');
}

/** The shown end of an event if it is moved to `start`. */
export function end_if_moved(screen: CalendarScreen, event: CalendarEvent, start: Moment): Moment {
  const [from, to] = [start_of(screen, event), end_of(screen, event)];
  return from && to ? moved_end(from, to, moment_of(start)) : start;
}

/**
 * The times of a new event. The user has chosen its day, and the server offers the time and the length as for any new
 * record. Without them, the event begins at the next full hour, and takes an hour.
 */
export function first_times(screen: CalendarScreen, chosen: Moment, offered: RecordValues): RecordValues {
  const { start_date_field: first, end_date_field: last = first } = screen;
  if (!first || !last) return {};
  const is_timed = first.type !== 'date';
  const [from, to] = [first, last].map(({ name, type }) => read_stored(offered[name], type as TemporalKind));
  const start = moment_of(chosen);
  // Only hosts with a mouse let users choose a time as well.
  if (is_timed && starts_day(start))
    start.set({ hour: from?.hour() ?? Math.min(moment().hour() + 1, 23), minute: from?.minute() ?? 0 });
  const end = from && to ? moved_end(from, to, start) : start.clone();
  if (is_timed && !(from && to)) end.add(1, 'hour');
  return {
    [last.name]: validateDate(end as Temporal, last.type),
    [first.name]: validateDate(start, first.type),
  };
}
