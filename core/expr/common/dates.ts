import {
  is_temporal,
  marked,
  read_date,
  read_time,
  read_utc,
  server_formats,
  type Temporal,
} from '../temporal';
import { validateNumber } from './numbers';

export { server_formats };

/** Display formats for places where no locale gives others. */
export const formats = {
  date: 'DD-MM-YYYY',
  datetime: 'DD-MM-YYYY HH:mm:ss',
  time: 'HH:mm:ss',
} as const;

type DateValue = string | number | Date | Temporal | null | undefined | false;

function time_of(value: Exclude<DateValue, null | undefined | false>): Temporal | null {
  if (typeof value === 'string') return read_time(value);
  if (is_temporal(value))
    return value.isValid() ? marked(value.isTime ? value : value.clone().local(), 'time') : null;
  return read_utc(value)?.local() ?? null;
}

/** The value as a text in the server's format. Null when it is empty or unreadable. */
export function validateDate(value: DateValue, type: string): string | null {
  if (!value) return null;
  if (type === 'time') return time_of(value)?.format(server_formats.time) ?? null;
  if (type === 'date') return read_date(value)?.format(server_formats.date) ?? null;
  return read_utc(value)?.format(server_formats.datetime) ?? null;
}

/** A server value in its display form. */
export function formatDate(value: DateValue, type: string): string {
  if (!value) return '';
  if (type === 'time') return time_of(value)?.format(formats.time) ?? String(value);
  if (type === 'date') return read_date(value)?.format(formats.date) ?? String(value);
  return read_utc(value)?.local().format(formats.datetime) ?? String(value);
}

/** Converters of typed text, by field type. */
export const validateInput = {
  integer: validateNumber,
  float: validateNumber,
  numeric: validateNumber,
  char: (text: string) => text,
};
