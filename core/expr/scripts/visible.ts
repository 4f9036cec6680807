/**
 * What scripts see of the host: the members of the objects handed to them and of what these lead to. Never
 * constructors, prototypes or the host's own objects, through which the whole app could be reached, and
 * never what signs requests.
 */

/** A class may name the only members that scripts see of it, in `static readonly script_members`. */
interface GuardedClass {
  script_members?: readonly string[];
}

const hidden_names = /^(?:constructor|prototype|__proto__|caller|callee|arguments)$/;
const secret_names = /^_*(?:token|password|authorization|headers|getHeaders|storage)$/i;

const built_in = new Set<unknown>();

function add_with_prototype(value: unknown) {
  if (typeof value !== 'function' && (typeof value !== 'object' || value === null)) return;
  built_in.add(value);
  if (typeof value === 'function' && value.prototype) built_in.add(value.prototype);
}

/** Collected at the first script: the host has set up its globals by then. */
function collect_built_in() {
  add_with_prototype(globalThis);
  for (const { value } of Object.values(Object.getOwnPropertyDescriptors(globalThis)))
    add_with_prototype(value);
  for (const prototype of [Object.prototype, Function.prototype]) {
    built_in.add(prototype);
    for (const { value, get, set } of Object.values(Object.getOwnPropertyDescriptors(prototype))) {
      for (const part of [value, get, set]) if (typeof part === 'function') built_in.add(part);
    }
  }
}

const is_prototype = (value: object) =>
  Object.hasOwn(value, 'constructor') &&
  typeof value.constructor === 'function' &&
  value.constructor.prototype === value;

/** Kinds that the host's language, and not its window or device, provides. */
const plain_kinds =
  /^\[object (?:Object|Array|Function|AsyncFunction|GeneratorFunction|Map|Set|WeakMap|Promise|Error|Blob|File|Response|Headers|AbortController|AbortSignal|ArrayBuffer|\w+Array|(?:Map|Set|Array|String) Iterator|Generator)\]$/;

/** Whether a value may cross to a script at all. */
export function may_cross(value: object): boolean {
  if (!built_in.size) collect_built_in();
  if (built_in.has(value)) return false;
  if (typeof value === 'function') return true;
  return plain_kinds.test(Object.prototype.toString.call(value)) && !is_prototype(value);
}

const guarded = (object: object) => (object.constructor as GuardedClass | undefined)?.script_members;

/** What a class names for scripts is there to be read and called: others rely on it. */
export const may_change = (object: object, name: string): boolean =>
  !guarded(object) && !is_hidden(object, name);

export function is_hidden(object: object, name: string): boolean {
  if (hidden_names.test(name) || secret_names.test(name)) return true;
  const members = guarded(object);
  return members !== undefined && !members.includes(name);
}

const is_position = (name: string) => name === 'length' || /^(?:0|[1-9]\d*)$/.test(name);

/** A list's positions and what an observable list adds; scripts bring the usual methods of lists themselves. */
const has_list_member = (list: unknown[], name: string) =>
  is_position(name)
    ? name === 'length' || Number(name) < list.length
    : !(name in Array.prototype) && name in list;

export function has_member(object: object, name: string): boolean {
  if (typeof object === 'function' || is_hidden(object, name)) return false;
  if (Array.isArray(object)) return has_list_member(object, name);
  return name in object && !(name in Object.prototype && inherits_from_object(object, name));
}

/** "toString" and its like count only where a class brings its own. */
function inherits_from_object(object: object, name: string): boolean {
  let at: object | null = object;
  while (at && !Object.hasOwn(at, name)) at = Object.getPrototypeOf(at);
  return at === Object.prototype || at === null;
}
