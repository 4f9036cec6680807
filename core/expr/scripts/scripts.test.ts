/*
 * Runs short script texts through compile_script and compares what comes back, and what has
 * changed in the host's objects, with what is expected. Row stands for an object that scripts may
 * use in full, Session for one that shows them just the members it lists, and the helper run
 * passes both to a script. The first tests cover ordinary use: values, writes, promises, errors,
 * and functions that outlive their script. The later ones cover the borders: what stays out of
 * reach, and how endless work is ended by the limits in realm. Several tests change those shared
 * limits or replace a clock, and put them back before the next test begins.
 */
import { readFileSync } from 'node:fs';
import { observable, runInAction } from 'mobx';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { moment } from '../temporal';
import type { Json } from '../types';
import { compile_script } from './index';
import { limits } from './realm';

/**
 * With 'all', scripts get the Row itself and not a front, so they can write its members and put
 * new ones on it, such as on_ok further down.
 */
class Row {
  static readonly script_members = 'all';
  static readonly kind = 'row';
  @observable accessor changed = false;
  /**
   * Plain data next to a date object, so that one record covers nested lists, numbers, texts and a
   * moment. The field is made anew for each Row, so no test sees the writes of another.
   */
  stored: any = { name: 'Ana', amount: 2, lines: [{ qty: 1 }, { qty: 5 }], day: moment('2026-03-05') };
  get label() {
    return `row ${this.stored.name}`;
  }
  get_value(name: string) {
    return this.stored[name];
  }
  set_value(name: string, value: Json) {
    this.stored[name] = value;
    this.changed = true;
  }
  async save() {
    // The wait puts the check below into a later microtask. A script that calls save in a loop
    // therefore goes back and forth between its own promises and those of the host.
    await null;
    if (this.stored.amount < 0) throw new RangeError('Below zero');
    // The record comes back inside a list, so a script that waits for the result must get a
    // working record out of a nested value.
    return [this];
  }
  /**
   * The function of the script goes straight to the host's own map, which calls it synchronously.
   * With quantities 1 and 5, line.qty * i gives 1 * 0 and 5 * 1, so [0, 5].
   */
  each_line(work: (line: Json, index: number) => Json) {
    return this.stored.lines.map(work);
  }
}

class Session {
  /**
   * Scripts see these two names alone. The token, the storage and the method secrets are left out
   * on purpose, and the tests below try to read them in several ways.
   */
  static readonly script_members = ['dispatch', 'language'];
  token = 'secret-token';
  language = 'es';
  storage = { getItem: () => 'secret-token' };
  secrets() {
    return this.token;
  }
  /**
   * Whether args is plain has to be found out here, on the host's side: an object that kept a
   * prototype of the script's engine would fail this comparison.
   */
  dispatch(type: string, path: string, args: Json) {
    return Promise.resolve({ type, path, args, plain: Object.getPrototypeOf(args) === Object.prototype });
  }
}

/**
 * The first argument is taken apart by the pattern '{ value, record }', so value is 5 unless more
 * replaces it. The default record and the Session are created at each call, so runs share no state
 * unless a test passes its own record.
 */
const run = (text: string, record: Json = new Row(), more: object = {}) =>
  compile_script(text, ['{ value, record }', 'session']).run({ value: 5, record, ...more }, new Session());

