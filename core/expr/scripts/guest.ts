/**
 * The side of the membrane that runs inside the script engine. It is a text, because compiled apps don't keep the
 * source of functions. Objects of the host appear as proxies, which ask the host for each member. Lists get their
 * methods from the engine itself. Values cross as JSON. What JSON lacks crosses as a list of a letter and its details,
 * which membrane.ts reads and writes in the same way.
 *
 * This code doesn't protect the host. A script may change every built-in function that is used here, and gains only
 * what the host would answer anyway.
 */
export const guest_source = `(function (host) {
  'use strict';
  const proxies = new Map(), host_ids = new WeakMap();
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
      case 'h': return proxy(detail, more);
      case 'p': return new Promise((resolve, reject) => waiting.set(detail, [resolve, reject]));
      case 'e': {
        const error = new (errors[detail] || Error)(more);
        if (error.name !== detail) error.name = detail;
        return error;
      }
    }
  }

  function proxy(id, kind) {
    let found = proxies.get(id);
    if (!found) {
      const target = kind === 'function' ? () => {} : kind === 'list' ? [] : {};
      found = new Proxy(target, kind === 'function' ? function_traps(id) : object_traps(id));
      proxies.set(id, found);
      host_ids.set(found, id);
    }
    return found;
  }

  const sealed = { setPrototypeOf: () => false, preventExtensions: () => false };

  function function_traps(id) {
    return {
      ...sealed,
      apply: (_target, self, values) => decode(ask('call', id, encode(self), values.map(value => encode(value)))),
      set: () => false,
      defineProperty: () => false,
    };
  }

  function object_traps(id) {
    const member = key => (typeof key === 'string' ? ask('get', id, key) : null);
    const set = (key, value) => typeof key === 'string' && ask('set', id, key, encode(value));
    return {
      ...sealed,
      get(target, key) {
        if (key === Symbol.iterator && !Array.isArray(target)) {
          const items = ask('items', id);
          return items ? () => decode(items)[Symbol.iterator]() : undefined;
        }
        const found = member(key);
        return found ? decode(found[0]) : Reflect.get(target, key);
      },
      set: (_target, key, value) => set(key, value),
      has: (target, key) => !!member(key) || Reflect.has(target, key),
      deleteProperty: (_target, key) => typeof key === 'string' && ask('delete', id, key),
      ownKeys: target => Array.isArray(target) ? [...ask('keys', id), 'length'] : ask('keys', id),
      getOwnPropertyDescriptor(target, key) {
        const length = Array.isArray(target) && key === 'length';
        if (typeof key !== 'string' || (!length && !ask('keys', id).includes(key))) return undefined;
        const found = member(key);
        const value = found ? decode(found[0]) : undefined;
        return { value, writable: true, enumerable: !length, configurable: !length };
      },
      defineProperty: (_target, key, { value }) => set(key, value),
    };
  }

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
})`;
