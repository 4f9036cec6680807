import { expect, test, vi } from 'vitest';
import '../..';
import type { StoredRow } from '../../records/types';
import { phone, with_phone } from '../testing';

with_phone();

/** The notes of the lines of the first sale, in the order in which its form lists them without a network. */
async function listed() {
  phone.network(false);
  const args = { view_id: 22, model: 'sale.line', search: [['sale', '=', 1]], order: [] };
  const lines = (await phone.connection.dispatch('GET', '/data/get', args)) as StoredRow[];
  return lines.map(({ note }) => note || '');
}

test.each([false, true])(
  'a new line stays at the end once the server has it (made online: %s)',
  async online => {
    const before = await listed();
    phone.network(online);
    const lines = [{ id: -1, product: 3, quantity: 2, price: 5, note: 'New' }];
    await phone.connection.dispatch('POST', '/data/save', { model: 'sale', values: { 1: { id: 1, lines } } });
    if (!online) expect(await listed()).toEqual([...before, 'New']);
    phone.network(true);
    await vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), 60_000);
    await vi.waitFor(async () => expect(await listed()).toEqual([...before, 'New']));
  },
);
