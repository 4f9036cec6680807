/*
 * Checks expression nodes from stored text to editor and back. The helpers feed most tests: `read`
 * turns text into nodes, `encode` writes nodes as text, and `x` and `name` build operands. Round
 * trips come first, then constructor checks, readable text, tree edits, operator conversion and
 * the descriptions that editors show. Many assertions compare exact text, so the member order that
 * a node writes is part of what is tested.
 */
import { expect, test } from 'vitest';
import { register_field_types } from '../../fields/field-types';
import { marked, moment } from '../temporal';
import type { Json } from '../types';
import { pyson } from './index';

register_field_types();

const { Eval, Bool, Not, And, Equal, Greater, Get, In, Contains, Encoder } = pyson;
const encode = (value: Json) => new Encoder().encode(value);
/**
 * The last argument asks for the nodes themselves, so the empty context is not used to work out a
 * result.
 */
const read = (text: string): any => pyson.decode(text, {}, true);
/**
 * These are functions because nodes can be edited in place, so each test gets its own. The default
 * sets the operand's type: 0 makes `x` a number and the empty text makes `name` a string.
 */
const x = () => new Eval('x', 0);
const name = () => new Eval('n', '');

const equal = '{"__class__":"Equal","s1":{"__class__":"Eval","v":"x","d":0},"s2":5}';
const bool = '{"__class__":"Bool","v":{"__class__":"Eval","v":"n","d":""}}';

// Each text is already in the form the encoder writes. An "In" with a plain key and an `Eval` is
// read as `Contains`, yet must still come back as "In". A mapping whose `__class__` is not
// registered passes through as plain data.
test.each([
  equal,
  bool,
  `{"__class__":"And","s":[${equal},{"__class__":"Or","s":[${equal},{"__class__":"Not","v":${equal}}]}]}`,
  '{"__class__":"Less","s1":{"__class__":"Eval","v":"x","d":0},"s2":2.5,"e":true}',
  '{"__class__":"In","k":"a","v":{"__class__":"Eval","v":"tags","d":[]}}',
  '{"__class__":"In","k":{"__class__":"Eval","v":"n","d":""},"v":["a","b"]}',
  '{"__class__":"Get","v":{"__class__":"Eval","v":"inputs","d":{}},"k":"a \\"b\\"","d":null}',
  '{"__class__":"Date","y":null,"M":1,"d":null,"dy":0,"dM":0,"dd":-1,"start":null}',
  '{"__class__":"DateTime","y":null,"M":null,"d":null,"dy":0,"dM":0,"dd":0,' +
    '"start":{"__class__":"Eval","v":"day","d":null},"h":0,"m":null,"s":null,"ms":null,"dh":0,"dm":30,"ds":0,"dms":0}',
  '[]',
  'null',
  '{"a":[1,"{b}"],"__class__":"Unknown"}',
])('reads for editing and writes back %s', text => {
  expect(encode(read(text))).toBe(text);
});

test('writes dates, nested nodes and missing values', () => {
  const day = marked(moment('2026-03-05'), 'date');
  const moment_of_day = marked(moment('2026-03-05T10:30:15.005'), 'datetime');
  expect(JSON.parse(encode(day))).toMatchObject({ __class__: 'Date', y: 2026, M: 3, d: 5, start: null });
  // Milliseconds are written as microseconds: the .005 second of the time gives 5 * 1000 = 5000.
  expect(JSON.parse(encode([moment_of_day]))[0]).toMatchObject({
    __class__: 'DateTime',
    h: 10,
    s: 15,
    ms: 5000,
  });
  // A mapping that holds a node under `expr` is written as that node. An undefined member becomes
  // null, where plain JSON would drop it.
  expect(encode({ a: { expr: new Bool(1) }, b: undefined })).toBe(
    '{"a":{"__class__":"Bool","v":1},"b":null}',
  );
  expect(encode(undefined)).toBe('null');
});

test('wraps operands that must be boolean in "Bool"', () => {
  expect(new Not(true)._value).toBe(true);
  expect(new Not('a')._value).toBeInstanceOf(Bool);
  // A node is judged by its default. Null is not boolean, so this `Eval` is wrapped, while the
  // next one has the default true and stays as it is.
  expect(new Not(new Eval('x', null))._value).toBeInstanceOf(Bool);
  expect(new Not(new Eval('x', true))._value).toBeInstanceOf(Eval);
  expect(new And([true, 5])._statements[1]).toBeInstanceOf(Bool);
  // The null operand is accepted here, and only the third argument, 1, needs the wrapping.
  expect(new Greater(null, 3, 1)._equal).toBeInstanceOf(Bool);
});

