/**
 * What stands under a name that comes from outside. Fields may be called "constructor" or "valueOf", which every plain
 * object seems to have.
 */
export function own<T>(object: { readonly [name: string]: T } | undefined, name: string): T | undefined {
  return object && Object.hasOwn(object, name) ? object[name] : undefined;
}
