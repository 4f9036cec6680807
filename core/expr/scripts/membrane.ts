import { when } from 'mobx';
import { called_by, script_run } from './caller';
import { localised } from './localised';
import { delete_member, free, has_member, names_of, outside, write_member } from './visible';

/** A value as it crosses: what JSON has as it is, the rest as a letter and its details. */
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

/** What the engine asks the host. A script can garble it, and then gets an error or what it might have asked for. */
export type Question =
  | ['get' | 'delete', object: number, name: string]
  | ['set', object: number, name: string, value: Encoded]
  | ['keys' | 'items', object: number]
  | ['call', called: number, self: Encoded, values: Encoded[]]
  | ['settle', promise: number, ok: boolean, value: Encoded]
  | ['wait', time: number]
  | ['localised', ...details: Encoded[]];

/** How the membrane reaches into the engine. */
export interface Inside {
  call(id: number, self: Encoded, values: Encoded[]): Encoded;
  settle(id: number, ok: boolean, value: Encoded): void;
}

/** What a call may have opened for a person: a dialog, or a form over the screen. `is_open` is observable. */
interface Opened {
  is_open: boolean | undefined;
  /** What the form lies over. */
  parent?: Opened | false;
}
/** On a slow line a form may also open when the one below it is closed already. */
const is_closed = ({ is_open, parent }: Opened): boolean =>
  is_open === false || (!!parent && is_closed(parent));
/** Plain values have a member of their own by that name, if any. */
const is_opened = (value: unknown): value is Opened =>
  typeof value === 'object' &&
  value !== null &&
  !Object.hasOwn(value, 'is_open') &&
  typeof (value as Partial<Opened>).is_open === 'boolean';

/** A call of the host into the script, and how things stood with what it had opened for people. */
interface Call {
  readonly open: ReadonlySet<Opened>;
  readonly closed: number;
}

/** A promise of the script, as the host sees it. Either side may speak of it first. */
class Settling {
  resolve!: (value: unknown) => void;
  reject!: (error: unknown) => void;
  readonly promise = new Promise<unknown>((resolve, reject) => {
    this.resolve = resolve;
    this.reject = reject;
  });
  /** `call` is the host's call that it answers. */
  constructor(readonly call: Call) {}
}

const error_types: { [name: string]: ErrorConstructor | undefined } = {
  RangeError,
  ReferenceError,
  SyntaxError,
  TypeError,
};

function make_error(name: string, message: string): Error {
  const error = new (Object.hasOwn(error_types, name) ? error_types[name]! : Error)(message);
  if (error.name !== name) error.name = name;
  return error;
}

const longest_text = 32 * 1024 * 1024;

/** Each step on the way in would copy a text that is too long for the engine, which takes seconds and fills a phone. */
export function fitting(text: string): string {
  if (text.length > longest_text) throw new RangeError('The script has no room for this');
  return text;
}

const is_promise = (value: object): value is Promise<unknown> =>
  typeof (value as PromiseLike<unknown>).then === 'function';

const is_iterable = (value: object): value is Iterable<unknown> =>
  Symbol.iterator in value && typeof value[Symbol.iterator] === 'function';

/**
 * The host's side of the membrane: it knows which objects a script may ask about and answers for them.
 * Objects go in by reference. Objects that a script makes come out as copies, its functions as functions.
 */
