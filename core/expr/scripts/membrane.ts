import { when } from 'mobx';
import { called_by, script_run } from './caller';
import { localised } from './localised';
import {
  delete_member,
  for_scripts,
  has_member,
  is_name_of,
  names_of,
  passed_as_is,
  write_member,
} from './visible';

/** A value as it crosses the membrane: what JSON can hold as it is, the rest as a letter and its details. */
export type Encoded =
  | string
  | number
  | boolean
  | null
  | [nothing: 'u']
  | [number: 'n', text: string]
  | [big: 'b', text: string]
  | [date: 'd', time: number]
  | [error: 'e', name: string, message: string]
  | [host: 'h', id: number, kind?: 'function' | 'list' | 'object']
  | [function_: 'f', id: number]
  | [promise: 'p', id: number]
  | [list: 'l', items: Encoded[]]
  | [object: 'o', members: [name: string, value: Encoded][]];

/** A request from the engine to the app. A script that garbles it gains nothing that it could not ask for anyway. */
export type ScriptRequest =
  | ['delete', object: number, name: string]
  | ['set', object: number, name: string, value: Encoded]
  | ['keys' | 'items', object: number]
  | ['call', called: number, self: Encoded, values: Encoded[]]
  | ['settle', promise: number, ok: boolean, value: Encoded]
  | ['wait', time: number]
  | ['localised', ...details: Encoded[]];

/** How the membrane calls into the engine. */
export interface Inside {
  call(id: number, self: Encoded, values: Encoded[]): Encoded;
  settle(id: number, ok: boolean, value: Encoded): void;
}

/** Something that a call may have opened for the user: a dialog, or a form over the screen. */
interface Opened {
  is_open: boolean | undefined;
  /** The form below this one. */
  parent?: Opened | false;
}
/** On a slow connection a form may open after the one below it was closed. It then counts as closed, too. */
const is_closed = ({ is_open, parent }: Opened): boolean =>
  is_open === false || (!!parent && is_closed(parent));
/** Plain data may have a member `is_open` of its own, which means something else. */
const is_opened = (value: unknown): value is Opened =>
  typeof value === 'object' &&
  value !== null &&
  !Object.hasOwn(value, 'is_open') &&
  typeof (value as Partial<Opened>).is_open === 'boolean';

/** A call of the app into the script, and what the script had open for the user at that moment. */
interface Call {
  readonly open: ReadonlySet<Opened>;
  readonly closed: number;
}

/** A promise of the script, as the app sees it. The app may learn of the promise or of its result first. */
class Settling {
  resolve!: (value: unknown) => void;
  reject!: (error: unknown) => void;
  readonly promise = new Promise<unknown>((resolve, reject) => {
    this.resolve = resolve;
    this.reject = reject;
  });
  /** The app's call that the promise answers. */
  constructor(readonly call: Call) {}
}

const error_types: { [name: string]: ErrorConstructor | undefined } = {
  RangeError,
  ReferenceError,
  SyntaxError,
  TypeError,
};

export const too_slow = 'The script took too long';

export function make_error(name: string, message: string): Error {
  // The engine interrupts a script that takes too long. Its promise may tell that before the engine does.
  if (name === 'InternalError' && message === 'interrupted') return new Error(too_slow);
  const error = new (Object.hasOwn(error_types, name) ? error_types[name]! : Error)(message);
  if (error.name !== name) error.name = name;
  return error;
}

const longest_text = 32 * 1024 * 1024;

/** Refuses texts that are too long for the engine, because copying them would fill the memory of a phone. */
export function fitting(text: string): string {
  if (text.length > longest_text) throw new RangeError('The script has no room for this');
  return text;
}

const is_promise = (value: object): value is Promise<unknown> =>
  typeof (value as PromiseLike<unknown>).then === 'function';

const is_iterable = (value: object): value is Iterable<unknown> =>
  Symbol.iterator in value && typeof value[Symbol.iterator] === 'function';

/**
 * The app's side of the membrane. It knows which objects a script may use, and answers requests about them. Objects of
 * the app go in by reference. Objects that a script makes come out as copies, and its functions as functions.
 */