// Each case is a function, so the error is thrown inside `expect` and not while the table is
// built. In the `DateTime` case ten nulls fill the earlier parameters, which puts "x" in the
// eleventh, the hours delta. The `read` cases show that stored text passes through the same
// constructor checks.
test.each<[string, () => Json]>([
  ['must have at least 2 statements', () => new And([true])],
  ['statements must have the same type On equal class', () => new Equal(name(), 5)],
  ['statement must be an integer, float, date or datetime', () => new Greater('a', 3)],
  ['month must be an integer or None', () => new pyson.Date(2026, '5')],
  ['delta_hours must be an integer or None', () => new pyson.DateTime(...Array(10).fill(null), 'x')],
  ['obj must be a dict', () => new Get('a', 'b')],
  ['key must be a string', () => new Get({}, 5)],
  ['key must be a string or a number', () => new In(null, [])],
  ['obj must be a dict or a list', () => new In('a', 'abc')],
  ['must have at least 2 statements', () => read('[{"__class__":"Or","s":[true]}]')],
  ['NotImplementedError', () => read('{"__class__":"PYSON"}')],
])('refuses: %s', (message, build) => {
  // Passing an `Error` compares the whole message, where a plain string would also match a part of
  // it.
  expect(build).toThrow(new Error(message));
});

test('shows a condition as readable text', () => {
  const condition = new And([new Equal(name(), 'a'), new Contains('k', new Eval('tags', [{ a: null }]))]);
  // `Contains` prints as "In" with the value first, because that is the form in which it is
  // stored.
  expect(`${condition}`).toBe('And(Equal(Eval("n", ""), "a"), In("k", Eval("tags", [{"a": null}])))');
});

test('replaces and removes parts of a tree', () => {
  const first = new Equal(x(), 5);
  const second = new Bool(name());
  const tree = new And([first, new Not(new Bool(1)), second]);
  // The replacement goes into a copy, and the original tree keeps its first statement.
  const replaced: any = pyson.replace_in_structure(tree, first, second);
  expect(replaced._statements[0]).toBeInstanceOf(Bool);
  expect(tree._statements[0]).toBe(first);
  // Plain values are replaced too, here the name inside an `Eval` two levels down.
  expect(encode(pyson.replace_in_structure(tree, 'n', 'm'))).toContain('"v":"m"');

  // Removal may leave a group with one statement, which the constructor would refuse. Such a group
  // can be written, but its text cannot be read again until a second statement is added.
  const single = pyson.remove_from_structure(new And([first, second]), first);
  expect(encode(single)).toBe(`{"__class__":"And","s":[${bool}]}`);
  expect(() => read(encode(single))).toThrow('must have at least 2 statements');
  // Every match goes, in lists and in mappings. `toEqual` treats a missing member and an undefined
  // one alike.
  expect(pyson.remove_from_structure({ a: [first], b: first }, first)).toEqual({ a: [] });
});

// Going from "in" to "=" keeps just the first of [1, 2]. Going from "empty" to "=" has no value to
// reuse, so the default of the `Eval` becomes the right side. A name without a class, such as
// "ILike", leaves the node as it was.
test.each<[string, InstanceType<typeof pyson.PYSON>, string, string]>([
  ['= to >=', new Equal(x(), 5), 'GreaterEqual', 'Greater(Eval("x", 0), 5, true)'],
  ['= to !=', new Equal(x(), 5), 'NotEqual', 'Not(Equal(Eval("x", 0), 5))'],
  ['!= to =', new Not(new Equal(x(), 5)), 'Equal', 'Equal(Eval("x", 0), 5)'],
  ['= to in', new Equal(x(), 5), 'In', 'In(Eval("x", 0), [5])'],
  ['in to =', new In(x(), [1, 2]), 'Equal', 'Equal(Eval("x", 0), 1)'],
  ['in to not in', new In(x(), [1, 2]), 'NotIn', 'Not(In(Eval("x", 0), [1, 2]))'],
  ['not empty to empty', new Bool(name()), 'IsEmpty', 'Not(Bool(Eval("n", "")))'],
  ['empty to =', new Not(new Bool(name())), 'Equal', 'Equal(Eval("n", ""), "")'],
  [
    'contains to its opposite',
    new Contains('a', new Eval('t', [])),
    'NotContains',
    'Not(In("a", Eval("t", [])))',
  ],
  ['And to Or', new And([true, false]), 'Or', 'Or(true, false)'],
  ['an operator without a class', new Equal(name(), 'a'), 'ILike', 'Equal(Eval("n", ""), "a")'],
])('converts %s', (_case, condition, to, text) => {
  expect(`${condition.replace(to)}`).toBe(text);
});

