/** Reads a member by a name from outside, such as "constructor", which every plain object seems to have. */
export function own<T>(object: { readonly [name: string]: T } | undefined, name: string): T | undefined {
  return object && Object.hasOwn(object, name) ? object[name] : undefined;
}

/** An object without a prototype, for names that come from outside. */
export const by_name = <T>(entries: Iterable<readonly [string, T]>): { readonly [name: string]: T } =>
  Object.assign(Object.create(null), Object.fromEntries(entries));

/**
 * Leaves members out of copies such as `{ ...screen }`. A script of a view can make the app copy a screen into a record's
 * values, and from there could reach the session.
 */
export function leave_out_of_copies<T extends object>(object: T, names: readonly (keyof T)[]) {
  for (const name of names)
    Object.defineProperty(object, name, { configurable: true, enumerable: false, writable: true });
}
