import { expect, test } from 'vitest';
import { createField } from './create-field';
import type { FloatField } from './number';
import { find_link } from './one2many/link';
import type { One2ManyField } from './one2many/one2many';
import { read_number } from './read-number';
import { normalizeSelectionOptions } from './selection';
import { sketch } from './testing';

type Json = any;

const options = [
  { value: 'a', label: 'First', color: 'red' },
  { value: 'b', label: 'Second' },
  { value: '', label: 'None' },
];

test.each<[type: string, given: Json, stored: Json, text: string, more?: Json]>([
  ['char', 'Ana', 'Ana', 'Ana'],
  ['char', 'Ana', 'Ana', 'Ms ***********', { prefix: 'Ms ', hide_value: true }],
  ['integer', ' -7 ', -7, '-7'],
  ['integer', 3.9, 3, '3'],
  ['integer', '3.9', '3.9', '3.9'],
  ['integer', '0x1f', 31, '31'],
  ['integer', 'seven', 'seven', 'seven'],
  ['integer', 0, 0, '0'],
  ['integer', 12, 12, '***********', { hide_value: true }],
  ['float', '3,5', 3.5, '3,50'],
  ['float', '1.234,5 €', 1234.5, '1234,50'],
  ['float', 12345.678, 12345.678, '12.345,7', { decimals: '1.9' }],
  ['float', 0.123456, 0.123456, '0,123456', { decimals: -1 }],
  ['float', 1234, 1234, '1234,00'],
  ['float', -1234567.5, -1234567.5, '-1.234.567,50'],
  ['float', 12345, 12345, '12.345', { decimals: 0 }],
  ['float', '', null, '€', { prefix: '€' }],
  ['float', 1.5, 1.5, '***********', { hide_value: true }],
  ['boolean', true, true, 'true'],
  ['selection', options[0], 'a', 'First', { selection_options: options }],
  ['selection', options[2], '', 'None', { selection_options: options }],
  ['selection', 'x', 'x', '', { selection_options: options }],
  ['multi_selection', options.slice(0, 2), ['a', 'b'], 'First,Second', { selection_options: options }],
  ['multi_selection', '["b"]', '["b"]', 'Second', { selection_options: options }],
  ['multi_selection', [], '', '', { selection_options: options }],
  ['date', '2026-03-01', '2026-03-01', '01/03/2026'],
  ['time', '7:05', '7:05', '07:05'],
  ['dict', { x: 1, y: 2 }, { x: 1, y: 2 }, 'x:1;y:2;'],
])('%s: %j is stored as %j and shown as "%s"', (type, given, stored, text, more = {}) => {
  const { record, field } = sketch([{ name: 'it', type, ...more }]);
  field('it').set_value(given, record);
  expect(record.get_value('it')).toEqual(stored);
  expect(field('it').get_string_value(record)).toBe(text);
});

test.each<[type: string, value: Json, has: boolean]>([
  ['selection', 0, true],
  ['selection', false, false],
  ['selection', '', false],
  ['char', '', false],
  ['integer', 0, true],
  ['integer', null, false],
  ['float', Number.NaN, false],
  ['boolean', false, false],
  ['multi_selection', '["a"]', true],
  ['many2one', -1, false],
  // A record that was made offline.
  ['many2one', -5e15, true],
  ['multi_link', [], false],
  ['binary', 'report.pdf', true],
  ['binary', null, false],
  ['reference', 'sale,null', false],
  ['reference', 'sale,3', true],
])('a required %s holding %j counts as filled in: %s', (type, value, has) => {
  const { record, field } = sketch(
    [{ name: 'it', type, filename_field: 'nowhere', selection_options: [{ value: 0, label: 'None' }] }],
    { it: value },
  );
  expect(field('it').has_value(record)).toBe(has);
});

test('reads selection options from a list, JSON or lines of text', () => {
  expect(normalizeSelectionOptions(options)).toBe(options);
  expect(normalizeSelectionOptions('a:First\n\nb:Second:blue:more')).toEqual([
    { value: 'a', label: 'First' },
    { value: 'b', label: 'Second', color: 'blue' },
  ]);
  for (const none of ['5', ' ', null]) expect(normalizeSelectionOptions(none)).toEqual([]);
});

