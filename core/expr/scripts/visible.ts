import { ObservableMap, ObservableSet } from 'mobx';
import { type AnyClass, class_of, is_data, is_prototype, is_root } from '../common/data';
import { made_once } from '../common/made-once';
import { moment } from '../temporal';
import { session } from './caller';

/**
 * Decides what scripts see of the app's objects. They get plain data as it is. They get an object of a class only if the
 * class says `static readonly script_members = 'all'`. In place of any other object they get a front object, which has
 * the members that the class names there, or none. When a script hands the front back, the app's own code gets only the
 * front as well, and finds nothing behind it.
 *
 * 'all' is for objects that scripts work on, such as records and fields. Scripts may replace members there, and so change
 * what the object's methods do. So none of these methods may read or write the device's storage.
 */

const is_object = (value: unknown): value is object => typeof value === 'object' && value !== null;

const collections = 'add clear delete entries forEach get has keys set size values';
const dates = `add clone date dates day dayOfYear days daysInMonth diff endOf format from fromNow get hour hours isAfter
  isBefore isBetween isDST isDate isDateTime isLeapYear isLocal isSame isSameOrAfter isSameOrBefore isTime isUTC isValid
  isoWeek isoWeekYear isoWeekday isoWeeks local locale millisecond milliseconds minute minutes month months quarter
  quarters second seconds set startOf subtract to toArray toDate toISOString toJSON toNow toObject toString unix utc
  utcOffset valueOf week weekYear weekday weeks year years`;

/** Objects of libraries hold no secrets, and the app needs them back. Scripts see only these members of them. */
const of_libraries = new Map<unknown, ReadonlySet<string>>([
  [ObservableMap, new Set(collections.split(' '))],
  [ObservableSet, new Set(collections.split(' '))],
  [moment.fn.constructor, new Set(dates.split(/\s+/))],
]);

const built_in = new Set<unknown>();

/** Whether scripts see this member on the objects of the class. */
function shows(made_by: AnyClass, name: string): boolean {
  if (built_in.has(made_by)) return true;
  const names = of_libraries.get(made_by) ?? made_by.script_members ?? [];
  return names === 'all' || [...names].includes(name);
}

function add_with_prototype(value: unknown) {
  if (typeof value !== 'function' && !is_object(value)) return;
  built_in.add(value);
  if (typeof value === 'function' && value.prototype) built_in.add(value.prototype);
}

function no_code() {
  throw new TypeError('Texts are no code here');
}

/** Collected at the first script, because the host has set up its globals by then. */
function collect_built_in() {
  // The "constructor" of any function can compile code, and a script could make the app read it by name.
  for (const made of [() => {}, async () => {}, function* () {}, async function* () {}])
    Object.defineProperty(Object.getPrototypeOf(made), 'constructor', { value: no_code });
  add_with_prototype(globalThis);
  for (const { value } of Object.values(Object.getOwnPropertyDescriptors(globalThis)))
    add_with_prototype(value);
  // Phones make these when they are first read.
  for (const name of ['AbortController', 'Blob', 'File', 'Headers', 'Response'])
    add_with_prototype(Reflect.get(globalThis, name));
  for (const prototype of [Object.prototype, Function.prototype]) {
    built_in.add(prototype);
    for (const { value, get, set } of Object.values(Object.getOwnPropertyDescriptors(prototype))) {
      for (const part of [value, get, set]) if (typeof part === 'function') built_in.add(part);
    }
  }
}

// What scripts get

/** Kinds of objects that come with the language, and not with the window or the device. */
const plain_kinds =
  /^\[object (?:Object|Array|Map|Set|WeakMap|Promise|Error|Blob|File|Response|Headers|AbortController|AbortSignal|ArrayBuffer|\w+Array|(?:Map|Set|Array|String) Iterator|Generator)\]$/;

/** Fronts, and functions of scripts. Scripts get these as they are, whatever their class says. */
export const passed_as_is = new WeakSet<object>();
/** By session. */
const fronts = new WeakMap<object, WeakMap<object, object>>();
const object_behind = new WeakMap<object, object>();

/** What a script gets in place of an object or a function. Undefined if it gets nothing. */
export function for_scripts(object: object): object | undefined {
  if (!built_in.size) collect_built_in();
  if (built_in.has(object)) return undefined;
  if (passed_as_is.has(object)) return object;
  if (typeof object === 'function') return front_of(object, () => front_function(object));
  const is_plain_kind = plain_kinds.test(Object.prototype.toString.call(object));
  // A React element could be changed into a page with any content.
  if (!is_plain_kind || is_prototype(object) || '$$typeof' in object) return undefined;
  if (is_data(object)) return object;
  const made_by = class_of(object);
  if (!made_by || built_in.has(made_by) || of_libraries.has(made_by)) return object;
  const { script_members: names = [] } = made_by;
  return names === 'all' ? object : front_of(object, () => front_object(object, names));
}

const front_of = (object: object, make: () => object): object =>
  made_once(
    made_once(fronts, session, () => new WeakMap()),
    object,
    () => {
      const front = make();
      object_behind.set(front, object);
      passed_as_is.add(front);
      return front;
    },
  );

