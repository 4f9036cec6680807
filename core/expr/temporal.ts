import moment from 'moment';
import 'moment/locale/es.js';
import { frozen } from './common/data';

/**
 * The only module that imports the date library. A `Temporal` is an instant in local time or in UTC. Its mark says
 * whether it means a date, a date and time, or a time of day. The library's setters change the value itself, so
 * `clone()` a value before you call them.
 */
export type Temporal = moment.Moment & TemporalMarks;
export type TemporalKind = 'date' | 'datetime' | 'time';
interface TemporalMarks {
  isDate?: boolean;
  isDateTime?: boolean;
  isTime?: boolean;
}

export { moment };

// Importing a language also selects it, so select English again.
moment.locale('en');

// The names of months are the same for all sessions. On first use the library changes its short
// formats, such as "ll", and its eras, which "yyyy" needs.
for (const language of moment.locales().map(moment.localeData)) {
  (language as moment.Locale & { eras(): unknown }).eras();
  for (const format of ['l', 'll', 'lll', 'llll'] as const) language.longDateFormat(format as 'L');
  Object.values(language).forEach(frozen);
}

/** The language without its country, if its month and day names are loaded. Otherwise English. */
export const known_language = (lang: string) =>
  moment.locales().find(name => name === lang.split(/[-_]/)[0]) ?? 'en';

// The library tries every beginning of a language's name. A script of a view could block the app with a very long name.
const { locale } = moment.fn;
const shortened = (name: unknown) => String(is_temporal(name) ? name.locale() : name).slice(0, 35);
moment.fn.locale = function (this: moment.Moment, name: moment.LocaleSpecifier) {
  return locale.call(this, Array.isArray(name) ? name.slice(0, 10).map(shortened) : name && shortened(name));
} as typeof locale;

// Makes clones keep their marks.
(moment as unknown as { momentProperties: string[] }).momentProperties.push('isDate', 'isDateTime', 'isTime');

export const server_formats = {
  date: 'YYYY-MM-DD',
  datetime: 'YYYY-MM-DD HH:mm:ss',
  time: 'HH:mm:ss',
} as const;

export const is_temporal = (value: unknown): value is Temporal => moment.isMoment(value);

/** A copy that carries the mark of its kind, and no other. */
export function marked(value: moment.Moment, kind: TemporalKind | undefined): Temporal {
  const copy = value.clone() as Temporal;
  copy.isDate = kind === 'date';
  copy.isDateTime = kind === 'datetime';
  copy.isTime = kind === 'time';
  return copy;
}

/**
 * Whether a day begins with this moment, in local time. Where clocks change at midnight, as in Chile and Egypt, one day
 * of the year begins at 1:00. Faster than the library's comparisons, as a calendar can show hundreds of events.
 */
export function starts_day(value: moment.Moment): boolean {
  const date = new Date(value.valueOf());
  return date.getTime() === new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();
}

/** Changes the date of a value. The start of a day becomes the start of the other day, even if one of them is at 1:00. */
export function change_date(value: Temporal, change: (value: Temporal) => void): Temporal {
  const is_start = value.isLocal() && starts_day(value);
  change(value);
  return is_start ? (value.startOf('day') as Temporal) : value;
}

/** A copy of the value, some days later. */
export const add_days = (value: moment.Moment, days: number): Temporal =>
  change_date(value.clone() as Temporal, copy => copy.add(days, 'days'));

/** What clocks show at this moment, as a time in UTC, where each day has 24 hours. */
function on_clocks(value: moment.Moment) {
  const parts = value.toArray();
  // Where clocks change at midnight, one day of the year begins at 1:00.
  return moment.utc(value.isLocal() && starts_day(value) ? parts.slice(0, 3) : parts);
}

/**
 * The end of a span of time if its start moves from `from` to `start`. Counts its length as clocks show it: whole days
 * stay whole, and a shift from 8:00 to 21:00 keeps these hours, even if the clocks change meanwhile.
 */
export function moved_end(from: Temporal, end: Temporal, start: Temporal): Temporal {
  // An end without a time only follows the day.
  const place = (value: Temporal) => (end.isDate ? on_clocks(value).startOf('day') : on_clocks(value));
  const moved = place(start).add(place(end).diff(place(from)));
  return (start.isLocal() ? moment(moved.toArray()) : moved) as Temporal;
}

const server_text = /^(?:(\d{4})-(\d\d)-(\d\d))?(?:^|[ T]|$)(?:(\d\d):(\d\d)(?::(\d\d))?)?$/;

/**
 * Splits a text in the server's own format into year, month (from 0), day, hours, minutes and seconds. A list shows
 * hundreds of dates, and the library's parser takes twenty times as long. It is used for all other formats.
 */
function server_parts(text: string, kind: TemporalKind): number[] | undefined {
  const [, year, month, day, hour, minute, second] = server_text.exec(text) ?? [];
  if ((year !== undefined) === (kind === 'time') || (hour !== undefined) === (kind === 'date')) return;
  const time = [Number(hour), Number(minute), Number(second ?? 0)];
  if (kind === 'time') return time;
  const date = [Number(year), Number(month) - 1, Number(day)];
  return kind === 'date' ? date : [...date, ...time];
}

/** A time of day in "HH:mm:ss" or "HH:mm", with today's date. Null when unreadable. */
export function read_time(text: string): Temporal | null {
  const parts = server_parts(text, 'time');
  if (!parts) return null;
  const value = moment({ hour: parts[0], minute: parts[1], second: parts[2] });
  return value.isValid() ? marked(value, 'time') : null;
}

/** A value from the server or a host as an instant in UTC. A text without an offset is taken as UTC. */
export function read_utc(value: string | number | Date | moment.Moment): Temporal | null {
  const parts = typeof value === 'string' ? server_parts(value, 'datetime') : undefined;
  const read = parts
    ? moment.utc(parts)
    : typeof value === 'string'
      ? moment.utc(value, moment.ISO_8601)
      : moment.utc(value);
  return read.isValid() ? (read as Temporal) : null;
}

/** The calendar date that a value shows, at local midnight. The time zone never changes the date. */
export function read_date(value: string | number | Date | moment.Moment): Temporal | null {
  const parts = typeof value === 'string' ? server_parts(value, 'date') : undefined;
  if (parts) {
    const day = moment(parts);
    return day.isValid() ? marked(day, 'date') : null;
  }
  const read = typeof value === 'string' ? moment.parseZone(value, moment.ISO_8601) : moment(value);
  return read.isValid() ? marked(moment([read.year(), read.month(), read.date()]), 'date') : null;
}

/**
 * A stored field value as conditions compare it: a date at local midnight, a date and time in local time, or a time of
 * day. Null when empty or unreadable.
 */
export function read_stored(value: unknown, kind: TemporalKind): Temporal | null {
  if (value === null || value === undefined || value === '' || value === false) return null;
  if (kind === 'date') return read_date(value as string);
  if (kind === 'time') return is_temporal(value) ? marked(value, 'time') : read_time(String(value));
  const instant = read_utc(value as string);
  return instant && marked(instant.local(), 'datetime');
}
