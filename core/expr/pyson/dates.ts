/*
 * Turns the members of a date or date-time node into a moment. A base is chosen from the node's
 * start or the clock, the absolute parts overwrite it, and the relative parts are added last,
 * except that preview sets the time after adding the date offsets. The helpers change the moment
 * they are given in place and return nothing. Today's midnight, the end of that day and the zone
 * offset are kept between calls.
 */
import { change_date, is_temporal, marked, moment, read_date, type Temporal } from '../temporal';
import type { Members } from './values';

type Unit = 'year' | 'month' | 'date' | 'hour' | 'minute' | 'second' | 'millisecond';

function set_date(value: Temporal, year: unknown, month: unknown, day: unknown) {
  change_date(value, () => {
    if (year) value.year(Number(year));
    // Months count from 1 here and from 0 in moment, so 13 becomes January of the next year. The
    // month goes before the day because moment shortens the day to fit: 31 January with month 2
    // gives 28 February 2026, while day 31 set in June runs on to 1 July.
    if (month) value.month(Number(month) - 1);
    if (day) value.date(Number(day));
  });
}

function set_time(value: Temporal, hour: unknown, minute: unknown, second: unknown, microsecond: unknown) {
  // Nodes count microseconds but moment holds milliseconds, so 1500 is cut to 1.
  const parts: [Unit, unknown][] = [
    ['hour', hour],
    ['minute', minute],
    ['second', second],
    ['millisecond', typeof microsecond === 'number' ? Math.trunc(microsecond / 1000) : microsecond],
  ];
  for (const [unit, part] of parts) {
    // Zero is a real hour or minute, so only null and undefined leave a unit as it was.
    if (part !== null && part !== undefined) value.set(unit, Number(part));
  }
}

function add_date(value: Temporal, years: unknown, months: unknown, days: unknown) {
  change_date(value, () => {
    if (years) value.add(Number(years), 'years');
    if (months) value.add(Number(months), 'months');
    if (days) value.add(Number(days), 'days');
  });
}

function add_time(
  value: Temporal,
  hours: unknown,
  minutes: unknown,
  seconds: unknown,
  microseconds: unknown,
) {
  if (hours) value.add(Number(hours), 'hours');
  if (minutes) value.add(Number(minutes), 'minutes');
  if (seconds) value.add(Number(seconds), 'seconds');
  if (microseconds) value.add(Number(microseconds) / 1000, 'milliseconds');
}

/**
 * These starting values fit no current time, so the first call computes the day.
 */
let today: Temporal = marked(moment(0), 'date');
let tomorrow = 0;
let offset = 0;

/** Local midnight of today. The value is shared: clone it before you change it. */
function current_day(): Temporal {
  const now = Date.now();
  // The time zone can change while the app runs, and the start of the day with it.
  const offset_now = new Date(now).getTimezoneOffset();
  if (now < today.valueOf() || now >= tomorrow || offset_now !== offset) {
    offset = offset_now;
    today = marked(moment(now).startOf('day'), 'date');
    // Adding a day keeps the local hour, so a day that begins at 1:00 needs the second startOf to
    // reach the next midnight.
    tomorrow = today.clone().add(1, 'day').startOf('day').valueOf();
  }
  return today;
}

function date_base(start: unknown): Temporal {
  if (!is_temporal(start)) return current_day().clone();
  if (start.isDateTime) return read_date(start) ?? start.clone();
  return (start.isDate ? start : current_day()).clone();
}

function datetime_base(start: unknown): Temporal {
  if (is_temporal(start)) {
    if (start.isDateTime) return start.clone();
    if (start.isDate) return marked(read_date(start) ?? start, 'datetime');
  }
  // The base is in UTC, so the hours that set_time writes are UTC hours.
  return marked(moment.utc(), 'datetime');
}

/** Evaluates a "Date" object whose members are already evaluated. */
export function evaluate_date(object: Members): Temporal {
  const value = date_base(object.start);
  set_date(value, object.y, object.M, object.d);
  add_date(value, object.dy, object.dM, object.dd);
  return value;
}

/** Evaluates a "DateTime" object whose members are already evaluated. */
export function evaluate_datetime(object: Members): Temporal {
  const value = datetime_base(object.start);
  set_date(value, object.y, object.M, object.d);
  set_time(value, object.h, object.m, object.s, object.ms);
  add_date(value, object.dy, object.dM, object.dd);
  add_time(value, object.dh, object.dm, object.ds, object.dms);
  return value;
}

/** The value that editors show for a date object. It ignores the object's start and counts from now. */
export function preview(object: Members): Temporal {
  const value: Temporal = moment();
  set_date(value, object.y, object.M, object.d);
  add_date(value, object.dy, object.dM, object.dd);
  set_time(value, object.h, object.m, object.s, object.ms);
  add_time(value, object.dh, object.dm, object.ds, object.dms);
  return value;
}
