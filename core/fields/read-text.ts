import { with_few_accents } from '../expr/common/accents';
import { moment, read_time, server_formats, type Temporal, type TemporalKind } from '../expr/temporal';
import type { Locale } from '../session/language/locale';

/** Converts text that users paste or type, including from spreadsheets, to values of fields. */

const same_text = (one: unknown, other: string) =>
  with_few_accents(String(one ?? ''))
    .trim()
    .localeCompare(with_few_accents(other).trim(), undefined, { sensitivity: 'accent' }) === 0;

/** The option with this label. Undefined when there is none, or more than one. */
export function by_label<T>(
  options: readonly T[],
  text: string,
  label: (option: T) => unknown,
): T | undefined {
  const exact = options.filter(option => String(label(option) ?? '').trim() === text.trim());
  const found = exact.length ? exact : options.filter(option => same_text(label(option), text));
  return found.length === 1 ? found[0] : undefined;
}

/** Finds options by labels, separated by commas, semicolons or lines. Labels may contain these themselves. */
export function each_by_label<T>(
  options: readonly T[],
  text: string,
  label: (option: T) => unknown,
): T[] | undefined {
  const whole = by_label(options, text, label);
  if (whole) return [whole];
  const names = text.split(/[,;\n]/).filter(name => name.trim());
  const found = names.map(name => by_label(options, name, label));
  return found.includes(undefined) ? undefined : (found as T[]);
}

const yes = ['true', 'yes', 'sí', 'si', 'x', '1', '✓', 'verdadero'];
const no = ['false', 'no', '0', 'falso'];
export function read_flag(text: string): boolean | undefined {
  const word = text.trim().toLowerCase();
  return yes.includes(word) ? true : no.includes(word) ? false : undefined;
}

/** Variants of a date format that also accept one-digit days and months, and two-digit years. */
function loosened(format: string): string[] {
  const days = [format, format.replace('DD', 'D')];
  const months = days.flatMap(each => [each, each.replace(/\bMM\b/, 'M')]);
  return [...new Set(months.flatMap(each => [each, each.replace('YYYY', 'YY')]))];
}
const time_formats = ['HH:mm:ss', 'H:mm:ss', 'HH:mm', 'H:mm', 'h:mm:ss A', 'h:mm A'];

/** Accepts the user's date format with any separators, and the server's format. */
function read_day(text: string, format: string): Temporal | undefined {
  const plain = (value: string) => value.trim().replace(/[\s./-]+/g, '/');
  const value = moment(plain(text), ['YYYY/MM/DD', 'YYYY/M/D', ...loosened(plain(format))], true);
  return value.isValid() ? value : undefined;
}
function read_clock(text: string): Temporal | undefined {
  // Not in local time: on the day when clocks go forward, 2:30 doesn't exist there.
  const value = moment.utc(text.trim(), time_formats, true);
  return value.isValid() ? value : (read_time(text.trim()) ?? undefined);
}

/** Converts a date or time to the text that the server stores. */
export function read_moment(
  text: string,
  kind: TemporalKind,
  locale: Locale | undefined,
): string | undefined {
  const format = (locale && locale.moment_format(locale.formats.date)) || 'DD/MM/YYYY';
  if (kind === 'time') return read_clock(text)?.format(server_formats.time);
  if (kind === 'date') return read_day(text, format)?.format(server_formats.date);
  const [, date = text, time] = /^(.*?\d)[T ,]+(\d{1,2}:\d\d.*)$/.exec(text.trim()) ?? [];
  const day = read_day(date, format);
  const clock = time ? read_clock(time) : day?.clone().startOf('day');
  if (!day || !clock) return undefined;
  const [hour, minute, second] = [clock.hour(), clock.minute(), clock.second()];
  return day.clone().set({ hour, minute, second }).utc().format(server_formats.datetime);
}
