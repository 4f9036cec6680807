/*
 * Checks the evaluation of conditions end to end: expressions are built as plain objects, written
 * as JSON text and decoded against a context. Tables cover lookup, logic, equality, order and
 * membership, followed by tests of the cached compilation and of names_read. The date tests
 * replace the clock and the process time zone, which are shared by the whole process, so they
 * restore both after use.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { marked, moment, read_stored } from '../temporal';
import type { Json } from '../types';
import { names_read } from './evaluate';
import { pyson } from './index';

const node = (__class__: string, members: object) => ({ __class__, ...members });
/**
 * The rest parameter separates a default that is left out from one that is given. Without it the
 * node has no d at all, and a missing name evaluates to undefined.
 */
const Eval = (v: string, ...d: Json[]) => node('Eval', d.length ? { v, d: d[0] } : { v });
const evaluate = (expression: Json, context: any = {}): any =>
  pyson.decode(JSON.stringify(expression), context);

/**
 * The product member holds an id, while the key 'product.' holds the related record that
 * _parent_product reads. The null amount, the missing tags and the bare 7 show what is left out
 * when a member is collected over lines: lines.amount gives [5].
 */
const lines = [
  { id: 1, amount: 5, tags: ['a', null, 'b'], product: 3, 'product.': { code: 'P3' } },
  { id: 2, amount: null, product: 4, 'product.': { code: 'P4' } },
  7,
];

test.each<[string, Json, Json, Json]>([
  ['a member, null included', Eval('x', 5), { x: null }, null],
  ['the default of a missing member', Eval('x', 5), {}, 5],
  ['no default, no member', Eval('x'), {}, undefined],
  ['a name that objects inherit', Eval('constructor', 'none'), {}, 'none'],
  ['a related record', Eval('_parent_partner.name', ''), { _parent_partner: { name: 'Ana' } }, 'Ana'],
  ['a related record that is only an id', Eval('_parent_partner.name', '-'), { _parent_partner: 4 }, '-'],
  ['a dotted name that is a key', Eval('a.b', 0), { 'a.b': 1, a: { b: 2 } }, 1],
  ['a member of each line', Eval('lines.amount', 0), { lines }, [5]],
  ['no lines', Eval('lines.amount', 0), { lines: [] }, []],
  ['lists of lines as one list', Eval('lines.tags', 0), { lines }, ['a', 'b']],
  [
    'a field of the related record of each line',
    Eval('lines._parent_product.code', 0),
    { lines },
    ['P3', 'P4'],
  ],
  ['And gives its first false value', node('And', { s: [true, 0, 'x'] }), {}, 0],
  ['And gives its last value', node('And', { s: [1, 'x', 2] }), {}, 2],
  ['Or gives its first true value', node('Or', { s: [false, 'x', 2] }), {}, 'x'],
  ['And of nothing', node('And', { s: [] }), {}, true],
  ['Or of nothing', node('Or', { s: [] }), {}, false],
  ['Not of an empty list', node('Not', { v: [] }), {}, false],
  ['Not of an empty text', node('Not', { v: '' }), {}, true],
  ['Bool of an empty list', node('Bool', { v: [] }), {}, false],
  ['Bool of an empty mapping', node('Bool', { v: {} }), {}, false],
  ['a member of a mapping, null included', node('Get', { v: { a: null }, k: 'a', d: 1 }), {}, null],
  ['a member of a text', node('Get', { v: 'abc', k: 'length', d: 1 }), {}, 1],
  ['a position of a list', node('Get', { v: [4, 5], k: '1', d: 0 }), {}, 5],
  ['the length of a list, which is no member', node('Get', { v: [4, 5], k: 'length', d: 0 }), {}, 0],
  ['a plain mapping', { a: Eval('x', 1), __class__: 'Unknown' }, {}, { a: 1, __class__: 'Unknown' }],
  ['operators of editors', node('NotIn', { k: 'a', v: ['a'] }), {}, false],
])('evaluates %s', (_case, expression, context, result) => {
  expect(evaluate(expression, context)).toEqual(result);
});