test('converts a group of conditions to the other kind', () => {
  const both: any = new And([true, name()]);
  // The argument is a node and not a stored mapping, so its statements are found under
  // `_statements`. The operand was wrapped in `Bool` by the first group and is not wrapped again.
  const either: any = pyson.Or.init_from_object(both);
  expect(`${either}`).toBe('Or(true, Bool(Eval("n", "")))');
  expect(`${And.init_from_object(either)}`).toBe(`${both}`);
});

test('describes a condition for editors', () => {
  expect(new Not(new Equal(x(), 5)).operator).toEqual({ value: 'NotEqual', label: '!=' });
  // "or equal" shows only in the label. The value stays "Greater", the class that is stored.
  expect(new Equal(x(), 5).replace('GreaterEqual').operator).toEqual({ value: 'Greater', label: '>=' });
  expect(new Equal(name(), 'a').formatted_condition).toEqual({
    field_name: { field_name: 'n', default: '' },
    value: 'a',
  });
  expect(new Eval('_parent_f.name', '').formatted_condition).toMatchObject({
    field_name: '_parent_f.name',
    base_field: 'f',
    _type: 'char',
  });
  expect(pyson.create_default_input_expr(['a', 'b']).formatted_condition).toMatchObject({
    field_name: { field_name: 'b', source: 'inputs', input_path: ['a', 'b'] },
  });
  const contains = new Contains('k', new Eval('tags', []));
  // The type comes from the value "k" and not from the list default of "tags", which describes the
  // whole field.
  expect(contains.formatted_condition).toEqual({
    field_name: { field_name: 'tags', default: '', _type: 'char', multi_valued: true },
    value: 'k',
  });
  // The zeros are falsy but count as given parts of the time. The date parts are null, so only the
  // time is compared.
  const midnight = new pyson.DateTime(null, null, null, 0, 0, 0, 0).to_temporal();
  expect(midnight.format('HH:mm:ss.SSS')).toBe('00:00:00.000');
});

test('accepts the values that an editor writes', () => {
  const one_of = new In(x(), [1]);
  one_of.update_s2('a');
  expect(one_of._obj).toEqual(['a']);
  one_of.update_s2('');
  expect(one_of._obj).toEqual([]);
  const negated = new Not(new Equal(x(), 5));
  // The edit passes through the negation and changes the right side of the inner `Equal`.
  negated.update_s2(6);
  expect(`${negated}`).toBe('Not(Equal(Eval("x", 0), 6))');
});

test('offers the operators and the first condition that fit a field', () => {
  const labels = (type: string, formatted?: Json) =>
    pyson.get_operator_options(type, formatted).map(o => o.label);
  expect(labels('integer')).toEqual(['=', '>', '>=', '<', '<=', '!=', 'is empty', 'is not empty']);
  expect(labels('attachments')).toEqual(['is empty', 'is not empty']);
  expect(labels('text')).toEqual([]);
  expect(labels('char', { multi_valued: true })).toEqual([
    'contains',
    'does not contain',
    'is empty',
    'is not empty',
  ]);
  // "In" takes several values, so the value field of a many2one has to hold more than one record.
  expect(pyson.get_value_field_type('many2one', 'In')).toBe('multi_link');
  expect(pyson.get_value_field_type('many2one', 'Equal')).toBe('many2one');

  expect(`${pyson.create_default_expr('p', -1, { type: 'many2one' })}`).toBe('Equal(Eval("p", -1), -1)');
  const attachments = { type: 'attachments' };
  const files = pyson.create_default_expr('f', '', attachments);
  expect(`${files}`).toBe('Bool(Eval("f", ""))');
  expect(pyson.expr_fits_field(files, attachments)).toBe(false);
  const tags = pyson.create_default_expr('t', [], { type: 'char', multi_valued: true });
  expect(`${tags}`).toBe('In("", Eval("t", []))');
  // The same condition stops fitting once the field is no longer multi-valued.
  expect(pyson.expr_fits_field(tags, { type: 'char' })).toBe(false);
});

test('calls a handler once for each condition, with the result of the outer handler', () => {
  const seen: string[] = [];
  const text = encode(new And([new Equal(x(), 5), new pyson.Or([new Bool(1), new Bool(2)])]));
  new pyson.Decoder({}, true).to_conditions(text, {
    // What this handler returns reaches the handlers of the group's members as `path`. The outer
    // group gets no path and returns "/And"; the inner one receives that and returns "/And/Or".
    condition_group: (group, path) => `${path ?? ''}/${group.pyson().__class__}`,
    condition: (node, path) => seen.push(`${path} ${node}`),
  });
  expect(seen).toEqual(['/And Equal(Eval("x", 0), 5)', '/And/Or Bool(1)', '/And/Or Bool(2)']);
});
