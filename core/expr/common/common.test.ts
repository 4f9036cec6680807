/*
 * Checks the shared helpers for numbers, dates, addresses of searches, compact numbers, downloads
 * and images in HTML texts. The date tests run once per time zone, because a conversion through
 * UTC can move a calendar date by a day in one zone and go unnoticed in another. Field types are
 * registered once for the whole run. The environment and stubbed globals are reset after each
 * test, so a test that needs a web page has to declare it.
 */
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { register_field_types } from '../../fields/field-types';
import { declare_environment } from '../environment';
import { marked, moment } from '../temporal';
import type { Json } from '../types';
import { folded } from './accents';
import * as common from './index';

const { validateDate, formatDate, createUrl, extractFilters, formatCompactNumber, castValue } = common;

register_field_types();

afterEach(() => {
  declare_environment(undefined);
  vi.unstubAllGlobals();
});

test.each([
  ['1,5', 1.5],
  ['1,000.5', 1],
  ['x', Number.NaN],
])('reads the typed number %s as %s', (text, number) => {
  // A comma is read as the decimal sign, so "1,000.5" gives 1 and not a thousand. `toBe` compares
  // with `Object.is`, which lets NaN equal NaN.
  expect(common.validateNumber(text)).toBe(number);
});

describe.each(['America/Mexico_City', 'UTC', 'Asia/Tokyo'])('dates in %s', zone => {
  const before = process.env.TZ;
  beforeAll(() => {
    // Set in a hook and not in the body of `describe`: the bodies for all zones run before the
    // first test, so the last zone would apply to every test.
    process.env.TZ = zone;
  });
  afterAll(() => {
    process.env.TZ = before;
  });

  test('searches on the device find a name with any apostrophe, accent and case', () => {
    expect(new Set(["D'Àngelo", 'd’angelo', 'D‘ANGELO'].map(folded))).toEqual(new Set(["d'angelo"]));
  });

  test('a date stays the same calendar date', () => {
    expect(formatDate('2024-03-05', 'date')).toBe('05-03-2024');
    expect(validateDate('2024-02-29', 'date')).toBe('2024-02-29');
    expect(validateDate(new Date(2024, 2, 5), 'date')).toBe('2024-03-05');
    expect(validateDate(new Date(2024, 2, 5, 23, 59), 'date')).toBe('2024-03-05');
    expect(validateDate(marked(moment('2024-03-05'), 'date'), 'date')).toBe('2024-03-05');
    // Midnight in UTC is still the evening of March 4 in Mexico City. The date must be read in the
    // moment's own zone, not the device's.
    expect(validateDate(moment.utc('2024-03-05'), 'date')).toBe('2024-03-05');
    // This instant is already March 6 in UTC. The calendar date written in the text counts.
    expect(validateDate('2024-03-05T23:30:00-06:00', 'date')).toBe('2024-03-05');
  });

  test('a date and time is sent in UTC and shown in local time', () => {
    const local = new Date(2024, 2, 5, 8, 30);
    // The first 19 characters drop the milliseconds and the "Z". In Mexico City, 08:30 local time
    // gives "2024-03-05 14:30:00".
    const sent = local.toISOString().slice(0, 19).replace('T', ' ');
    expect(validateDate(local, 'datetime')).toBe(sent);
    // A text without a zone is taken as UTC already, so validating a value twice doesn't shift it
    // twice.
    expect(validateDate(sent, 'datetime')).toBe(sent);
    expect(formatDate(sent, 'datetime')).toBe('05-03-2024 08:30:00');
  });

  test('a time of day is read and shown without a date', () => {
    // Hours and minutes need two digits each, and missing seconds become "00".
    expect(['9:5', '09:05', '23:59:59'].map(text => validateDate(text, 'time'))).toEqual([
      null,
      '09:05:00',
      '23:59:59',
    ]);
    expect(validateDate(new Date(2024, 2, 5, 8, 30), 'time')).toBe('08:30:00');
    expect(formatDate('soon', 'time')).toBe('soon');
  });
});

