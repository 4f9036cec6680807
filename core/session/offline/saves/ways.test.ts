import { expect, test } from 'vitest';
import type { StoredRow } from '../../../records/types';
import type { Database } from '../database';
import type { SentPart } from './lines';
import { places_in } from './values';
import { by_transaction } from './ways';

const [trip, stop, line] = [-8e15, -7e15, -6e15];

/** A device on which one save waits. It creates a trip, perhaps with a stop. */
function device_with(created: StoredRow): Database {
  const made = places_in(created).map(([{ id }]) => id);
  const save = { _id: 'creation', created_at: '', args: { model: 'trip', values: { [trip]: created } } };
  const lines = { [`stops:${stop}`]: { names: ['note'], links: [], list: 'stops' } };
  return {
    outbox: { all: async () => [save], state_of: () => 'held' },
    pending: {
      has: () => true,
      note_of: () => ({ lines }),
      origin_of: (id: number) => (made.includes(id) ? 'creation' : undefined),
    },
    refusals: { words_about: () => undefined },
    get_record_id: (model: string, id: number) => `${model}:${id}`,
  } as unknown as Database;
}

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