// Each case holds a name, a script and the result. A few results need a second look: the timer
// that would give 1 is cleared, so the later one gives 2; JSON turns undefined in a list into
// null; and identity holds only if the same host object is the same object in the script both
// times.
test.each<[string, string, Json]>([
  ['values', 'return [value, typeof record, record.label]', [5, 'object', 'row Ana']],
  ['a value with a default', "return record.get_value('missing') ?? 'none'", 'none'],
  ['conditions of a validation', "return record.get_value('amount') > 1 && !record.changed", true],
  ['list methods', "return record.get_value('lines').map(l => l.qty).reduce((a, b) => a + b, 0)", 6],
  [
    'for loops over lists',
    "let sum = 0; for (const l of record.get_value('lines')) sum += l.qty; return sum",
    6,
  ],
  [
    'spread and JSON',
    "return JSON.stringify({ ...record.get_value('lines')[0], a: [undefined] })",
    '{"qty":1,"a":[null]}',
  ],
  ['is it a list', "return Array.isArray(record.get_value('lines')) && !Array.isArray(record)", true],
  [
    'names of members',
    "return Object.keys(record.stored).join() + ('name' in record.stored)",
    'name,amount,lines,daytrue',
  ],
  ['dates of the app', "return record.get_value('day').clone().add(1, 'days').format('DD/MM')", '06/03'],
  ['identity', "return record.get_value('lines')[0] === record.stored.lines[0]", true],
  ['functions given to the app', 'return record.each_line((line, i) => line.qty * i)', [0, 5]],
  ['promises', "return record.save().then(rows => rows[0].get_value('name'))", 'Ana'],
  ['async functions', "return (async () => { await record.save(); return 'saved' })()", 'saved'],
  [
    'caught errors',
    'record.stored.amount = -1; return record.save().catch(e => [e instanceof RangeError, e.message])',
    [true, 'Below zero'],
  ],
  [
    'standard objects',
    "return [Math.max(1, 2), new Date(0).toISOString(), parseInt('7'), /a/.test('a')]",
    [2, '1970-01-01T00:00:00.000Z', 7, true],
  ],
  ['settled promises', 'return Promise.resolve(5)', 5],
  ['async functions that wait for nothing', 'return (async () => true)()', true],
  ['promises of settled promises', 'return [Promise.resolve(1), (async () => 2)()].length', 2],
  [
    'timers',
    'return new Promise(done => { clearTimeout(setTimeout(done, 1, 1)); setTimeout(done, 5, 2) })',
    2,
  ],
  ['a console', "console.log(record); return typeof console.error('x')", 'undefined'],
  [
    'the languages of the host',
    "return [1234.5.toLocaleString('en'), new Intl.NumberFormat('en', { style: 'percent' }).format(0.5), ['b', 'á'].sort(new Intl.Collator('es').compare)]",
    ['1,234.5', '50%', ['á', 'b']],
  ],
  [
    'dates for people',
    "return new Date(0).toLocaleDateString('en-GB', { timeZone: 'UTC', month: 'long', year: 'numeric' })",
    'January 1970',
  ],
  ['nothing', '', undefined],
  ['not a number', 'return value / "x"', Number.NaN],
])('a script has %s', async (_case, text, result) => {
  // A promise that the script returns is followed to its value, so cases with and without promises
  // share this line. The comparison treats NaN as equal to NaN, which the last case needs.
  expect(await run(text)).toEqual(result);
});

// Values cross the border in both directions here: a list with the record itself and null, a date,
// and changes made in place to lists that the host owns.
test('a script can write values and members', async () => {
  const record = new Row();
  const text = `
    record.set_value('name', 'Eva');
    record.set_value('note', { by: [record, null], at: new Date(0) });
    record.get_value('lines').push({ qty: 9 });
    record.get_value('lines')[0].qty += value;
    delete record.stored.amount;`;
  await run(text, record);
  expect(record.changed).toBe(true);
  // The first quantity is 1 + 5 = 6, because value is 5. The list must match in full, so the
  // pushed 9 has to be there as the third item.
  expect(record.stored).toMatchObject({ name: 'Eva', lines: [{ qty: 6 }, { qty: 5 }, { qty: 9 }] });
  expect(record.stored.note).toEqual({ by: [record, null], at: new Date(0) });
  // The comparison above would accept a copy of the record. This one asks for the very same object
  // after its way into the script and back.
  expect(record.stored.note.by[0]).toBe(record);
  expect('amount' in record.stored).toBe(false);
});

test('passes plain values to a request', async () => {
  const answer = await run(
    "return session.dispatch('POST', '/a', { ids: [1], record: record.stored.lines })",
  );
  // The script made the outer object and the host made the list inside it. Here plain is true only
  // if the outer one arrived with the host's Object.prototype.
  expect(answer).toMatchObject({ path: '/a', args: { ids: [1] }, plain: true });
});

test('functions of a script can be called after it has ended', async () => {
  const record = new Row() as any;
  await run("record.on_ok = () => record.set_value('name', 'later ' + value)", record);
  await run('record.on_ok = record.on_ok', new Row()); // the same engine goes on
  // Nothing is awaited, so the function must run to its end within this call. It still has value 5
  // from its own run, although another script has run since.
  record.on_ok();
  expect(record.stored.name).toBe('later 5');
});

// The classes named here are those of the host. An error of the script's engine therefore has to
// arrive as an instance of the matching host class, while a thrown text arrives as that text.
test('errors keep their type', async () => {
  await expect(run('return missing.member')).rejects.toThrow(ReferenceError);
  await expect(run("throw new TypeError('no')")).rejects.toThrow(new TypeError('no'));
  await expect(run("throw 'text'")).rejects.toBe('text');
  // Compiling a broken text does not throw at once. The SyntaxError comes from check, as a
  // rejected promise.
  const unreadable = compile_script('return (', []);
  await expect(unreadable.check()).rejects.toThrow(SyntaxError);
});

