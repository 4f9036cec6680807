/*
 * Turns the records of a calendar into a map from day to events, from which the month takes its
 * dots and the day its agenda. The map is filled and read with the same text key for a day, so
 * both sides must build it with the same function.
 */
import { moment } from '../../../core/expr/temporal';
import type { Record } from '../../../core/records/record/record';
import type { CalendarScreen } from '../../../core/views/calendar/calendar';
import { add_days, day_of, two_digits } from '../../ui/month';

/** Loads the events of the month that contains `day`. */
export function show_month(screen: CalendarScreen, day: Date) {
  // `startOf` and `endOf` change a moment in place. Without the clones, both ends of the range
  // would be one object.
  const month = moment(day);
  screen.setCalendarVisibleRange(month.clone().startOf('month'), month.clone().endOf('month'));
}

/** The maximum number of days on which one event is shown. */
const most_days = 400;
const most_dots = 4;

interface DayEvent {
  record: Record;
  color: string;
}

/**
 * Built from the local parts of the date. A key in UTC could name the neighboring day.
 */
export const day_key = (day: Date) =>
  `${day.getFullYear()}-${two_digits(day.getMonth() + 1)}-${two_digits(day.getDate())}`;

/** The days on which an event takes place, in the user's time zone. */
export function getEventDayKeys(
  screen: CalendarScreen,
  record: Record,
  start = screen.get_start_date_value(record),
): string[] {
  if (!start) return [];
  const first = day_of(start.toDate());
  // The limit is exclusive: an event from 1 May 22:00 to 3 May 00:00 gets 1 and 2 May. Without an
  // end, the limit is the next day, which leaves one key.
  const limit = screen.get_end_date_value(record, start)?.toDate() ?? add_days(first, 1);
  const keys = [day_key(first)];
  // The cap keeps an event with a very distant end from filling the map. The first day counts
  // towards it.
  for (let day = add_days(first, 1); day < limit && keys.length < most_days; day = add_days(day, 1)) {
    keys.push(day_key(day));
  }
  return keys;
}

export function getEventColor(screen: CalendarScreen, record: Record, fallback: string): string {
  const { backgroundColor, color } = screen.get_event_style(record);
  // A background that isn't a string, or is empty, is passed over for `color`, then for the
  // fallback.
  return (typeof backgroundColor === 'string' && backgroundColor) || color || fallback;
}

/** The events of each day, earliest first. */
export function events_by_day(screen: CalendarScreen, fallback: string): Map<string, DayEvent[]> {
  const days = new Map<string, DayEvent[]>();
  // `map` makes a new array, so sorting leaves the records of the screen in their order. Sorting
  // before the days are filled puts each day in order too.
  const by_start = screen.data.records
    .map(record => ({ record, start: screen.get_start_date_value(record) }))
    .sort((one, other) => Number(one.start) - Number(other.start));
  for (const { record, start } of by_start) {
    const event = { record, color: getEventColor(screen, record, fallback) };
    for (const key of getEventDayKeys(screen, record, start)) {
      const day = days.get(key);
      if (day) day.push(event);
      else days.set(key, [event]);
    }
  }
  return days;
}

/**
 * A day without events has no entry in the map, so undefined becomes an empty list. Of six events,
 * the first four get a dot.
 */
export const dots_of = (events: readonly DayEvent[] = []) =>
  events.slice(0, most_dots).map(({ color }) => color);