// Number-like texts and booleans match numbers, but null matches only null and undefined. A list
// matches a text through its joined form, so [1, null] equals '1,'. Two separate mappings are
// never equal, and neither is NaN to itself.
test.each<[Json, Json, boolean]>([
  [1, '1', true],
  [0, '', true],
  [' 0x10 ', 16, true],
  [true, 1, true],
  [true, '1', true],
  [null, undefined, true],
  [null, false, false],
  [null, 0, false],
  ['a', 'A', false],
  [[1, 2], [1, 2], true],
  [[1, 2], ['1', 2], true],
  [[1], [1, 2], false],
  [[1, null], '1,', true],
  [{}, {}, false],
  [Number.NaN, Number.NaN, false],
])('%j equals %j: %s', (a, b, result) => {
  const expression = node('Equal', { s1: Eval('a'), s2: Eval('b') });
  expect(evaluate(expression, { a, b })).toBe(result);
  // Equality must not depend on which side a value stands.
  expect(evaluate(expression, { a: b, b: a })).toBe(result);
  // A literal text or number on the right takes a shorter path in compile_equal, which has to
  // agree with the general one. JSON can't carry undefined or NaN, so those rows are left out
  // here.
  if (b !== undefined && !Number.isNaN(b)) {
    expect(evaluate(node('Equal', { s1: Eval('a'), s2: b }), { a })).toBe(result);
  }
});

// The row with '10' and 9 shows that number-like texts compare as numbers, since as texts '10'
// would come first. With 'x' or null on a side all three comparisons are false, so "not greater"
// does not imply "less or equal".
test.each<[Json, Json, boolean, boolean, boolean]>([
  // Columns: left, right, greater, greater or equal, less
  [2, 1, true, true, false],
  [1, 1, false, true, false],
  ['10', 9, true, true, false],
  ['x', 1, false, false, false],
  [null, 1, false, false, false],
  [1, null, false, false, false],
])('orders %j and %j', (s1, s2, greater, greater_equal, less) => {
  expect(evaluate(node('Greater', { s1, s2, e: false }))).toBe(greater);
  expect(evaluate(node('Greater', { s1, s2, e: true }))).toBe(greater_equal);
  expect(evaluate(node('Less', { s1, s2 }))).toBe(less);
});

// Lists compare strictly, so 1 is not in ['1'], but the keys of a mapping are texts, so 1 is in {
// 1: 0 }. A key counts even when its value is null, inherited names don't count, and a text or
// null contains nothing.
test.each<[Json, Json, boolean]>([
  ['a', ['a', 'b'], true],
  [1, ['1'], false],
  ['k', { k: null }, true],
  [1, { 1: 0 }, true],
  ['toString', {}, false],
  ['a', 'abc', false],
  ['a', null, false],
])('%j in %j: %s', (k, v, result) => {
  expect(evaluate(node('In', { k, v }))).toBe(result);
  expect(evaluate(node('In', { k: Eval('k'), v: Eval('v') }), { k, v })).toBe(result);
});

// Both calls share one compiled function, because it is cached by text. The literal list and the
// default must therefore be built anew for each result, or the pushed items would show up in the
// second one.
test('changing the result of a condition does not change later results', () => {
  const text = JSON.stringify({ list: [1], other: Eval('x', ['a']) });
  const first: any = pyson.decode(text);
  first.list.push(2);
  first.other.push('b');
  expect(pyson.decode(text)).toEqual({ list: [1], other: ['a'] });
});

test('tells which names a condition reads from its context', () => {
  const read = (expression: Json) => names_read(JSON.stringify(expression));
  // A dotted name also reports its first part, because the context may hold either the whole key
  // 'c.d' or a record under 'c'.
  expect(read([Eval('a', Eval('b')), node('Not', { v: Eval('c.d') })])).toEqual(['a', 'b', 'c.d', 'c']);
  // A computed name can't be known before evaluation, so the answer is null and not a partial
  // list.
  expect(read(node('Eval', { v: Eval('a') }))).toBeNull();
});

// A text enters the cache only after it has compiled, so a failure leaves nothing behind that a
// second call could return.
test('an invalid condition fails every time, not only the first', () => {
  for (const _time of [1, 2]) {
    expect(() => pyson.decode('{x')).toThrow(SyntaxError);
    expect(() => pyson.decode('[{"__class__":"PYSON"}]')).toThrow('NotImplementedError');
  }
});