test.each([
  ['1.234.567,50', 1234567.5],
  ['1.234,', 1234],
  ['-1,234.5', -1234.5],
  ['1,234,567', 1234567],
  ['1 234,5', 1234.5],
  ['€ 1’234.50', 1234.5],
  ['−.5', -0.5],
  ['1e3', 1000],
  ['1.234', 1.234, 1234],
  ['1,000', 1, 1000],
  ['1 000', 1000],
  ['1.23,4', undefined],
  ['12 34', undefined],
  ['12a', undefined],
  ['-', undefined],
  ['0.500', 0.5],
  ['1e999', undefined],
])('reads the typed number "%s" as %s', (typed, fraction, whole = fraction) => {
  expect([read_number(typed, false), read_number(typed, true)]).toEqual([fraction, whole]);
});

test('keeps text that is no number, marks it as an error and does not save it', async () => {
  const { record, field, requests, snacks } = sketch(
    [{ name: 'price', type: 'float', description: 'Price' }],
    { price: 5 },
  );
  field('price').set_value('12a', record);
  expect([record.get_value('price'), record._errors]).toEqual([
    '12a',
    { price: "This number can't be read" },
  ]);
  expect(await record.save()).toBe(false);
  expect([requests, snacks]).toEqual([[], ["Price: This number can't be read"]]);
  field('price').set_value('12', record);
  expect([record.get_value('price'), record._errors, record.validate()]).toEqual([12, {}, true]);
});

test.each([
  ['5,4950', 5.495, '5,4950'],
  ['5.9', 5.9, '5,90'],
  ['1.234,5', 1234.5, '1234,50'],
  ['1,250,000', 1250000, '1250000,00'],
  ['0,125', 0.125, '0,125'],
  ['5.495', 'Write 5495 or 5,4950', '5.495'],
  ['1,250', 'Write 1250 or 1,25', '1,250'],
  ['-1,000', 'Write -1000 or -1', '-1,000'],
  ['$1,250', 'Write 1250 or 1,25', '$1,250'],
  ['1.250 €', 'Write 1250 or 1,25', '1.250 €'],
  ['1e999', "This number can't be read", '1e999'],
])('reads a price typed as "%s" as %s, whatever the former price was', (typed, read, shown) => {
  for (const former of [5.9, 5.123, null]) {
    const { record, field } = sketch([{ name: 'price', type: 'float', decimals: 2 }], { price: former });
    const price = field<FloatField>('price');
    price.set_value(typed, record);
    expect(record._errors.price ?? record.get_value('price')).toBe(read);
    expect([record.validate(), price.get_typed_value(record)]).toEqual([typeof read === 'number', shown]);
  }
  // The same text is a valid number if it comes from the server.
  const { record, field } = sketch([{ name: 'price', type: 'float' }], { price: '5.495' });
  expect([record.validate(), field<FloatField>('price').get_typed_value(record)]).toEqual([true, '5,4950']);
});

test.each([
  [undefined, 1.255, '1,2550', undefined],
  [0, 1255, '1255', 1250],
  [2, 1.255, '1,2550', undefined],
  [3, 1.25, '1,250', 1.25],
  [4, 1.25, '1,2500', 1.25],
])(
  'with %s decimals, the text of %s is %s in the input, and "1,250" is read as %s',
  (decimals, value, text, read) => {
    const { record, field } = sketch([{ name: 'it', type: 'float', decimals }], { it: value });
    const it = field<FloatField>('it');
    expect([it.get_typed_value(record), it.read_text(text, record)]).toEqual([text, value]);
    expect(it.read_text('1,250', record)).toBe(read);
  },
);

test('refuses a typed fraction where the field shows none, but keeps that of the server', () => {
  const { record, field } = sketch([{ name: 'it', type: 'float', decimals: 0 }], { it: 1.255 });
  const it = field<FloatField>('it');
  expect([record.validate(), it.get_typed_value(record)]).toEqual([true, '1,2550']);
  it.set_value('2,5', record);
  expect([record.validate(), record._errors]).toEqual([false, { it: 'Write a whole number' }]);
});

