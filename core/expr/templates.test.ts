/*
 * Checks how paths, templates, search domains and conditions give their results. Most cases read
 * one shared set of values, some also a parent and a list of selected records. No test changes
 * these, so the order of the tests doesn't matter.
 */
import { expect, test } from 'vitest';
import {
  browseObject,
  evalCondition,
  evalExpr,
  evalRecordExpr,
  filled_text,
  parse_domain,
} from './templates';
import type { Json } from './types';

/**
 * `partner` gives the id 3, but `partner.rec_name` continues in the data under `partner.`.
 * `dotted.name` can be reached as a whole key and as nested objects, and the whole key wins.
 */
const values = {
  id: 7,
  name: 'Ana',
  partner: 3,
  'partner.': { rec_name: 'Pine', 'city.': { name: 'Lima' }, city: 1 },
  lines: [{ product: 'a' }, { product: 'b' }, { product: 'a' }, { product: null }],
  file: { get_value: () => 'file name' },
  zero: 0,
  'dotted.name': 'whole',
  dotted: { name: 'part' },
};
const parent = { company: 'Oak' };
/** Like the app's records, it inherits `_values` from its class. */
class Selected {
  constructor(private readonly number: number) {}
  get _values() {
    return { id: this.number };
  }
}
/**
 * The repeated id shows that a list gives distinct values: 1, 2, 1 becomes [1, 2].
 */
const selected = [new Selected(1), new Selected(2), new Selected(1)];

// An inherited name such as `constructor` counts as unknown. A path whose first segment is missing
// gives undefined, while a later missing segment gives an empty text.
test.each<[string, Json]>([
  ['name', 'Ana'],
  ['{name}', 'Ana'],
  ['missing', 'missing'],
  ['constructor', 'constructor'],
  ['partner', 3],
  ['partner.rec_name', 'Pine'],
  ['partner.city.name', 'Lima'],
  ['partner.missing', ''],
  ['partner.missing.deeper', ''],
  ['partner.constructor.name', ''],
  ['other.rec_name', undefined],
  ['dotted.name', 'whole'],
  ['lines.product', ['a', 'b']],
  ['file', 'file name'],
  ['_parent_record.company', 'Oak'],
  ['_parent_record.missing', ''],
  ['_parent_selected_records.id', [1, 2]],
  ['', ''],
])('%j reaches %j', (path, result) => {
  expect(browseObject(values, path, {}, undefined, parent, selected)).toEqual(result);
});

test('a path reaches nothing without its object or parent record', () => {
  expect(browseObject(values, '_parent_record.company')).toBe('');
  expect(browseObject(null, 'name')).toBe('');
});

test('fills the templates of a text and leaves unknown ones empty', () => {
  expect(evalExpr(values, 'Hello {name}')).toEqual({ str: 'Hello Ana', variables: { name: 'Ana' } });
  // The list turns into text with commas, and 0 stays although it is falsy.
  expect(evalExpr(values, '{lines.product}/{zero}/{other.x}')).toMatchObject({ str: 'a,b/0/' });
  expect(evalExpr(null, 'Hello {name}')).toBe('Hello ');
  expect(evalExpr(values, '')).toBe('');
  // A new record has no number yet.
  expect(evalExpr(values, 'Sale {number}')).toMatchObject({ str: 'Sale ' });
  expect(evalRecordExpr({ _values: values }, '{number} - {name}')).toMatchObject({ str: ' - Ana' });
});

test('never reads a filled value as a template or a pattern', () => {
  const tricky = { a: "$& $1 $' {b}", b: 'never' };
  // A replacement given as a string would expand `$&`. The result of a function is inserted as it
  // is.
  expect(filled_text(evalExpr(tricky, '<{a}|{b}>'))).toBe("<$& $1 $' {b}|never>");
});

test('fills a template that uses a former field name', () => {
  const fields: any = { old_partner: { name: 'partner' }, name: { name: 'name' } };
  const record = { _values: values, screen: { get_field_by_any_name: (name: string) => fields[name] } };
  // Only the part before the first dot is renamed, and `variables` uses the new path as its key.
  expect(evalRecordExpr(record, '{old_partner.rec_name} {name}')).toEqual({
    str: 'Pine Ana',
    variables: { 'partner.rec_name': 'Pine', name: 'Ana' },
  });
  expect(evalRecordExpr({}, 'a {name}')).toBe('a ');
});

// A template alone keeps its value's type, so `{id}` gives the number 7. Other values stay text,
// as '5' does. Two pieces are too few for a clause.
test.each<[string, Json]>([
  ["[['parent','=',{id}]]", [['parent', '=', 7]]],
  [
    '[["a", "not in", {lines.product}], [b,=,5]]',
    [
      ['a', 'not in', ['a', 'b']],
      ['b', '=', '5'],
    ],
  ],
  ["[['a','=','x{id}']]", [['a', '=', "'x7'"]]],
  ["[['a','=']]", []],
  ['', []],
])('reads the domain %s', (text, clauses) => {
  expect(parse_domain(values, text)).toEqual(clauses);
});

// `=` converts types, but `in` on a list doesn't. 'text' counts as 0 in `>`, so it exceeds -1.
test.each<[Json, string, Json, boolean]>([
  ['1', '=', 1, true],
  [null, '=', undefined, true],
  [null, '!=', 0, true],
  ['a', 'in', ['a'], true],
  [5, 'in', ['5'], false],
  ['b', 'in', 'abc', true],
  [5, 'not in', [6], true],
  ['5', '>=', 5, true],
  ['text', '>', -1, true],
  [0, 'is_empty', null, true],
  [[], 'is_empty', null, true],
  [[0], 'is_empty', null, false],
  ['a', 'is_not_empty', null, true],
])('%j %s %j is %s', (left, operator, right, result) => {
  expect(evalCondition(left, operator, right)).toBe(result);
});

test('throws for an unknown operator', () => {
  expect(() => evalCondition(1, 'like', 1)).toThrow(new Error('Operator like not Supported'));
});
