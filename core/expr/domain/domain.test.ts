/*
 * Tests how domains are read from text, written back, edited as trees, filled from a record and
 * joined. Most tests are tables that send text through `decode` and `encode` and compare the exact
 * result, so spacing and capitals in the expected texts matter. The later tables compare plain
 * lists from `filled_domain`, `and_domains` and `mergeDomain` instead.
 */
import { expect, test } from 'vitest';
import { register_field_types } from '../../fields/field-types';
import type { Domain, Json } from '../types';
import { and_domains, DomainParser, mergeDomain } from './index';
import { filled_domain } from './text';

// Runs while the module loads, so the field types are registered before the first test body
// starts.
register_field_types();

const { And, Or, DomainClause, DomainFieldRef } = DomainParser;
/**
 * Each call creates a new encoder or decoder, so no state passes from one case to the next.
 */
const encode = (node: any) => new DomainParser.Encoder().encode(node);
const decode = (text: string): any => new DomainParser.Decoder().decode(text);

// These texts must already be in the encoder's own form, with double quotes, capital heads and one
// space after each comma. An unquoted {id} has to come back unquoted, and a quoted brace has to
// stay text.
test.each([
  '[["state", "=", "done"]]',
  '[["state", "=", "done"], ["amount", ">", 10]]',
  '["OR", ["state", "=", "done"], [["a", "in", [1, 2]], ["b", "=", true]]]',
  '[["name", "ilike", "%a \\"b\\" [c]%"], ["x", "like", "a%"]]',
  '[["parent", "=", {id}], ["party", "in", [{a.b}, 3]]]',
  '[["a", "=", null], ["b", "!=", null]]',
  '["OR"]',
  '[["a", "=", "x {b} y"], ["b", "=", "\\"{\\""], ["c", "=", {d}]]',
])('reads and writes back %s', text => {
  expect(encode(decode(text))).toBe(text);
});

// Here the written form differs from the text read. A clause with an unknown operator disappears
// while its neighbours stay, and a group of one loses its head.
test.each([
  ['a bare clause', '["a", "=", 1]', '[["a", "=", 1]]'],
  ['heads in small letters', '["or", ["a", "=", 1], ["b", "=", 2]]', '["OR", ["a", "=", 1], ["b", "=", 2]]'],
  [
    'single quotes and capitals',
    "[['a', '=', True], ['b', '!=', None]]",
    '[["a", "=", true], ["b", "!=", null]]',
  ],
  ['an unknown operator', '[["a", "where", 1], ["b", "=", 2]]', '[["b", "=", 2]]'],
  ['a group of one', '["OR", ["a", "=", 1]]', '[["a", "=", 1]]'],
])('reads %s', (_case, text, written) => {
  expect(encode(decode(text))).toBe(written);
});

// When no usable clause remains, the result is null rather than an empty group. The placeholder in
// quotes belongs here too, unlike the bare {b} form.
test.each(['', '  ', '[]', '{', '[["a", "where", 1]]', '[["a", "=", "{b}"]]', '5'])(
  'reads no domain from %j',
  text => {
    expect(decode(text)).toBeNull();
  },
);

test('adds the "%" signs of a text search only when the domain is written', () => {
  // The clause holds "abc" without its signs, while the round trip above expects them in the
  // written text.
  expect(decode('[["n", "ilike", "%abc%"]]')._value).toBe('abc');
  // Comparison with null becomes an operator of its own in the tree, yet it is written as "=" and
  // null again.
  expect(decode('[["n", "=", null]]')._operator).toBe('is_empty');
  expect(encode(new DomainClause('n', 'ilike', '{rec_name}'))).toBe('[["n", "ilike", {rec_name}]]');
});

test('writes a record as its id and a field reference as its name', () => {
  expect(encode(new DomainClause('p', '=', { id: 4, name: 'x' }))).toBe('[["p", "=", 4]]');
  expect(encode(new DomainClause('p', '=', new DomainFieldRef('q')))).toBe('[["p", "=", "q"]]');
});

// The columns are the operator and value before, the new operator and the expected value. Changing
// to a list operator wraps 5 as [5], and changing back keeps only the first item, so [5, 6]
// becomes 5.
test.each<[string, Json, string, Json]>([
  ['=', 5, 'in', [5]],
  ['in', [5, 6], '=', 5],
  ['in', [], '=', ''],
  ['in', [5], 'not in', [5]],
  ['=', 5, 'is_empty', null],
  ['is_empty', null, 'in', []],
  ['is_empty', null, '>', ''],
  ['=', '', 'in', []],
])('changing the operator %s with %j to %s gives %j', (before, value, after, result) => {
  expect(new DomainClause('a', before, value).replace(after)._value).toEqual(result);
});