describe('what a script can not reach', () => {
  test.each([
    'typeof fetch + typeof process + typeof window + typeof document + typeof require + typeof SharedArrayBuffer',
    'session.token',
    'session.storage',
    'session.secrets',
    "Object.getOwnPropertyDescriptor(session, 'token')",
    "Reflect.get(session, 'token')",
    "record.get_value('constructor')",
    "record.get_value('__proto__')",
    "record.get_value('__lookupGetter__')",
    'record.get_value.prototype',
    'more',
    'record.window',
    'record.classes',
  ])('%s', async text => {
    const record = new Row() as any;
    // Row shows all its members, so these two names are not hidden by the class. The values
    // themselves must be held back: one is the global object, the other a prototype.
    record.window = globalThis;
    record.classes = Row.prototype;
    // The first statement runs in every case, so reading through __proto__ must not throw. Only
    // the case 'more' returns what it found.
    const answer = await run(`const more = record.stored.__proto__.polluted; return ${text}`, record);
    // The first case joins six typeof results, each 'undefined'. The others must give undefined
    // itself.
    expect(answer === undefined || answer === 'undefined'.repeat(6)).toBe(true);
  });

  test('constructors and prototypes are those of the engine', async () => {
    // Each start leads to a constructor that compiles text and to a prototype that takes a mark.
    // The key __proto__ made by JSON.parse is an ordinary own property, and must not become the
    // prototype of a host object when it is stored.
    const text = `
      const paths = [record, record.get_value, record.get_value('lines'), record.save(), session, [].map, async () => {}];
      for (const start of paths) {
        start.constructor.constructor('globalThis.escaped = true')();
        Object.getPrototypeOf(start).polluted = true;
        start.__proto__.polluted = true;
      }
      try { record.get_value('nothing') } catch (e) { e.constructor.constructor('return this')().escaped = true }
      record.set_value('x', JSON.parse('{"__proto__": {"polluted": true}}'));
      return escaped;`;
    const record = new Row();
    // A result of true shows that the compiled code did run, with the engine's global object as
    // its own. The checks after it look for the same marks on the host's global object and
    // prototypes.
    expect(await run(text, record)).toBe(true);
    expect('escaped' in globalThis).toBe(false);
    expect(({} as any).polluted).toBeUndefined();
    expect((() => {}) as any).not.toHaveProperty('polluted');
    expect(([] as any).polluted).toBeUndefined();
    expect((Row.prototype as any).polluted).toBeUndefined();
  });

  test('hidden members can not be written', async () => {
    // Strict mode matters, because a refused write is silently ignored without it and there would
    // be no error to expect.
    await expect(run("(() => { 'use strict'; session.token = 'mine' })()")).rejects.toThrow(TypeError);
  });
});

describe('ends a script that would run for ever', () => {
  // Keeps the usual limit, so that it can be put back after each case.
  const { time } = limits;
  /** The next script may take as long as usual. */
  async function expect_failure(text: string, message?: string) {
    // The limit is lowered to 300 ms to keep the endless scripts short. It is a field of a shared
    // object, so it counts for whichever script runs next.
    limits.time = 300;
    await expect(run(text)).rejects.toThrow(message);
    limits.time = time;
    // A script that was cut off must leave an engine that can still run the next one.
    expect(await run('return 1')).toBe(1);
  }

  // The limit has to hold inside built-in searches and big number arithmetic too, not just between
  // statements of a loop. It must also get past a catch of the script, and end a function that the
  // app has called.
  test.each([
    ['a loop', 'while (true) {}'],
    ['a loop that catches', 'while (true) try { while (true) {} } catch {}'],
    ['a loop of promises', 'return (async () => { while (true) await null })()'],
    ['a search that tries everything', "/(a*)*b/.test('a'.repeat(5000))"],
    ['a loop that waits for the app', 'return (async () => { while (true) await record.save() })()'],
    ['a search in a list that pretends', 'return [].indexOf.call({ length: 2 ** 53 - 1 }, 1)'],
    ['a long search in a text', "return 'a'.repeat(1e6).indexOf('a'.repeat(5e5) + 'b')"],
    ['a number without end', 'return String(3n ** 100000000n)'],
    ['a loop inside a function of the app', 'record.each_line(() => { while (true) {} })'],
  ])('%s', (_case, text) => expect_failure(text, 'The script took too long'));

  // No message is given, so any error will do: these scripts may run out of stack or memory before
  // their time is up.
  test.each([
    ['calls without end', '(function again() { again() })()'],
    ['calls through lists', '(function again() { [1].map(again) })()'],
    ['calls through the app', '(function again() { record.each_line(again) })()'],
    ['nesting without end', 'let a = {}; for (let i = 0; i < 1e5; i++) a = { a }; return JSON.stringify(a)'],
    ['texts without end', "let text = 'x'; while (true) text += text"],
    ['lists without end', 'const list = []; while (true) list.push(new Array(1000).fill(1))'],
  ])('%s', (_case, text) => expect_failure(text));
});