describe.each(['America/Mexico_City', 'UTC', 'Asia/Tokyo', 'Europe/Madrid'])('dates in %s', zone => {
  const before = process.env.TZ;
  beforeAll(() => {
    process.env.TZ = zone;
    // Makes sure that the new zone took effect; otherwise all four runs would test the same one.
    expect(Intl.DateTimeFormat().resolvedOptions().timeZone).toBe(zone);
  });
  afterAll(() => {
    process.env.TZ = before;
  });
  beforeEach(() => {
    // Only Date is replaced, so real timers keep working.
    vi.useFakeTimers({ toFake: ['Date'] });
  });
  afterEach(() => {
    vi.useRealTimers();
  });
  // The text is read in the zone under test, so each case names a local time.
  const at = (text: string) => vi.setSystemTime(moment(text).toDate());
  const shown = (expression: Json, context = {}) =>
    evaluate(expression, context).format('YYYY-MM-DD HH:mm:ss');

  // June has 30 days, so day 31 runs on to 1 July, whereas setting the month on a 31st shortens
  // the day to 28 February. The summer time rows matter in Madrid, where a day of 23 or 25 hours
  // must still lead from midnight to midnight.
  test.each([
    ['today', '2026-05-14 23:30', {}, '2026-05-14'],
    ['yesterday', '2026-03-01 00:10', { dd: -1 }, '2026-02-28'],
    ['the first of January', '2026-05-14 12:00', { M: 1, d: 1 }, '2026-01-01'],
    ['a day that the month lacks', '2026-06-10 12:00', { d: 31 }, '2026-07-01'],
    ['February, seen from a 31st', '2026-01-31 12:00', { M: 2 }, '2026-02-28'],
    ['a month with 13', '2026-05-14 12:00', { M: 13 }, '2027-01-14'],
    ['over the start of summer time', '2026-03-28 12:00', { dd: 1 }, '2026-03-29'],
    ['over the end of summer time', '2026-10-24 12:00', { dd: 2 }, '2026-10-26'],
  ])('%s', (_case, now, members, day) => {
    at(now);
    const value = evaluate(node('Date', members));
    expect(value.format('YYYY-MM-DD HH:mm:ss')).toBe(`${day} 00:00:00`);
    expect(value.isDate).toBe(true);
  });

  test.each([
    ['a month after 31 January', '2026-01-31', { dM: 1 }, '2026-02-28'],
    ['a year after a leap day', '2024-02-29', { dy: 1 }, '2025-02-28'],
    ['a leap year kept', '2024-02-29', { dy: 4 }, '2028-02-29'],
  ])('%s', (_case, day, members, result) => {
    const context = { day: read_stored(day, 'date') };
    expect(shown(node('Date', { ...members, start: Eval('day') }), context)).toBe(`${result} 00:00:00`);
    // The start belongs to the context, so evaluation must have worked on a copy.
    expect(context.day?.format('YYYY-MM-DD')).toBe(day);
  });

  test('a date field compares with today', () => {
    at('2026-05-14 23:59:59');
    const context = { day: read_stored('2026-05-14', 'date') };
    const today = node('Date', {});
    expect(evaluate(node('Equal', { s1: Eval('day'), s2: today }), context)).toBe(true);
    expect(evaluate(node('Greater', { s1: Eval('day'), s2: today, e: true }), context)).toBe(true);
    expect(evaluate(node('Less', { s1: Eval('day'), s2: today }), context)).toBe(false);
    // Two seconds later the day has changed, so the midnight kept from the calls above must be
    // replaced.
    at('2026-05-15 00:00:01');
    expect(evaluate(node('Less', { s1: Eval('day'), s2: today }), context)).toBe(true);
    const tomorrow = node('Date', { dd: 1, start: Eval('day') });
    expect(evaluate(node('Equal', { s1: Eval('day'), s2: tomorrow }), context)).toBe(false);
  });

  test('changing the date of today does not change later results', () => {
    at('2026-05-14 12:00');
    // The moment returned is changed on purpose. If it were the kept midnight itself, the next
    // result would be 19 May.
    evaluate(node('Date', {})).add(5, 'days');
    expect(shown(node('Date', {}))).toBe('2026-05-14 00:00:00');
  });

  test('evaluates dates and times, and converts between them', () => {
    at('2026-05-14 10:20:30');
    const now = Date.now();
    expect(evaluate(node('DateTime', {})).valueOf()).toBe(now);
    expect(evaluate(node('DateTime', { dh: 2 })).valueOf()).toBe(now + 2 * 3_600_000);
    const start_of_day = evaluate(node('DateTime', { h: 0, m: 0, s: 0, ms: 0 }));
    // Hours are set in UTC, so the result is the start of the UTC day in every zone.
    expect(start_of_day.toISOString()).toBe(`${new Date(now).toISOString().slice(0, 10)}T00:00:00.000Z`);
    // The member counts microseconds: 1500 of them are cut to 1 millisecond.
    expect(evaluate(node('DateTime', { ms: 1500 })).milliseconds()).toBe(1);

    const late = marked(moment('2026-05-14 23:30:00'), 'datetime');
    expect(shown(node('Date', { start: Eval('late') }), { late })).toBe('2026-05-14 00:00:00');
    // A start that is not a temporal value is ignored, and the date counts from today.
    expect(shown(node('Date', { start: 'text' }))).toBe('2026-05-14 00:00:00');
    const day = read_stored('2026-05-14', 'date');
    const midnight = evaluate(node('DateTime', { start: Eval('day') }), { day });
    expect(midnight.format('YYYY-MM-DD HH:mm:ss')).toBe('2026-05-14 00:00:00');
    expect(midnight.isDateTime && !midnight.isDate).toBe(true);
    // The same instant, but one is a date and the other a date and time.
    expect(evaluate(node('Equal', { s1: Eval('day'), s2: Eval('midnight') }), { day, midnight })).toBe(false);
  });

  test('the time 00:00 counts as empty, other times and dates do not', () => {
    const bool = (time: string) => evaluate(node('Bool', { v: Eval('t') }), { t: read_stored(time, 'time') });
    // Both values are times: midnight is falsy and one minute past is truthy. The line below shows
    // that a date, though also at 00:00, stays truthy.
    expect([bool('00:00:00'), bool('00:01')]).toEqual([false, true]);
    expect(evaluate(node('Bool', { v: node('Date', {}) }))).toBe(true);
  });
});

