import { has_own, is_data } from '../common/data';
import { read_json } from '../common/json';
import { is_temporal, type Temporal } from '../temporal';

/** A mapping with unknown members, such as a written node or the values of a record. */
export type Members = { [name: string]: unknown };
/** Where a condition looks up its names. In a list of records, a name gives the values of all of them. */
export type Context = Members | unknown[];

export const is_absent = (value: unknown): value is null | undefined => value === null || value === undefined;

export const is_mapping = (value: unknown): value is Members => is_data(value) && !Array.isArray(value);

/** True for an own member of a mapping, and for a valid position of a list. */
function has_member(value: object, name: string): boolean {
  if (!Array.isArray(value)) return has_own(value, name);
  const position = Number(name);
  return String(position) === name && position >= 0 && position < value.length && Number.isInteger(position);
}

function is_midnight(value: Temporal) {
  return !value.hours() && !value.minutes() && !value.seconds() && !value.milliseconds();
}

/** Unlike in JavaScript, empty lists, empty mappings and the time 00:00 are false. */
export function bool_truth(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return !!value;
  if (Array.isArray(value)) return value.length > 0;
  if (is_temporal(value)) return !(value.isTime && is_midnight(value));
  return Object.keys(value).length > 0;
}

const same_mark = (a?: boolean, b?: boolean) => !!a === !!b;

export function equal(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (is_absent(a) || is_absent(b)) return is_absent(a) && is_absent(b);
  if (typeof a === typeof b && typeof a !== 'object') return false;
  if (typeof a === 'boolean') return equal(Number(a), b);
  if (typeof b === 'boolean') return equal(a, Number(b));
  if (typeof a === 'object' && typeof b === 'object') {
    if (Array.isArray(a) && Array.isArray(b)) {
      return a.length === b.length && a.every((item, index) => equal(item, b[index]));
    }
    if (!is_temporal(a) || !is_temporal(b)) return false;
    // A time of day carries today's date, and can be compared with a date and time.
    const same_kind = a.isTime || b.isTime || same_mark(a.isDateTime, b.isDateTime);
    return same_mark(a.isDate, b.isDate) && same_kind && a.valueOf() === b.valueOf();
  }
  if (typeof a === 'object') return equal_to_plain(a, b);
  if (typeof b === 'object') return equal_to_plain(b, a);
  return Number(a) === Number(b); // a number and a text
}

function equal_to_plain(value: object, plain: unknown): boolean {
  if (Array.isArray(value)) return equal(value.join(','), plain);
  return is_temporal(value) && equal(value.valueOf(), plain);
}

function order_number(value: unknown): number {
  if (typeof value === 'number') return value;
  if (typeof value !== 'object') return Number(value);
  if (is_temporal(value)) return value.valueOf();
  return Array.isArray(value) ? Number(value.join(',')) : Number.NaN;
}

export function greater(a: unknown, b: unknown, or_equal: unknown): boolean {
  if (is_absent(a) || is_absent(b)) return false;
  return or_equal ? order_number(a) >= order_number(b) : order_number(a) > order_number(b);
}

export const less = (a: unknown, b: unknown, or_equal: unknown) => greater(b, a, or_equal);

/** The values of a multi-valued field, which holds a list or its JSON text. */
function list_in(value: unknown): unknown[] | undefined {
  const list = typeof value === 'string' && value.startsWith('[') ? read_json(value) : value;
  return Array.isArray(list) ? list : undefined;
}

/** True when the value contains the key or, for a list of keys, at least one of them. */
export function is_in(key: unknown, value: unknown): boolean {
  const list = list_in(value);
  if (list) return list.includes(key) || !!list_in(key)?.some(item => list.includes(item));
  return is_mapping(value) && Object.hasOwn(value, String(key));
}

function add_found(found: unknown[], value: unknown) {
  if (Array.isArray(value)) found.push(...value.filter(item => !is_absent(item)));
  else if (!is_absent(value)) found.push(value);
}

/** The data of a related record lies beside its id, under the field's name with a dot. */
function related_value(record: Members, head: string): unknown {
  const companion = `${head.replace(/^_parent_/, '')}.`;
  if (has_member(record, companion) && record[companion] !== undefined) return record[companion];
  return has_member(record, head) ? record[head] : undefined;
}

/** Collects the values that a dotted path reaches in a list of records, as one flat list. */
export function pluck_path(path: string, records: unknown[]): unknown[] {
  const dot = path.indexOf('.');
  const head = dot < 0 ? path : path.slice(0, dot);
  const found: unknown[] = [];
  for (const record of records) {
    if (!is_mapping(record)) continue;
    if (dot < 0) {
      if (has_member(record, head)) add_found(found, record[head]);
      continue;
    }
    const related = related_value(record, head);
    const list = Array.isArray(related) ? related : is_mapping(related) ? [related] : [];
    for (const value of pluck_path(path.slice(dot + 1), list)) found.push(value);
  }
  return found;
}

/** The value of a name in the context. A dotted name reaches into related records. */
export function look_up(context: Context, name: unknown, otherwise: unknown): unknown {
  if (typeof name !== 'string') return otherwise;
  if (Array.isArray(context)) return pluck_path(name, context);
  if (has_member(context, name)) return context[name] === undefined ? otherwise : context[name];
  const dot = name.indexOf('.');
  if (dot < 0) return otherwise;
  const head = name.slice(0, dot);
  const related = has_member(context, head) ? context[head] : undefined;
  if (!Array.isArray(related) && !is_mapping(related)) return otherwise;
  return look_up(related, name.slice(dot + 1), otherwise);
}

export function get_member(value: unknown, key: unknown, otherwise: unknown): unknown {
  if (!Array.isArray(value) && !is_mapping(value)) return otherwise;
  const name = String(key);
  return has_member(value, name) ? Reflect.get(value, name) : otherwise;
}
