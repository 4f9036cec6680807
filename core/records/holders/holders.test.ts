/*
 * Checks the file values of a record and the rules that make its fields read-only, hidden or
 * required. The tests get their record, file holder and screen from `row`. Requests are gathered
 * in `asked` and messages in `snacks`, so a test can count them or answer a request itself.
 */
import { expect, test } from 'vitest';
import type { BinaryField } from '../../fields/binary';
import { plain_screen, settled } from '../testing';

type Json = any;

const fields = [
  { name: 'file', type: 'binary' },
  { name: 'price', type: 'float' },
  { name: 'name', type: 'char' },
];
const file = { name: 'a.txt', type: 'text/plain', data: { readed: true, data: 'aGk=' } };

/**
 * The file field must stay first in `fields`, because the holder is made for the first field of
 * the screen. `more` adds fields such as those with rules.
 */
function row(values: Json = {}, ...more: Json[]) {
  const setting = plain_screen({ fields: [...fields, ...more] });
  const record = setting.data.addRecord({ values: { id: 1, ...values } });
  const holder = record.set_binary_value(setting.screen.fields[0] as BinaryField);
  return { ...setting, record, holder };
}

test.each<[string, Json, Json]>([
  ['a stored file', 42, { id: 42, name: '1 Archivo Disponible' }],
  ['no file', null, { id: -1, name: '' }],
])('%s', (_case, stored, form) => {
  const { holder, record } = row({ file: stored });
  expect(holder.get_value()).toEqual({ data: null, type: '', data_changed: false, ...form });
  // A second call must give the same holder, since a new one would start without the chosen
  // content.
  expect(record.set_binary_value(holder.field)).toBe(holder);
  holder.clear_value();
  expect(JSON.parse(JSON.stringify(record._values)).file).toMatchObject({
    id: null,
    name: '',
    data_changed: true,
  });
});

test('a save waits for the file that is being read', async () => {
  const { record, holder, asked } = row();
  holder.set_value(file);
  record.set_changed(['file']);
  const save = record.save();
  // The save has started but waits for `reading`, so no request may exist yet.
  expect(asked).toHaveLength(0);
  await settled();
  expect(asked[0].args.values[1].file).toMatchObject({ name: 'a.txt', data: 'aGk=', data_changed: true });
  await asked[0].answer({});
  await save;
});

test('a chosen file that can not be read stops the save and tells the user', async () => {
  const { record, holder, asked, snacks } = row();
  // There is no content to read here, so `keep` ends in its `catch`.
  holder.set_value({ name: 'gone.txt' } as Json);
  expect(await record.save()).toBe(false);
  // The name is still empty because `keep` sets the members only after the read has succeeded.
  expect([asked.length, snacks.length, holder.name]).toEqual([0, 1, '']);
});

// In the fourth case, the `required` rule gives the field a dependency; without one, nothing would
// be evaluated and the empty `invisible` list would have no effect. That is also why 1 = 1 changes
// nothing in the last case.
test.each<[string, Json, Json, Json]>([
  ['a value above the limit', { readonly: [['{price}', '>', 100]] }, { price: 150 }, { readonly: true }],
  ['a number as text', { readonly: [['{price}', '>', 100]] }, { price: '150' }, { readonly: true }],
  ['an empty value, which counts as 0', { readonly: [['{price}', '>', 100]] }, {}, { readonly: false }],
  [
    'a rule without conditions, which always holds',
    { invisible: [], required: [['{name}', '=', 'x']] },
    {},
    { invisible: true },
  ],
  ['a rule without a field, which is ignored', { readonly: [[1, '=', 1]] }, {}, { readonly: false }],
])('rules for read-only, hidden and required fields: %s', (_case, states, values, expected) => {
  const { record } = row(values, { name: 'ruled', states: JSON.stringify(states) });
  expect(record.state_attrs.ruled.get_value().definition).toMatchObject(expected);
});

test('an empty object, list and map count as different values', () => {
  const { holder } = row();
  for (const value of [{}, [], new Map()]) {
    holder.set_available(value);
    expect(holder.available_value).toBe(value);
  }
});

test('a field becomes required when the values change, and unreadable rules keep its former state', async () => {
  const rules = JSON.stringify({ required: [['{name}', '=', 'x']] });
  // This parses as proper rules; it fails only when the operator `~` is evaluated.
  const broken = '{"required": [["{name}", "~", 1]]}';
  const { record, snacks } = row(
    {},
    { name: 'ruled', states: rules },
    { name: 'broken', states: broken, required: true },
  );
  const required = () => record.required_fields.map(({ name }) => name);
  expect(required()).toEqual(['broken']);
  record.set_value('name', 'x');
  expect(required()).toEqual(['ruled', 'broken']);
  // The message is queued as a microtask, so it is not there right after the call.
  await settled();
  expect(snacks[0]).toBe('Bad states on field: broken Please, review yout configuration');
});