// The clock stands still while the zone moves. Madrid's 14 May runs from 22:00 to 22:00 UTC, so
// 12:00 UTC still lies inside the kept day after the switch to Mexico City, where the day starts
// at 06:00 UTC. Only the comparison of offsets reveals that the kept midnight is out of date.
test('today follows a change of the time zone', () => {
  const before = process.env.TZ;
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-05-14T12:00:00Z') });
  for (const zone of ['Europe/Madrid', 'America/Mexico_City']) {
    process.env.TZ = zone;
    const day = read_stored('2026-05-14', 'date');
    expect(evaluate(node('Equal', { s1: Eval('day'), s2: node('Date', {}) }), { day }), zone).toBe(true);
  }
  process.env.TZ = before;
  vi.useRealTimers();
});

// On 6 September 2026 clocks in Chile jump from 0:00 to 1:00, so today starts at 1:00. The results
// must not carry that hour into other days, or they would differ from the date fields.
test.each([
  ['tomorrow', { dd: 1 }, '2026-09-07'],
  ['next month', { dM: 1 }, '2026-10-06'],
  ['the tenth', { d: 10 }, '2026-09-10'],
])('%s equals its date field on a day that begins at 1:00, as in Chile', (_case, members, date) => {
  const before = process.env.TZ;
  process.env.TZ = 'America/Santiago';
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-09-06T12:00:00Z') });
  const day = read_stored(date, 'date');
  const same = evaluate(node('Equal', { s1: Eval('day'), s2: node('Date', members) }), { day });
  // The expectation waits until the zone and the clock are reset, because a failed one would skip
  // these lines.
  process.env.TZ = before;
  vi.useRealTimers();
  expect(same).toBe(true);
});