export class Membrane {
  private readonly objects = new Map<number, object>();
  private readonly ids = new Map<object, number>();
  private readonly functions = new WeakMap<object, number>();
  private readonly settling = new Map<number, Settling>();
  private last_id = 0;
  /** How many promises of the app the script still waits for. */
  pending = 0;
  /** While the script is paused: the promises of the app that have been settled since. */
  private held: (() => void)[] | undefined;
  /** What the script has opened for the user. Replaced as a whole. */
  private open: ReadonlySet<Opened> = new Set();
  /** How many of these the user or the script has closed. */
  private closed = 0;
  /** The call that is running. */
  private call: Call = { open: this.open, closed: 0 };
  /** True when the app holds functions of the script, which it may call at any time. */
  gave_functions = false;

  constructor(private readonly inside: Inside) {}

  encode(value: unknown): Encoded {
    switch (typeof value) {
      case 'undefined':
      case 'symbol':
        return ['u'];
      case 'number':
        return Number.isFinite(value) ? value : ['n', String(value)];
      case 'bigint':
        return ['b', String(value)];
      case 'string':
        return fitting(value);
      case 'boolean':
        return value;
    }
    if (!value) return null;
    const own = this.functions.get(value);
    if (own !== undefined) return ['f', own];
    if (value instanceof Date) return ['d', value.getTime()];
    if (value instanceof Error) return ['e', value.name, value.message];
    const object = for_scripts(value);
    if (!object) return ['u'];
    if (is_promise(object)) return this.encode_promise(object);
    const kind = typeof object === 'function' ? 'function' : Array.isArray(object) ? 'list' : 'object';
    return ['h', this.id_of(object), kind];
  }

  private id_of(object: object): number {
    let id = this.ids.get(object);
    if (id === undefined) {
      id = ++this.last_id; // never reused, because a script may have kept an old one
      this.ids.set(object, id);
      this.objects.set(id, object);
    }
    return id;
  }

  private encode_promise(promise: Promise<unknown>): Encoded {
    const id = ++this.last_id;
    this.pending++;
    const run = script_run();
    const settle = (ok: boolean) => (value: unknown) => {
      if (this.held) return void this.held.push(() => settle(ok)(value));
      this.track_opened(value);
      this.pending--;
      called_by(run, () => this.inside.settle(id, ok, this.encode(value)));
      this.end_abandoned_calls();
    };
    promise.then(settle(true), settle(false));
    return ['p', id];
  }

  get has_opened() {
    return this.open.size > 0;
  }
  /** Remembers what a call has opened, until it is closed. */
  private track_opened(value: unknown) {
    if (!is_opened(value) || this.open.has(value)) return;
    this.open = new Set([...this.open, value]);
    // Not at once, because a script may close a dialog and then tell what was answered.
    void when(() => is_closed(value)).then(() => {
      this.open = new Set([...this.open].filter(each => each !== value));
      this.closed++;
      this.end_abandoned_calls();
    });
  }
  /**
   * Ends calls that would wait for ever. When the user closes a question without an answer, the script may have
   * nothing else to wait for, and ends without a result. Calls that came from a window which is still open end too,
   * but not the call that opened it.
   */
  private end_abandoned_calls() {
    if (this.pending) return;
    for (const { call, resolve } of this.settling.values())
      if (call.closed < this.closed && [...this.open].every(each => call.open.has(each))) resolve(undefined);
  }

  pause() {
    this.held ??= [];
  }
  resume() {
    const { held = [] } = this;
    this.held = undefined;
    for (const settle of held) settle();
  }

  /** Calls a function of the script. */
  enter(id: number, self: unknown, values: unknown[]): unknown {
    if (this.held) throw new Error('The user of the script has signed out');
    const outer = this.call;
    this.call = { open: this.open, closed: this.closed };
    try {
      const encoded = values.map(value => this.encode(value));
      return this.decode(this.inside.call(id, this.encode(self), encoded));
    } finally {
      this.call = outer;
    }
  }

