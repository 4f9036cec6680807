import { expect, test } from 'vitest';
import type { RecordValues } from '../../../records/types';
import type { Database } from '../../database';
import { Closing } from './closing';

const done = { __class__: 'Equal', s1: { __class__: 'Eval', v: 'state', d: '' }, s2: 'done' };
const unpaid = { __class__: 'Not', v: { __class__: 'Bool', v: { __class__: 'Eval', v: 'paid', d: false } } };
const open = { state: 'planned', kind: 'wound' };
const closed = { ...open, state: 'done', signed: true, record_status: '{"_readonly": true}' };

/** A phone with these visits, whose form is read-only under a condition. Only the server writes the fields in `read_only`. */
function phone_with(
  visits: readonly RecordValues[],
  view_states?: string,
  read_only: readonly string[] = [],
) {
  const fields = [
    { name: 'state', type: 'selection' },
    { name: 'kind', type: 'selection' },
    { name: 'signed', type: 'boolean' },
  ];
  const copies = visits.map((visit, id) => ({ _id: `visit:${id}`, id, ...visit }));
  const model = { name: 'visit', master_view: 1, loaded_at: 1, copies: async () => copies };
  return {
    pool: { models: { visit: model } },
    pending: { waiting: new Set() },
    fields_handler: {
      fields_of: async () => fields,
      is_read_only: async (name: string) => read_only.includes(name),
    },
    connection: { offline_routes: [{ id: 2, model: 'visit', type: 'form', __manifest: true }] },
    answers: { get: async () => ({ view_states }) },
  } as unknown as Database;
}

test.each([
  ['the server calls a visit closed', phone_with([open, closed]), [true, false, true]],
  [
    'its form says so, though no visit is closed',
    phone_with([open], JSON.stringify(done)),
    [true, false, false],
  ],
  [
    'its form locks a state that the server sets after a tick',
    phone_with([open, { ...closed, record_status: null }], JSON.stringify(done), ['state']),
    [true, false, true],
  ],
  [
    'its form is also read-only without another value, which open visits have',
    phone_with([{ ...open, paid: true }], JSON.stringify({ __class__: 'Or', s: [done, unpaid] })),
    [true, false, false],
  ],
  ['nothing tells', phone_with([open]), [undefined, undefined, undefined]],
  [
    'its form has a condition that nobody can read',
    phone_with([open], '{'),
    [undefined, undefined, undefined],
  ],
])('a phone knows what closes a visit if %s', async (_case, store, expected) => {
  const closing = new Closing(store);
  await closing.look_at(['visit']);
  const values = { state: 'done', kind: 'wound', signed: true };
  expect(Object.entries(values).map(([name, value]) => closing.closes('visit', name, value))).toEqual(
    expected,
  );
});