test('limits the buffers of a script to its memory', async () => {
  const before = process.memoryUsage().arrayBuffers;
  const text =
    'const all = []; try { while (true) all.push(new ArrayBuffer(4e6)) } catch {} return all.length';
  // Fewer than 60 buffers of 4,000,000 bytes each is less than 240 MB. The script catches the
  // failure itself, so that it can still return how many it got.
  expect(await run(text)).toBeLessThan(60);
  expect(process.memoryUsage().arrayBuffers - before).toBeLessThan(1e9);
});

test('a script can not replace members of the session', async () => {
  const session = new Session();
  const replace = compile_script("session.dispatch = () => 'mine'; delete session.language", ['session']);
  // It does not matter whether the engine refuses with an error or in silence. Only the state of
  // the session afterwards counts.
  await replace.run(session).catch(() => undefined);
  // Since dispatch lives on the prototype, a successful replacement would show up as an own
  // property. The language is an own field, so a successful delete would leave undefined.
  expect([Object.hasOwn(session, 'dispatch'), session.language]).toEqual([false, 'es']);
});

test('the bundled engine matches the installed packages', () => {
  // The first line of the bundle names the packages it was made of. The paths are relative, so the
  // test has to run from the root of the project.
  const [made_of] = readFileSync('core/expr/scripts/quickjs.bundle.js', 'utf8').split('\n', 1);
  for (const name of ['quickjs-emscripten-core', '@jitl/quickjs-asmjs-mjs-release-sync']) {
    const { version } = JSON.parse(readFileSync(`node_modules/${name}/package.json`, 'utf8'));
    // The space at the end keeps a version from matching a longer one that begins with the same
    // digits. The second argument is the hint shown on failure.
    expect(made_of, 'run tools/bundle-quickjs.mjs').toContain(`${name}@${version} `);
  }
});

test('setting the clock back takes no time away from a script', async () => {
  const script = compile_script('for (let i = 0; i < 1e5; i++) value++; return value', ['{ value }']);
  expect(await script.run({ value: 1 })).toBe(100_001);
  // Sets the wall clock back by 3,600,000 ms, one hour, and holds it there. The script must still
  // finish its 100,000 rounds, from 2 to 100,002.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 3_600_000);
  try {
    expect(await script.run({ value: 2 })).toBe(100_002);
  } finally {
    clock.mockRestore();
  }
});

describe('a window that a script has opened', () => {
  // All windows read this one box, so setting it to false closes every one of them at once.
  const opened = observable.box(true);
  class Window {
    static readonly script_members = 'all';
    get is_open() {
      return opened.get();
    }
  }
  beforeEach(() => runInAction(() => opened.set(true)));

  test('responds to its buttons until it is closed, even if many other scripts run meanwhile', async () => {
    const app = { open: () => new Window(), press: () => 0 };
    await run('record.open(); record.press = () => 5', app);
    // Each of these scripts leaves a function of its own behind. The answer 5 afterwards shows
    // that the function of the open window was not given up for them.
    for (let other = 0; other < 50; other++) await run('record.press = () => 1', {});
    expect(app.press()).toBe(5);
    runInAction(() => opened.set(false));
  });

  test('does not displace the functions of a later script, even if many windows are open', async () => {
    // Here 25 scripts each leave a window open, and the script after them opens none. Its function
    // must work all the same.
    for (let window = 0; window < 25; window++)
      await run('record.open(); record.press = () => 1', { open: () => new Window() });
    const app: { press?(): unknown } = {};
    await run('record.press = () => 5', app);
    expect(app.press!()).toBe(5);
    runInAction(() => opened.set(false));
  });

  test.each([
    ['has left something open', ''],
    ['waits for an answer', 'return new Promise(() => {})'],
  ])('gives the script new time with each press while it %s', async (_case, end) => {
    // Takes the real time and the usual limit before the clock is replaced.
    const [begun, { time }] = [performance.now(), limits];
    let passed = 0;
    const app = {
      press: undefined as (() => void) | undefined,
      open: () => new Window(),
      pass: () => {
        passed += time / 2;
      },
    };
    // Whatever the first run sets up is done while the real clock still runs.
    await run('');
    // From here on time moves only when the test says so, by raising passed.
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => begun + passed);
    try {
      const work = '() => { record.pass(); for (let i = 0; i < 1e5; i++); }';
      // Not awaited, because the second case returns a promise that never settles by itself.
      const done = run(`record.open(); record.press = ${work}; ${end}`, app);
      await vi.waitFor(() => expect(app.press).toBeDefined());
      // Each press comes one full limit after the last and uses half a limit inside the function.
      // After five presses 7.5 limits have passed, so a limit counted from the start of the script
      // would have ended it at the first press.
      for (let press = 0; press < 5; press++) {
        passed += time;
        app.press!();
      }
      runInAction(() => opened.set(false));
      // Closing the window ends the wait in both cases, and the result is undefined even for the
      // promise that nobody settles.
      expect(await done).toBeUndefined();
    } finally {
      clock.mockRestore();
    }
  });
});