test('refuses an unknown field type and names it', () => {
  expect(() => createField({ id: 1, name: 'it', type: 'Char' })).toThrow('Unsupported Field Type: Char');
  expect(() => createField({ id: 1, name: 'it', type: 'constructor' })).toThrow('Unsupported Field Type');
});

test('a separate label shows the whole description, the field a shortened one', () => {
  const { screen, field, record } = sketch(
    [{ name: 'it', type: 'char', description: 'Customer', external_label: true, required_if: true }],
    { it: 'Ana' },
  );
  const [label] = field('it').get_complementary_fields()!;
  expect([field('it').description, label.description, label.name, label.type]).toEqual([
    'Customer...',
    'Customer',
    'it_label',
    'divider',
  ]);
  screen.fields = [label, field('it')];
  expect(find_link({ relate_field: field('it').id } as One2ManyField, screen)).toBe(field('it'));
  expect(record.validate()).toBe(true);
  field('it').set_description('Client');
  expect([label.description, field('it').description]).toEqual(['Client', 'Client...']);
});

test('a computed field is formatted as its underlying type, and masked if it is secret', () => {
  const definition = { type: 'formula', underlying_field_type: 'float', formula_dependencies: 'a; b,,c' };
  const { record, field } = sketch(
    [
      { name: 'open', ...definition, readonly: false },
      { name: 'secret', ...definition, hide_value: true },
    ],
    { open: 2.5, secret: 2.5 },
  );
  const open = field<any>('open');
  expect(open.formula_dependencies).toEqual(['a', 'b', 'c']);
  expect([open.readonly, open.filter_type, open.get_formatted_value(record)]).toEqual([
    true,
    'float',
    '2,50',
  ]);
  expect(open.get_string_value(record)).toBe('2,50');
  const secret = field<any>('secret');
  expect([secret.get_string_value(record), secret.get_formatted_value(record)]).toEqual(
    Array(2).fill('***********'),
  );
  expect((secret.field_widget as FloatField).type).toBe('float');
});

test.each([
  ['formula', 'float', 0, '0,00'],
  ['formula', 'boolean', false, ''],
  ['formula', 'integer', null, ''],
  ['formula', 'integer', '7.0000', '7'],
  ['function_classmethod', 'float', 12345.5, '12.345,50'],
  ['function_classmethod', 'date', '2026-03-01', '01/03/2026'],
])('a %s of type %s shows %j as "%s"', (type, underlying_field_type, value, text) => {
  const { record, field } = sketch([{ name: 'it', type, underlying_field_type }], { it: value });
  expect(field('it').get_string_value(record)).toBe(text);
});

test('of a typed line, only the blank behind it goes: codes can begin with blanks', () => {
  const { record, field } = sketch([
    { name: 'code', type: 'char' },
    { name: 'pin', type: 'char', hide_value: true },
  ]);
  expect(['  07 ', ' '].map(text => field('code').read_text(text, record))).toEqual(['  07', '']);
  expect(field('pin').read_text('1 ', record)).toBe('1 ');
});

test.each([
  ['float', 12.5, '12,50'],
  ['date', '2026-03-01', '01/03/2026'],
])('a formula of type %s with a prefix shows its whole value', (underlying_field_type, value, text) => {
  const definition = { name: 'it', type: 'formula', underlying_field_type, prefix: '~ ' };
  const { record, field } = sketch([definition], { it: value });
  expect(field('it').get_string_value(record)).toBe(text);
});

test('a look-up shows the value read with the linked record, or the one that the server sent', () => {
  const { record, field } = sketch(
    [
      { name: 'party', type: 'many2one', read_fields: 'city' },
      { name: 'city', type: 'lookup', lookup_expression: 'party.city' },
      { name: 'phone', type: 'lookup', lookup_expression: 'party.phone' },
      { name: 'since', type: 'lookup', lookup_expression: 'party.since', underlying_field_type: 'date' },
    ],
    { party: 1, 'party.': { id: 1, rec_name: 'Ana', city: 'Lima' }, phone: '123', since: '2026-03-01' },
  );
  expect(field('city').get_string_value(record)).toBe('Lima');
  expect(field('phone').get_string_value(record)).toBe('123');
  expect(field('since').get_string_value(record)).toBe('01/03/2026');
});
