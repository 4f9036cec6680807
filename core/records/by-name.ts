/** Reads a member by a name from outside, such as "constructor", which every plain object seems to have. */
export function own<T>(object: { readonly [name: string]: T } | undefined, name: string): T | undefined {
  return object && Object.hasOwn(object, name) ? object[name] : undefined;
}

/** An object without a prototype, for names that come from outside. */
export const by_name = <T>(entries: Iterable<readonly [string, T]>): { readonly [name: string]: T } =>
  Object.assign(Object.create(null), Object.fromEntries(entries));
