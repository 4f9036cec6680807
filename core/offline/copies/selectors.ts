import { folded } from '../../expr/common/accents';
import { castValue } from '../../expr/common/domains';
import { dated_as } from '../../expr/field-types';
import type { RecordValues } from '../../records/types';
import { NotOffline } from '../../session/connection/answer-offline';
import { is_object } from '../../session/requests/answers';

/** Conditions on members by their path, all of which hold: `{state: {$eq: 'open'}}`. */
export interface Selector {
  $and?: Selector[];
  $or?: Selector[];
  [path: string]: Conditions | Selector[] | undefined;
}

/** The values to compare with, by the name of the operator. */
interface Conditions {
  [operator: string]: unknown;
}

export type Test = (values: RecordValues) => boolean;

const no_filter = 'You are offline: "{name}" can\'t be used in a search now.';
export const not_searchable = (name: unknown) => new NotOffline(no_filter, String(name));

const operators = new Map([
  ['=', '$eq'],
  ['!=', '$ne'],
  ['<', '$lt'],
  ['<=', '$lte'],
  ['>', '$gt'],
  ['>=', '$gte'],
  ['in', '$in'],
  ['not in', '$nin'],
  ['like', '$like'],
  ['ilike', '$ilike'],
  ['not like', '$nlike'],
  ['not ilike', '$nilike'],
]);

const is_date = (value: unknown) => typeof value === 'string' && /^\d{4}-\d\d-\d\d/.test(value);

export function clause_selector([path, operator, value]: readonly unknown[], type: string | false): Selector {
  const name = operators.get(String(operator).toLowerCase());
  if (!name || typeof path !== 'string') throw not_searchable(operator);
  if (dated_as(type) && typeof value === 'string' && value && !is_date(value)) throw not_searchable(value);
  return { [path]: { [name]: cast(type, name, value) } };
}

/** Converts values to whole numbers for whole-number fields. Names and empty values stay as they are. */
function cast(type: string | false, name: string, value: unknown): unknown {
  const listed = name === '$in' || name === '$nin';
  if (!type || name.endsWith('like')) return value;
  const whole = (item: unknown) =>
    item === null || item === '' || item === false || Number.isNaN(Number.parseInt(String(item), 10))
      ? item
      : castValue(type, item, '=');
  if (Array.isArray(value)) return value.map(whole);
  return listed ? [whole(value)] : whole(value);
}

/** One selector in which every part holds. Parts with conditions on the same member are joined by `$and`. */
export function all_of(parts: Selector[]): Selector {
  const whole: Selector = {};
  const others: Selector[] = [];
  for (const part of parts) {
    const taken = Object.keys(part).some(name => name in whole);
    if (taken) others.push(part);
    else Object.assign(whole, part);
  }
  return others.length ? { ...whole, $and: [...(whole.$and ?? []), ...others] } : whole;
}

const plain = (value: unknown) => (value === undefined || value === '' ? null : value);
const truth = (value: unknown) => value === true || value === 1 || value === '1' || value === 'true';

/** Compares as the server does: an empty text is no value, a flag may be sent as "1", and an id as text. */
export function same(value: unknown, wanted: unknown): boolean {
  const [one, other] = [plain(value), plain(wanted)];
  if (Array.isArray(one)) {
    if (Array.isArray(other)) return String(one) === String(other);
    return other === null ? !one.length : one.some(item => same(item, other));
  }
  if (typeof one === 'boolean' || typeof other === 'boolean') return truth(one) === truth(other);
  return one === other || (one !== null && other !== null && String(one) === String(other));
}

function compare(value: unknown, wanted: unknown, holds: (difference: number) => boolean): boolean {
  const [one, other] = [plain(value), plain(wanted)];
  if (one === null || other === null) return false;
  if (typeof one === 'number') return holds(one - Number(other));
  const [left, right] = [String(one), String(other)];
  return holds(left < right ? -1 : left === right ? 0 : 1);
}

