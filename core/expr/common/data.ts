type Data = { readonly [name: string]: unknown };

export interface AnyClass {
  prototype: object;
  /** What scripts of views see of the objects. `scripts/visible.ts` explains it. */
  script_members?: 'all' | readonly string[];
}

const is_class_of = (made_by: unknown, prototype: object): made_by is AnyClass =>
  typeof made_by === 'function' && made_by.prototype === prototype;

export const is_prototype = (value: object) =>
  Object.hasOwn(value, 'constructor') && is_class_of(value.constructor, value);

/** Finds an object's class by its prototypes. Data may carry a "constructor" of its own, which doesn't count. */
export function class_of(object: object): AnyClass | undefined {
  let at: object | null = Object.getPrototypeOf(object);
  while (at && !is_prototype(at)) at = Object.getPrototypeOf(at);
  return at?.constructor as AnyClass | undefined;
}

/** `Object.prototype`, or that of an outer page, which has built-in objects of its own and can hand in data. */
export const is_root = (prototype: object): boolean =>
  prototype === Object.prototype || Object.getPrototypeOf(prototype) === null;

/** True for lists, and for objects without a class. */
export function is_data(value: unknown): value is Data {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: object | null = Object.getPrototypeOf(value);
  return prototype === null || Array.isArray(value) || is_root(prototype);
}

/**
 * False for objects of which scripts see only some members, such as the connection. They are no values: a script can
 * make the app copy all members of a screen into plain data, and put them where another name leads further.
 */
export const may_be_value = (value: unknown): boolean =>
  typeof value !== 'object' ||
  value === null ||
  is_data(value) ||
  !Array.isArray(class_of(value)?.script_members);

/**
 * Whether plain data has a member of this name. Names that come from data, such as the path of a condition, must lead
 * no further: an object of the app leads to the session, and every object to "constructor".
 */
export const has_own = (object: unknown, name: string): object is Data =>
  // MobX tracks only `in`. With it, a member that is added later redraws what has looked for it.
  is_data(object) && name in object && Object.hasOwn(object, name) && may_be_value(object[name]);

/** Freezes data that all sessions share. A script of one user's view could change it for the next user. */
export function frozen<T>(data: T): T {
  if (is_data(data)) for (const member of Object.values(Object.freeze(data))) frozen(member);
  return data;
}

/**
 * A copy for one session of data that the host keeps for all. What a script changes in it ends with the session.
 * Functions stay what they are, and so do React's components, which can be plain objects.
 */
export function own_copy<T>(data: T): T {
  if (!is_data(data) || '$$typeof' in data) return data;
  if (Array.isArray(data)) return data.map(own_copy) as T;
  return Object.fromEntries(Object.entries(data).map(([name, member]) => [name, own_copy(member)])) as T;
}