/** The prototype of fronts. With one of their own they are no plain data, which paths of conditions could walk through. */
const front_kind = Object.freeze({});

/**
 * A front gives copies of lists and maps. The app relies on what they hold: with an object of a script among the screens,
 * the user could not sign out.
 */
function copied(value: unknown): unknown {
  if (Array.isArray(value)) return Object.freeze([...value]);
  return value instanceof ObservableMap ? new Map(value) : value;
}

function front_object(object: object, names: readonly string[]): object {
  const front = Object.create(front_kind);
  const read = (name: string) => {
    const value = copied(Reflect.get(object, name));
    return typeof value === 'function' || is_object(value) ? for_scripts(value) : value;
  };
  for (const name of names) Object.defineProperty(front, name, { get: () => read(name) });
  return Object.freeze(front);
}

const nobody = Object.freeze({});

/** A method only runs on an object on which scripts can see it, and never on one that a script has put together. */
function front_function(method: Function) {
  const own_session = session;
  return function (this: object | undefined, ...values: unknown[]) {
    // A script may have put the function where a timer calls it in the session of the next user.
    if (own_session !== session) return undefined;
    const self = (this && object_behind.get(this)) ?? this;
    return Reflect.apply(method, self && may_call(self, method) ? self : nobody, values);
  };
}

function may_call(object: object, method: unknown): boolean {
  const made_by = class_of(object);
  return !!made_by && methods_of(made_by).has(method);
}

/**
 * The object's method of this name, if scripts may call it. For code that takes the name from data: a script may have
 * put another object and another name there.
 */
export function method_named(object: object, name: string): ((...values: unknown[]) => unknown) | undefined {
  const method: unknown = Reflect.get(object, name);
  return typeof method === 'function' && may_call(object, method) ? method.bind(object) : undefined;
}

const methods = new WeakMap<AnyClass, ReadonlySet<unknown>>();
const methods_of = (made_by: AnyClass) =>
  made_once(methods, made_by, () => {
    const found = new Set<unknown>();
    let at: object | null = made_by.prototype;
    for (; at && at !== Object.prototype; at = Object.getPrototypeOf(at))
      for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(at)))
        if (shows(made_by, name)) found.add(value);
    return found;
  });

// Members of objects that scripts have

/** Scripts use the list methods of their own engine. */
const is_item_or_length = (name: string) => name === 'length' || /^(?:0|[1-9]\d*)$/.test(name);

/** The name may be anything, because scripts can make it up. */
const is_hidden = (object: object, name: unknown): boolean =>
  typeof object === 'function' ||
  typeof name !== 'string' ||
  name === 'constructor' ||
  name === '__proto__' ||
  (Array.isArray(object) && !is_item_or_length(name)) ||
  of_libraries.get(class_of(object))?.has(name) === false;

export function has_member(object: object, name: string): boolean {
  if (is_hidden(object, name)) return false;
  if (Array.isArray(object)) return name === 'length' || Number(name) < object.length;
  return name in object && !(name in Object.prototype && inherits_from_object(object, name));
}

/** Members that every object inherits, such as "toString", count only when a class brings its own. */
function inherits_from_object(object: object, name: string): boolean {
  let at: object | null = object;
  while (at && !Object.hasOwn(at, name)) at = Object.getPrototypeOf(at);
  return !at || (at !== object && is_root(at));
}

export const names_of = (object: object): string[] =>
  Object.keys(object).filter(name => !is_hidden(object, name));

export const is_name_of = (object: object, name: string): boolean =>
  Object.prototype.propertyIsEnumerable.call(object, name) && !is_hidden(object, name);

/** The base class of all fields, or of all screens. Undefined for plain data. */
function family(object: object): object | undefined {
  const prototype: object | null = Object.getPrototypeOf(object);
  if (!prototype || is_root(prototype)) return undefined;
  return family(prototype) ?? prototype;
}

/**
 * Methods rely on the kinds of their object's members. So a list can only be replaced by a list, a screen by a screen,
 * and plain data by plain data. A member that scripts see as a front can't be replaced, nor can a method of a map or a
 * date: the app passes them data that all sessions share.
 */
function fits(object: object, name: string, value?: unknown): boolean {
  const former: unknown = !Array.isArray(object) && family(object) && Reflect.get(object, name);
  if (typeof former === 'function') return class_of(object)?.script_members === 'all';
  if (!is_object(former) || (!family(former) && !is_object(value))) return true;
  return for_scripts(former) === former && (!value || (is_object(value) && family(former) === family(value)));
}

/** A longer list could block the app, which would walk over all its holes. */
const longest_list = 1_000_000;

export function write_member(object: object, name: string, value: unknown): boolean {
  if (is_hidden(object, name) || !fits(object, name, value)) return false;
  if (Array.isArray(object) && Number(name === 'length' ? value : name) >= longest_list)
    throw new RangeError('Invalid array length');
  return Reflect.set(object, name, value);
}

export const delete_member = (object: object, name: string): boolean =>
  !is_hidden(object, name) && fits(object, name) && Reflect.deleteProperty(object, name);
