import { has_own } from '../expr/common/data';

/** Reads a member of plain data by a name from outside. Objects of the app have no such members. */
export const own = <T>(object: { readonly [name: string]: T } | undefined, name: string): T | undefined =>
  has_own(object, name) ? object[name] : undefined;

/** An object without a prototype, for names that come from outside. */
export const by_name = <T>(entries: Iterable<readonly [string, T]>): { readonly [name: string]: T } =>
  Object.assign(Object.create(null), Object.fromEntries(entries));
