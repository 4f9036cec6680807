import moment from 'moment';
import 'moment/locale/es.js';

/**
 * The one door to the date library. A temporal value is an instant read in local time or in UTC; a mark
 * says whether it stands for a date, a date and time, or a time of day. The library's setters change the
 * value itself: `clone()` what you were given before you call them.
 */
export type Temporal = moment.Moment & TemporalMarks;
export type TemporalKind = 'date' | 'datetime' | 'time';
interface TemporalMarks {
  isDate?: boolean;
  isDateTime?: boolean;
  isTime?: boolean;
}

export { moment };

// Importing a language also switches to it.
moment.locale('en');

/** The languages whose month and day names the library has here. English is its own. */
export const known_language = (lang: string) => (moment.locales().includes(lang) ? lang : 'en');

// A clone keeps its marks.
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

const server_text = /^(?:(\d{4})-(\d\d)-(\d\d))?(?:^|[ T]|$)(?:(\d\d):(\d\d)(?::(\d\d))?)?$/;

/**
 * The parts of a text in one of the server's own forms: year, month (from 0), day, hours, minutes, seconds. A list
 * draws hundreds of them, and the library's reader takes twenty times as long; it reads all other forms.
 */
function server_parts(text: string, kind: TemporalKind): number[] | undefined {
  const [, year, month, day, hour, minute, second] = server_text.exec(text) ?? [];
  if ((year !== undefined) === (kind === 'time') || (hour !== undefined) === (kind === 'date')) return;
  const time = [Number(hour), Number(minute), Number(second ?? 0)];
  if (kind === 'time') return time;
  const date = [Number(year), Number(month) - 1, Number(day)];
  return kind === 'date' ? date : [...date, ...time];
}

/** A time of day in "HH:mm:ss" or "HH:mm", on today's date; null when it does not read. */
export function read_time(text: string): Temporal | null {
  const parts = server_parts(text, 'time');
  if (!parts) return null;
  const value = moment({ hour: parts[0], minute: parts[1], second: parts[2] });
  return value.isValid() ? marked(value, 'time') : null;
}

/** A value from the server or a host as an instant in UTC; a text without an offset is in UTC already. */
export function read_utc(value: string | number | Date | moment.Moment): Temporal | null {
  const parts = typeof value === 'string' ? server_parts(value, 'datetime') : undefined;
  const read = parts
    ? moment.utc(parts)
    : typeof value === 'string'
      ? moment.utc(value, moment.ISO_8601)
      : moment.utc(value);
  return read.isValid() ? (read as Temporal) : null;
}

/** The calendar date that a value itself shows, at local midnight. No time zone moves it. */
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
 * A stored field value as conditions compare it: the local midnight of a date, the local reading of a
 * date-time in UTC, a time of day. Null when it is empty or does not read.
 */
export function read_stored(value: unknown, kind: TemporalKind): Temporal | null {
  if (value === null || value === undefined || value === '' || value === false) return null;
  if (kind === 'date') return read_date(value as string);
  if (kind === 'time') return is_temporal(value) ? marked(value, 'time') : read_time(String(value));
  const instant = read_utc(value as string);
  return instant && marked(instant.local(), 'datetime');
}
