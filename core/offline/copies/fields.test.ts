import { expect, test } from 'vitest';
import { FieldsHandler } from './fields';

type Json = any;

const form = (id: number) => ({ id, model: 'load', type: 'form' });
const offline_routes = [
  { id: 1, model: 'load', type: 'list' },
  form(2),
  form(3),
  { ...form(4), model: 'log' },
];
const fields = [
  [1, 'note'],
  [2, 'note'],
  [3, 'note'],
  [3, 'logs'],
  [4, 'note'],
  [4, 'logs'],
];
const rows: Json = {
  'fields/field_by_name': fields.map(key => ({ id: `fields:${key}`, key })),
  'actions/by_view': [1, 2, 3, 4].map(key => ({ id: `actions:${key}0`, key })),
};
const handler = new FieldsHandler(
  { views: { query: async (name: string) => rows[name] } } as Json,
  { offline_routes } as Json,
);

test.each([
  ['the form in which it was saved', 30, { note: 'Wet' }, 3],
  ['the form that has its lines, although another save was joined to it', 20, { note: 'Wet', logs: [] }, 3],
  ['the first form if it was saved in a list', 10, { note: 'Wet' }, 2],
])('a save opens in %s', async (_case, action_id, values, id) => {
  const args = { model: 'load', action_id, values: { 7: { id: 7, ...values } } };
  expect(await handler.form_of_save(args)).toMatchObject({ id });
});