/** "%" stands for any text. A text without it is searched anywhere in the value. */
function pattern(wanted: unknown, fold: (text: unknown) => string): (value: unknown) => boolean {
  const text = fold(wanted);
  if (!text.includes('%')) return value => fold(value).includes(text);
  // Not a regular expression, because several "%" would make it search for minutes.
  const parts = text.split('%');
  const [first, last] = [parts[0], parts.at(-1)!];
  return value => {
    const all = fold(value);
    if (!all.startsWith(first)) return false;
    let at = first.length;
    for (const part of parts.slice(1, -1)) {
      at = all.indexOf(part, at);
      if (at < 0) return false;
      at += part.length;
    }
    return all.slice(at).endsWith(last);
  };
}

const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [value]);

const tests: { [name: string]: (wanted: unknown) => (value: unknown) => boolean } = {
  $eq: wanted => value => same(value, wanted),
  $ne: wanted => value => !same(value, wanted),
  $in: wanted => value => list(wanted).some(item => same(value, item)),
  $nin: wanted => value => !list(wanted).some(item => same(value, item)),
  $lt: wanted => value => compare(value, wanted, by => by < 0),
  $lte: wanted => value => compare(value, wanted, by => by <= 0),
  $gt: wanted => value => compare(value, wanted, by => by > 0),
  $gte: wanted => value => compare(value, wanted, by => by >= 0),
  $like: wanted => pattern(wanted, value => String(value ?? '')),
  $ilike: wanted => pattern(wanted, folded),
  $nlike: wanted => negated(tests.$like(wanted)),
  $nilike: wanted => negated(tests.$ilike(wanted)),
};
const negated = (test: (value: unknown) => boolean) => (value: unknown) => !test(value);

/** A value as the user sees it: a linked record by its name. */
export function shown(values: RecordValues, path: string): unknown {
  const linked = values[`${path}.`];
  if (!linked) return read_path(values, path);
  const name = (record: unknown) => (is_object(record) && (record.rec_name ?? record.name)) || '';
  return Array.isArray(linked) ? linked.map(name).join(', ') : name(linked);
}

/** The value at a path. A dotted path reads the linked record that is stored beside its id. */
export function read_path(values: RecordValues, path: string): unknown {
  if (Object.hasOwn(values, path)) return values[path];
  const dot = path.indexOf('.');
  if (dot < 0) return undefined;
  const linked = values[`${path.slice(0, dot)}.`];
  const rest = path.slice(dot + 1);
  if (Array.isArray(linked)) return linked.map(record => read_path(record, rest));
  return is_object(linked) ? read_path(linked, rest) : undefined;
}

/** Whether the value at a path is known. The members of a linked record are unknown without that record. */
export function has_path(values: RecordValues, path: string): boolean {
  return Object.hasOwn(values, path) || read_path(values, path) !== undefined;
}

export function compile(selector: Selector): Test {
  const parts = Object.entries(selector).map(([path, condition]): Test => {
    if (Array.isArray(condition)) {
      const parts = condition.map(compile);
      if (path === '$or') return values => parts.some(test => test(values));
      return values => parts.every(test => test(values));
    }
    const checks = Object.entries(condition ?? {}).map(([name, wanted]) => {
      const test = tests[name](wanted);
      const read = name.endsWith('like') ? shown : read_path;
      return (values: RecordValues) => test(read(values, path));
    });
    return values => checks.every(check => check(values));
  });
  return values => parts.every(part => part(values));
}

export function paths_of(selector: Selector): string[] {
  return Object.entries(selector).flatMap(([path, condition]) =>
    Array.isArray(condition) ? condition.flatMap(paths_of) : [path],
  );
}

export function without_paths(selector: Selector, paths: readonly string[]): Selector {
  const left = Object.entries(selector).filter(([path]) => !paths.includes(path));
  return Object.fromEntries(
    left.map(([name, value]) => [
      name,
      Array.isArray(value) ? value.map(part => without_paths(part, paths)) : value,
    ]),
  );
}
