/**
 * The side of the membrane that runs inside the script engine. It is a text, because compiled apps don't keep the
 * source of functions. Objects of the host appear as proxies, which ask the host for each member. Lists get their
 * methods from the engine itself. Values cross as JSON. What JSON lacks crosses as a list of a letter and its details,
 * which membrane.ts reads and writes in the same way.
 *
 * Phones need most of a script's time for JSON. So a read and a call cross without it: numbers, texts and the like as
 * they are, and objects of the host as a text of a mark, the kind and the id. A mark with JSON behind it stands for all
 * other values, and for the texts that would change on the way. realm.ts does the same.
 *
 * Each script's first run waits until the engine has read this text. Parentheses around it would make it read twice.
 *
 * This code doesn't protect the host. A script may change every built-in function that is used here, and gains only
 * what the host would answer anyway.
 */
export const guest_source = `0, function (host, read, owns, call) {
  'use strict';
  const mark = '\\u0001', after_mark = '\\u0002';
  const proxies = new Map(), host_ids = new WeakMap(), host_id = Symbol();
  const kept = new Map(), kept_ids = new WeakMap();
  const waiting = new Map();
  const errors = { EvalError, RangeError, ReferenceError, SyntaxError, TypeError, URIError };
  let last_id = 0;

  function ask(...message) {
    const [ok, answer] = JSON.parse(host(JSON.stringify(message)));
    if (!ok) throw decode(answer);
    return answer;
  }

  function keep(value) {
    if (!kept_ids.has(value)) kept_ids.set(value, ++last_id);
    const id = kept_ids.get(value);
    kept.set(id, value);
    return id;
  }

  function encode_promise(promise) {
    const id = ++last_id;
    promise.then(value => ask('settle', id, true, encode(value)))
      .catch(error => ask('settle', id, false, encode(error)));
    return ['p', id];
  }

  function encode(value, above = []) {
    switch (typeof value) {
      case 'undefined': return ['u'];
      case 'number': return Number.isFinite(value) ? value : ['n', String(value)];
      case 'bigint': return ['b', String(value)];
      case 'symbol': throw new TypeError('A symbol cannot leave the script');
      case 'string': case 'boolean': return value;
    }
    if (value === null) return null;
    if (host_ids.has(value)) return ['h', host_ids.get(value)];
    if (typeof value === 'function') return ['f', keep(value)];
    if (value instanceof Promise) return encode_promise(value);
    if (value instanceof Date) return ['d', value.getTime()];
    if (value instanceof Error) return ['e', String(value.name), String(value.message)];
    if (above.includes(value)) throw new TypeError('A value that holds itself cannot leave the script');
    const below = [...above, value];
    if (Array.isArray(value)) return ['l', Array.from(value, item => encode(item, below))];
    return ['o', Object.entries(value).map(([name, member]) => [name, encode(member, below)])];
  }

  function decode(value) {
    if (!Array.isArray(value)) return value;
    const [kind, detail, more] = value;
    switch (kind) {
      case 'n': return Number(detail);
      case 'b': return BigInt(detail);
      case 'd': return new Date(detail);
      case 'f': return kept.get(detail);
      case 'l': return detail.map(decode);
      case 'h': return proxy(mark + more[0] + detail);
      case 'p': return new Promise((resolve, reject) => waiting.set(detail, [resolve, reject]));
      case 'e': {
        const error = new (errors[detail] || Error)(more);
        if (error.name !== detail) error.name = detail;
        return error;
      }
    }
  }

  function proxy(reference) {
    let found = proxies.get(reference);
    if (!found) {
      const kind = reference[1];
      const target = kind === 'f' ? () => {} : kind === 'l' ? [] : {};
      target[host_id] = Number(reference.slice(2));
      found = new Proxy(target, kind === 'f' ? function_traps : object_traps);
      proxies.set(reference, found);
      host_ids.set(found, target[host_id]);
    }
    return found;
  }

  function quick(value) {
    if (typeof value === 'string') {
      if (value > after_mark && value < '\\ufe00' && value.isWellFormed() && !value.includes('\\0')) return value;
    } else if (typeof value !== 'object' && typeof value !== 'function') {
      if (typeof value !== 'bigint' && typeof value !== 'symbol') return value;
    } else if (value === null) return null;
    else if (host_ids.has(value)) return mark + 'h' + host_ids.get(value);
    return mark + JSON.stringify(encode(value));
  }

  function unmarked(answer) {
    switch (answer[1]) {
      case undefined: return answer;
      case 'f': case 'l': case 'o': return proxy(answer);
      case '!': throw decode(JSON.parse(answer.slice(2)));
      default: return decode(JSON.parse(answer.slice(1)));
    }
  }

  const sealed = { setPrototypeOf: () => false, preventExtensions: () => false };

  const function_traps = {
    ...sealed,
    apply(target, self, values) {
      const { length } = values, self_id = self === undefined ? 0 : host_ids.get(self);
      if (length > 3 || self_id === undefined)
        return decode(ask('call', target[host_id], encode(self), values.map(value => encode(value))));
      const answer = call(target[host_id], self_id, length, quick(values[0]), quick(values[1]), quick(values[2]));
      return typeof answer === 'string' && answer < after_mark ? unmarked(answer) : answer;
    },
    set: () => false,
    defineProperty: () => false,
  };

  const set = (target, key, value) => typeof key === 'string' && ask('set', target[host_id], key, encode(value));

  const object_traps = {
    ...sealed,
    get(target, key) {
      if (typeof key === 'string') {
        const answer = read(target[host_id], key);
        if (answer !== undefined)
          return typeof answer === 'string' && answer < after_mark ? unmarked(answer) : answer;
      } else if (key === Symbol.iterator && !Array.isArray(target)) {
        const items = ask('items', target[host_id]);
        return items ? () => decode(items)[Symbol.iterator]() : undefined;
      }
      return Reflect.get(target, key);
    },
    set: (target, key, value) => set(target, key, value),
    has: (target, key) => (typeof key === 'string' && read(target[host_id], key) !== undefined) || Reflect.has(target, key),
    deleteProperty: (target, key) => typeof key === 'string' && ask('delete', target[host_id], key),
    ownKeys: target => Array.isArray(target) ? [...ask('keys', target[host_id]), 'length'] : ask('keys', target[host_id]),
    getOwnPropertyDescriptor(target, key) {
      const length = Array.isArray(target) && key === 'length';
      if (typeof key !== 'string' || (!length && !owns(target[host_id], key))) return undefined;
      const value = object_traps.get(target, key);
      return { value, writable: true, enumerable: !length, configurable: !length };
    },
    defineProperty: (target, key, { value }) => set(target, key, value),
  };

  const commands = {
    compile: (parameters, text) => keep(new Function(...parameters, text)),
    call: (id, self, values) => encode(kept.get(id).apply(decode(self), values.map(decode))),
    settle(id, ok, value) {
      const [resolve, reject] = waiting.get(id);
      waiting.delete(id);
      (ok ? resolve : reject)(decode(value));
    },
    forget(but) {
      proxies.clear();
      for (const id of [...kept.keys()]) if (id !== but) kept.delete(id);
    },
  };

  // The memory limit doesn't count shared memory.
  delete globalThis.SharedArrayBuffer;
  delete globalThis.Atomics;

  // Scripts may print personal data, so nothing is printed.
  globalThis.console = {};
  for (const name of ['debug', 'dir', 'error', 'group', 'groupEnd', 'info', 'log', 'table', 'time', 'timeEnd', 'trace', 'warn'])
    console[name] = () => {};

  const timers = new Set();
  function set_timer(work, time, values, again) {
    const id = ++last_id;
    const wait = () => decode(ask('wait', Number(time) || 0)).then(() => {
      if (!timers.has(id)) return;
      if (again) wait();
      else timers.delete(id);
      work(...values);
    });
    timers.add(id);
    wait();
    return id;
  }
  globalThis.setTimeout = (work, time, ...values) => set_timer(work, time, values, false);
  globalThis.setInterval = (work, time, ...values) => set_timer(work, time, values, true);
  globalThis.clearTimeout = globalThis.clearInterval = id => void timers.delete(id);
  globalThis.queueMicrotask = work => void Promise.resolve().then(() => work());

  const localised = (...details) => decode(ask('localised', ...details.map(detail => encode(detail))));
  globalThis.Intl = {};
  for (const kind of ['Collator', 'DateTimeFormat', 'ListFormat', 'NumberFormat', 'PluralRules', 'RelativeTimeFormat'])
    Intl[kind] = function (locales, options) {
      const made = {};
      for (const method of ['compare', 'format', 'formatToParts', 'resolvedOptions', 'select'])
        made[method] = (...values) => localised(kind, locales, options, method, ...values);
      return made;
    };
  for (const [prototype, ...names] of [
    [Number.prototype, 'toLocaleString'],
    [Date.prototype, 'toLocaleString', 'toLocaleDateString', 'toLocaleTimeString'],
    [String.prototype, 'localeCompare'],
  ])
    for (const name of names)
      prototype[name] = function (...values) { return localised('value', this, name, ...values); };

  return message => {
    const [command, ...details] = JSON.parse(message);
    try {
      return JSON.stringify([true, commands[command](...details)]);
    } catch (error) {
      return JSON.stringify([false, encode(error)]);
    }
  };
}`;