test('replaces, removes and updates clauses in a tree', () => {
  const clause = new DomainClause('a', '=', 1);
  const other = new DomainClause('b.c', '=', 2);
  // The same clause object stands in two places, so the replacement below must reach both,
  // including the nested one.
  const tree = new Or([clause, new And([other, clause])]);
  const changed = DomainParser.replace_in_structure(tree, clause, new DomainClause('z', '=', 0));
  expect(encode(changed)).toBe('["OR", ["z", "=", 0], [["b.c", "=", 2], ["z", "=", 0]]]');
  // Removing the last clause of a group leaves the empty group, but removing the root itself gives
  // null.
  expect(encode(DomainParser.remove_from_structure(new Or([clause]), clause))).toBe('["OR"]');
  expect(DomainParser.remove_from_structure(clause, clause)).toBeNull();
  // The old clause is still in `tree`, which shows that `replace_in_structure` returned a changed
  // copy and left its input alone.
  expect(encode(tree.replace('And'))).toContain('[["a", "=", 1]');
  expect(other.formatted_condition).toEqual({
    field_name: { field_name: 'b.c', base_field: 'b', _type: 'integer', default: '' },
    value: 2,
    default: '',
  });
  // This update, in contrast, changes the clause itself.
  other._condition_field_name.update_s1('d');
  expect(other._field).toBe('d');
});

test('offers the operators and the first value that fit the field type', () => {
  const values = (type: string) => DomainParser.get_operator_options(type).map(option => option.value);
  expect(values('many2many')).toEqual(['=', '!=', 'in', 'not in', 'child_of', 'is_empty', 'is_not_empty']);
  expect(values('unknown')).toEqual(['=', '!=', 'ilike', 'like', 'is_empty', 'is_not_empty']);
  // The method is passed without its class, so it must work without `this` and ignore the index
  // that `map` adds.
  expect(['datetime', 'time'].map(DomainParser.get_default_value)).toEqual([null, '']);
  // Only a text that is a placeholder as a whole counts as an expression.
  expect(DomainParser.get_s2_type('{a}')).toBe('expression');
  expect(DomainParser.get_s2_type('a {a}')).toBe('value');
});

test.each<[string, Json]>([
  ["[['kind', '=', 'customer']]", [['kind', '=', 'customer']]],
  [
    "[['a', 'in', ['x, y', 'z']], ['b', '=', {id}]]",
    [
      ['a', 'in', ['x, y', 'z']],
      ['b', '=', 7],
    ],
  ],
  [
    "['OR', ['a', '=', True], ['b', 'ilike', '%{name}%']]",
    ['OR', ['a', '=', true], ['b', 'ilike', "%O'Neil%"]],
  ],
  [
    '[[a, =, {id}], [b, =, done]]',
    [
      ['a', '=', 7],
      ['b', '=', 'done'],
    ],
  ],
  ['', []],
])('fills the domain %s', (text, domain) => {
  // The placeholder {id} must give the number 7, not the text "7". The apostrophe in the name must
  // not end the quoted text around it.
  expect(filled_domain({ id: 7, name: "O'Neil" }, text)).toEqual(domain);
});

const a: Domain = [['a', '=', 1]];
const b: Domain = [['b', '=', 2]];
const either: Domain = ['OR', ['a', '=', 1], ['b', '=', 2]];

// The joins are computed while this table is built, so an exception in one stops the whole file
// from loading instead of failing a single case.
test.each<[string, Domain, Domain]>([
  ['headless parts stay flat', and_domains(a, null, [], b), [...a, ...b]],
  ['a headed part is one clause', and_domains(a, either), [...a, either]],
  ['also when it stands alone or first', and_domains(either, a), [either, ...a]],
  ['a single clause counts as a part', and_domains(['a', '=', 1], b), [...a, ...b]],
  ['override first, then other fields', mergeDomain([...a, ...b], [['a', '=', 7]]), [['a', '=', 7], ...b]],
  ['a headed base holds as before', mergeDomain(either, a), [...a, either]],
  ['nested groups name no field', mergeDomain([either, ...b], [either]), [either, either, ...b]],
])('joins domains: %s', (_case, joined, result) => {
  expect(joined).toEqual(result);
});