export class Membrane {
  private readonly objects = new Map<number, object>();
  private readonly ids = new Map<object, number>();
  private readonly functions = new WeakMap<object, number>();
  private readonly settling = new Map<number, Settling>();
  private last_id = 0;
  /** Promises of the host that the script still waits for. */
  pending = 0;
  /** What the script has opened for a person. Replaced as a whole. */
  private open: ReadonlySet<Opened> = new Set();
  /** How often something of that was closed. */
  private closed = 0;
  /** The one that is at work. */
  private call: Call = { open: this.open, closed: 0 };
  /** Whether the host holds functions of the script, which it may call at any time. */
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
    const object = outside(value);
    if (!object) return ['u'];
    if (is_promise(object)) return this.encode_promise(object);
    const kind = typeof object === 'function' ? 'function' : Array.isArray(object) ? 'list' : 'object';
    return ['h', this.id_of(object), kind];
  }

  private id_of(object: object): number {
    let id = this.ids.get(object);
    if (id === undefined) {
      id = ++this.last_id; // never given twice: a script may have kept an old one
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
      this.follow(value);
      this.pending--;
      called_by(run, () => this.inside.settle(id, ok, this.encode(value)));
      this.end_if_left();
    };
    promise.then(settle(true), settle(false));
    return ['p', id];
  }

  get has_opened() {
    return this.open.size > 0;
  }
  /** What a call gives may stand open until a person closes it. */
  private follow(value: unknown) {
    if (!is_opened(value) || this.open.has(value)) return;
    this.open = new Set([...this.open, value]);
    // The script may close it first, and then say what was answered.
    void when(() => is_closed(value)).then(() => {
      this.open = new Set([...this.open].filter(each => each !== value));
      this.closed++;
      this.end_if_left();
    });
  }
  /**
   * Whoever closes a question without an answer leaves a script that waits for nothing else, and would do so for ever:
   * it ends without a result. So do calls that came from a window which is still open, but not the one that opened it.
   */
  private end_if_left() {
    if (this.pending) return;
    for (const { call, resolve } of this.settling.values())
      if (call.closed < this.closed && [...this.open].every(each => call.open.has(each))) resolve(undefined);
  }

  /** Has a function of the script answer. */
  enter(id: number, self: unknown, values: unknown[]): unknown {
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
            // Copied to another object, it would not be a member, but what that object inherits from.
            .filter(([name]) => String(name) !== '__proto__')
            .map(([name, member]) => [name, this.decode(member)]),
        );
      case 'p':
        return this.other_side(value[1]).promise;
      case 'f':
        return this.make_function(value[1]);
    }
  }

  /** Kept until the second of them has spoken. */
  private other_side(id: number): Settling {
    const known = this.settling.get(id);
    if (known) this.settling.delete(id);
    else this.settling.set(id, new Settling(this.call));
    return known ?? this.settling.get(id)!;
  }

  private make_function(id: number): (...values: unknown[]) => unknown {
    this.gave_functions = true;
    const membrane = this;
    // Those who wait for the script wait for this, too. To an edit only the script itself answers: what a person says
    // later is newer.
    const maker = script_run();
    const waiting = maker?.edit === undefined ? maker : undefined;
    function from_script(this: unknown, ...values: unknown[]) {
      return called_by(script_run() ?? waiting, () => membrane.enter(id, this, values));
    }
    this.functions.set(from_script, id);
    free.add(from_script);
    return from_script;
  }

  private object(id: number): object {
    const object = this.objects.get(id);
    if (!object) throw new TypeError('The script has kept an object from an earlier run');
    return object;
  }

  /** Answers a question from inside. */
  answer(question: Question): unknown {
    switch (question[0]) {
      case 'get': {
        const [, id, name] = question;
        const object = this.object(id);
        return has_member(object, name) ? [this.encode(Reflect.get(object, name))] : null;
      }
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
      case 'call': {
        const [, id, self, values] = question;
        const called = this.object(id);
        if (typeof called !== 'function') throw new TypeError('Not a function');
        const given = values.map(value => this.decode(value));
        const answer = Reflect.apply(called, this.decode(self), given);
        this.follow(answer);
        return this.encode(answer);
      }
      case 'settle': {
        const [, id, ok, value] = question;
        const { promise, resolve, reject } = this.other_side(id);
        // Nobody may ever ask for it.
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

  /** The entries of a map are lists made for this walk alone. */
  private encode_entry(item: unknown): Encoded {
    return Array.isArray(item) ? ['l', item.map(part => this.encode(part))] : this.encode(item);
  }

  /** Nobody cares for the script any longer. */
  leave() {
    for (const { resolve } of this.settling.values()) resolve(undefined);
  }

  /** The script has ended before its time: nobody waits for it any longer. */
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
