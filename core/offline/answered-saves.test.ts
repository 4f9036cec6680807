import { expect, test, vi } from 'vitest';
import '..';
import type { StoredRow } from '../records/types';
import type { Document } from './documents';
import { phone, with_phone } from './testing';

with_phone();

const ids = Array.from({ length: 100 }, (_, index) => index + 1);
const save_all = () =>
  Promise.all(
    ids.map(id => {
      const values = { [id]: { id, quantity: 7 } };
      return phone.connection.dispatch('POST', '/data/save', { view_id: 51, model: 'movement', values });
    }),
  );
/** The records whose copies lack the saved value. */
async function outdated() {
  phone.network(false);
  const args = { view_id: 50, model: 'movement', search: [['id', 'in', ids]], order: [] };
  const rows = (await phone.connection.dispatch('GET', '/data/get', args)) as StoredRow[];
  expect(rows).toHaveLength(ids.length);
  return rows.filter(({ quantity }) => quantity !== 7).map(({ id }) => id);
}

test('stores the answers to many saves together, so that the next save and sign-in need not wait long', async () => {
  // The device is still busy when all answers are there.
  let go_on = () => {};
  const busy = phone.store.exclusively(() => new Promise<void>(resolve => (go_on = resolve)));
  await save_all();
  phone.end_after(20);
  go_on();
  await busy;
  expect(await outdated()).toEqual([]);
});

test('stores the other answers if the device can not store one of them', async () => {
  const { records } = phone.store;
  const write = records.bulkDocs.bind(records);
  records.bulkDocs = (documents: readonly Document[], ...more) =>
    documents.some(({ _id }) => _id === 'movement:5')
      ? Promise.reject(new Error('This is no valid document'))
      : write(documents, ...more);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await save_all();
  expect(await outdated()).toEqual([5]);
});