  decode(value: Encoded): unknown {
    if (!Array.isArray(value)) {
      if (typeof value === 'object' && value) throw new TypeError('Unknown value');
      return value;
    }
    switch (value[0]) {
      case 'n':
        return Number(value[1]);
      case 'b':
        if (value[1].length > 1000) throw new RangeError('The number is too long');
        return BigInt(value[1]);
      case 'd':
        return new Date(Number(value[1]));
      case 'e':
        return make_error(String(value[1]), String(value[2]));
      case 'h':
        return this.object(value[1]);
      case 'l':
        return value[1].map(item => this.decode(item));
      case 'o':
        return Object.fromEntries(
          value[1]
            // Copied to another object, this would not become a member but the object's prototype.
            .filter(([name]) => String(name) !== '__proto__')
            .map(([name, member]) => [name, this.decode(member)]),
        );
      case 'p':
        return this.settling_of(value[1]).promise;
      case 'f':
        return this.make_function(value[1]);
    }
  }

  /** The promise with this id. It is kept until both the promise and its result have arrived. */
  private settling_of(id: number): Settling {
    const known = this.settling.get(id);
    if (known) this.settling.delete(id);
    else this.settling.set(id, new Settling(this.call));
    return known ?? this.settling.get(id)!;
  }

  private make_function(id: number): (...values: unknown[]) => unknown {
    this.gave_functions = true;
    const membrane = this;
    // Runs that wait for the script also wait for this function. But to an edit only the script itself may respond,
    // because what the user answers later is newer.
    const maker = script_run();
    const waiting = maker?.edit === undefined ? maker : undefined;
    function from_script(this: unknown, ...values: unknown[]) {
      return called_by(script_run() ?? waiting, () => membrane.enter(id, this, values));
    }
    this.functions.set(from_script, id);
    passed_as_is.add(from_script);
    return from_script;
  }

  private object(id: number): object {
    const object = this.objects.get(id);
    if (!object) throw new TypeError('The script has kept an object from an earlier run');
    return object;
  }

  /** Reads a member of an object that the script has. Undefined if the script sees none of this name. */
  read(id: number, name: string): Encoded | undefined {
    const object = this.object(id);
    return has_member(object, name) ? this.encode(Reflect.get(object, name)) : undefined;
  }

  /** Whether the name is among those that the script gets from `Object.keys`. */
  owns(id: number, name: string): boolean {
    return is_name_of(this.object(id), name);
  }

  /** Calls a function of the app for the script. */
  call_app(id: number, self: Encoded, values: Encoded[]): Encoded {
    const called = this.object(id);
    if (typeof called !== 'function') throw new TypeError('Not a function');
    const given = values.map(value => this.decode(value));
    const answer = Reflect.apply(called, this.decode(self), given);
    this.track_opened(answer);
    return this.encode(answer);
  }

  /** Answers any other request from the engine. */
  answer(question: ScriptRequest): unknown {
    switch (question[0]) {
      case 'set': {
        const [, id, name, value] = question;
        return write_member(this.object(id), name, this.decode(value));
      }
      case 'delete': {
        const [, id, name] = question;
        return delete_member(this.object(id), name);
      }
      case 'keys':
        return names_of(this.object(question[1]));
      case 'items': {
        const object = this.object(question[1]);
        return is_iterable(object) ? ['l', Array.from(object, item => this.encode_entry(item))] : null;
      }
      case 'call':
        return this.call_app(question[1], question[2], question[3]);
      case 'settle': {
        const [, id, ok, value] = question;
        const { promise, resolve, reject } = this.settling_of(id);
        // The app may never read this promise.
        promise.catch(() => undefined);
        if (ok) resolve(this.decode(value));
        else reject(this.decode(value));
        return null;
      }
      case 'wait':
        return this.encode(new Promise(resolve => setTimeout(resolve, Number(question[1]) || 0)));
      case 'localised':
        return this.encode(localised(question.slice(1).map(detail => this.decode(detail))));
    }
    throw new TypeError('Unknown question');
  }

  /** The entries of a map are lists that exist only for this walk, so they cross as copies. */
  private encode_entry(item: unknown): Encoded {
    return Array.isArray(item) ? ['l', item.map(part => this.encode(part))] : this.encode(item);
  }

  /** Ends all calls without a result, because they are no longer needed. */
  end_calls() {
    for (const { resolve } of this.settling.values()) resolve(undefined);
  }

  /** Rejects all calls, because the script has ended before its time. */
  abandon(error: Error) {
    for (const waiting of this.settling.values()) waiting.reject(error);
    this.settling.clear();
  }

  forget() {
    this.settling.clear();
    this.objects.clear();
    this.ids.clear();
  }
}
