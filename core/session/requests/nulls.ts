import { is_object } from './answers';

/** Here null is a value: an option that stands for none, or the group of records without a value. */
const values = new Set(['id', 'value', 'editable']);

/** The result for each object, so that a cached answer always gives the same one. */
const made = new WeakMap<object, unknown>();

/** A copy without members that are null, at any depth. An object without any is given back as it is. */
export function without_nulls<T>(given: T): T {
  if (typeof given !== 'object' || given === null) return given;
  let result = made.get(given) as T | undefined;
  if (result === undefined) {
    result = (Array.isArray(given) ? of_list(given) : is_object(given) ? of_object(given) : given) as T;
    made.set(given, result);
  }
  return result;
}

function of_list(list: unknown[]): unknown[] {
  const items = list.map(without_nulls);
  return items.some((item, at) => item !== list[at]) ? items : list;
}

function of_object(object: { [name: string]: unknown }): { [name: string]: unknown } {
  // This is a part of an expression, and its members are values.
  if ('__class__' in object) return object;
  const entries = Object.entries(object);
  const kept = entries.flatMap(([name, member]): [string, unknown][] => {
    if (values.has(name)) return [[name, member]];
    return member === null ? [] : [[name, without_nulls(member)]];
  });
  const is_same = kept.length === entries.length && kept.every(([, member], at) => member === entries[at][1]);
  return is_same ? object : Object.fromEntries(kept);
}
