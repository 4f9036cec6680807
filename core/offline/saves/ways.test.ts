import { expect, test } from 'vitest';
import type { StoredRow } from '../../records/types';
import type { Database } from '../database';
import type { SentPart } from './lines';
import { places_in } from './values';
import { by_transaction } from './ways';

const [trip, stop, line] = [-8e15, -7e15, -6e15];

/** A device on which one save waits. It creates a trip, perhaps with a stop. */
function device_with(created: StoredRow): Database {
  const made = places_in(created).map(([{ id }]) => id);
  const save = { _id: 'creation', created_at: '', args: { model: 'trip', values: { [trip]: created } } };
  const line_of = (id: number) => [`stops:${id}`, { names: ['note'], links: [], list: 'stops' }];
  const lines = Object.fromEntries([stop, 7].map(line_of));
  return {
    outbox: { all: async () => [save], state_of: () => 'held' },
    pending: {
      has: () => true,
      note_of: () => ({ lines }),
      origin_of: (id: number) => (made.includes(id) ? 'creation' : undefined),
    },
    refusals: { words_about: () => undefined, is_kept: () => false },
    get_record_id: (model: string, id: number) => `${model}:${id}`,
    pool: { models: {} },
    fields_handler: { getFieldByName: async () => ({ type: 'char' }) },
  } as unknown as Database;
}

test.each([
  ['what is ticked in it travels in its trip, because it waits for the trip', { done: true }, trip],
  ['a text travels by itself', { note: 'Typed' }, 7],
])('a stop is changed in its own form while its trip waits: %s', async (_case, values, record) => {
  const device = device_with({ id: trip, stops: [{ id: 7, note: 'Wrong' }] });
  const sent = { id: 7, ...values };
  const entries = await by_transaction(device, [{ model: 'stops', place: { id: 7 }, values: sent, sent }]);
  expect(entries.map(({ parts: [part] }) => part!.place.owner?.id ?? part!.place.id)).toEqual([record]);
});

test.each<[string, StoredRow, StoredRow]>([
  [
    'a stop that is added to a new trip takes its lines along',
    { id: trip, note: 'Made' },
    { id: trip, stops: [{ id: stop, note: 'Added', lines: [{ id: line, note: 'Below' }] }] },
  ],
  [
    'a line that is added to the stop of a new trip travels in that trip',
    { id: trip, stops: [{ id: stop, note: 'Made' }] },
    { id: trip, stops: [{ id: stop, note: 'Changed', lines: [{ id: line, note: 'Below' }] }] },
  ],
])('%s', async (_case, created, changed) => {
  const parts = places_in(changed).map(([place, values]): SentPart => {
    const sent = { ...values, id: place.id };
    return { model: place.list ?? 'trip', place, values: sent, sent };
  });
  const entries = await by_transaction(device_with(created), parts);
  expect(entries.map(each => each.parts.map(({ sent }) => sent.note))).toEqual([
    [expect.any(String), 'Below'],
  ]);
});