test('an empty or unreadable date gives no value', () => {
  expect([validateDate('', 'date'), validateDate('never', 'datetime'), formatDate(null, 'date')]).toEqual([
    null,
    null,
    '',
  ]);
});

const state: any = {
  current_search: [
    ['state', '=', 'done'],
    ['tags', 'in', [1, 2]],
    ['none', '=', null],
  ],
  action_params: [
    ['a', '=', 1],
    ['b', '>', '2;3'],
  ],
  order: [
    ['name', 'ASC'],
    ['date', 'DESC'],
  ],
  other: 'left out',
  action_id: 12,
};

test('writes a search state as a query and reads it back', () => {
  const url = createUrl(state);
  // Each search entry is written as name, "=", operator, ";", value, which is why equality shows
  // as "==". A member such as `other` that isn't part of the search is left out.
  expect(url).toBe(
    '?state==;done&tags=in;[1,2]&none==;null&_ap=a;=;1&_ap=b;>;2;3&_order=name,ASC,date,DESC&_action_id=12&',
  );
  const entries = url
    .slice(1, -1)
    .split('&')
    .map(
      piece => [piece.slice(0, piece.indexOf('=')), piece.slice(piece.indexOf('=') + 1)] as [string, string],
    );
  // The types of values don't survive the trip: numbers come back as texts and null as "null".
  // Only `action_id` is a number again. Values keep their own semicolons, as "2;3" shows, because
  // only the first two separate name, operator and value.
  expect(extractFilters(entries)).toEqual({
    current_search: [
      ['state', '=', 'done'],
      ['tags', 'in', ['1', '2']],
      ['none', '=', 'null'],
    ],
    action_params: [
      ['a', '=', '1'],
      ['b', '>', '2;3'],
    ],
    order: state.order,
    group_by: [],
    action_id: 12,
  });
});

test('reads the special entries of an address and ignores unusable ones', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The filter's text has a letter outside ASCII, so decoding must go through UTF-8 and not take
  // each byte as a character.
  const filter = Buffer.from(JSON.stringify([['a', '=', 'ñ?>~']])).toString('base64url');
  expect(
    extractFilters([
      ['utm_source', 'mail'],
      ['_group_by', 'a,b'],
      ['kv', 'elsewhere'],
      ['kvpath', ''],
      ['ws_line', '4'],
      ['_custom_filter', filter],
      ['_chat', 's1'],
      ['note', '=;a;b'],
    ]),
  ).toEqual({
    current_search: [['note', '=', 'a;b']],
    order: [],
    group_by: ['a', 'b'],
    action_params: [],
    knowledge: { mode: null, path: null },
    workspace: { line: '4' },
    custom_filter: [['a', '=', 'ñ?>~']],
    chat_session: 's1',
  });
  // Valid JSON, but an object and not a list, so it can't serve as a filter.
  const no_domain = Buffer.from('{"a":1}').toString('base64url');
  for (const unusable of ['%%', no_domain]) {
    expect(extractFilters([['_custom_filter', unusable]])).not.toHaveProperty('custom_filter');
  }
  expect(warn).toHaveBeenCalledWith('extractFilters: bad _custom_filter');
  warn.mockRestore();
});

// The unit is chosen before rounding: 999,999 is still counted in thousands and rounds to
// "1,000K", not "1M". Values that aren't numbers come back unchanged, and an unknown language
// still gives a text.
test.each<[Json, string | undefined, Json]>([
  [1500, 'en', '1.5K'],
  [-2_000_000, 'en', '-2M'],
  [999, 'en', '999'],
  [999_999, 'en', '1,000K'],
  [1_234_567, 'es_MX', '1.2M'],
  [1500, 'no language', '1.5K'],
  ['', 'en', ''],
  ['abc', 'en', 'abc'],
  [null, 'en', null],
])('writes %j compactly for the language %s', (value, language, text) => {
  expect(formatCompactNumber(value, language)).toBe(text);
});

test('casts filter values to the type of the field', () => {
  // The operator "in" needs a list, so a single value is wrapped in one.
  expect(castValue('integer', '5', 'in')).toEqual([5]);
  expect(castValue('integer', [5, 6], 'in')).toEqual([5, 6]);
  expect(castValue('many2one', '7', '=')).toBe(7);
  expect(castValue('char', 'x', 'ilike')).toBe('x');
  expect(() => castValue('integer', 5, '>')).toThrow();
});

test('only a web page starts in the language of the browser', () => {
  vi.stubGlobal('navigator', { language: 'es-AR' });
  expect(common.getDefaultLang()).toBe('en');
  declare_environment('web');
  expect(common.getDefaultLang()).toBe('es');
});

// Names are cut to 50 characters. With a short extension, 45 letters, a "-" and ".pdf" make up the
// 50. An extension that is itself too long is cut like the rest of the name.
test.each([
  [undefined, 'Download'],
  ['a.pdf', 'a.pdf'],
  [`${'a'.repeat(56)}.pdf`, `${'a'.repeat(45)}-.pdf`],
  ['b'.repeat(60), 'b'.repeat(50)],
  [`a.${'c'.repeat(60)}`, `a.${'c'.repeat(48)}`],
])('a file named %s is saved as %s', (name, saved) => {
  const fileHandler = vi.fn(() => 'kept');
  expect(common.downloadFile('blob:x', name, { fileHandler })).toBe('kept');
  expect(fileHandler).toHaveBeenCalledWith(false, 'blob:x', saved);
});

test.each([
  ['https://example.com/a.pdf', true],
  ['data:text/plain,a', true],
  ['java\tscript:alert(1)', false],
  [' vbscript:a', false],
])('whether a browser downloads from %j: %s', (url, is_safe) => {
  const click = vi.fn();
  const createElement = () => ({
    click,
    remove() {},
    href: '',
    // Parses the address as a browser's link does. That drops the tab inside "java\tscript:" and
    // the leading space before "vbscript:", so the check sees the scheme the browser would act on.
    get protocol() {
      return new URL(this.href).protocol;
    },
  });
  vi.stubGlobal('document', { createElement, body: { appendChild() {} } });
  common.downloadFile(url);
  expect(click).toHaveBeenCalledTimes(Number(is_safe));
});

test('marks and fills the images of an HTML text on a host without a DOM', async () => {
  const text = `<p title="a > b">1<!-- <img> --></p><IMG id=7 src='a.png' onerror="x()" class="wide"/><img alt="&lt;">`;
  expect(common.setImgPlaceholders(text)).toBe(
    '<html><head></head><body><p title="a &gt; b">1<!-- <img> --></p>' +
      '<img id="7" src="a.png" onerror="x()" class="wide skeleton" alt="..."><img alt="..." class="skeleton"></body></html>',
  );
  const asked: string[] = [];
  // `push` returns the new length, so the first address is `blob:1&"`. Its last two characters
  // must arrive escaped in the attribute.
  const getter = { get_by_id: async (id: string) => `blob:${asked.push(id)}&"` };
  expect(await common.render_images('<b>1</b><img id="5">', getter)).toBe(
    '<html><head></head><body><b>1</b><img id="5" src="blob:1&amp;&quot;" class="skeleton" alt=""></body></html>',
  );
  // Without an image there is nothing to fill: the result is false, and the getter has still been
  // asked only once.
  expect([await common.render_images('<b>1</b>', getter), asked]).toEqual([false, ['5']]);
  // A file that can't be loaded leaves the image's address as it was. A broken address could be saved with the text.
  const none = { get_by_id: async () => undefined };
  expect(await common.render_images('<img id="5" src="a.png">', none)).toContain('src="a.png"');
});
