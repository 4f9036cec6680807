import { afterEach, expect, test, vi } from 'vitest';
import '../..';
import { change_delays, quiet } from '../../testing';
import { phone, server, with_phone } from '../testing';

const patience = 60_000;
with_phone();

afterEach(async () => {
  vi.restoreAllMocks();
});

const task = (id: number) => server.world.db.get('task', id)!;
const copy = async (id: number) => (await phone.store.copies([`task:${id}`]))[0];
const come_back = () => phone.store.renewal.renew();

test.each([
  ['the user comes back to the app', come_back],
  [
    'the network returns',
    async () => {
      phone.network(false);
      phone.network(true);
    },
  ],
])('a new record is there offline after %s, without loading all others', async (_case, back) => {
  const { id: _, ...values } = task(1);
  const made = server.world.db.insert('task', { ...values, title: 'Planned by the office' });
  const { requests } = server.world;
  requests.splice(0);
  await back();
  await vi.waitFor(async () => expect(await copy(made.id)).toMatchObject({ title: made.title }), patience);
  expect(requests.filter(({ query }) => new URLSearchParams(query).get('search') === '[]')).toEqual([]);
});

test('a network that was there for a moment lets no later save leave', async () => {
  phone.network(false);
  const { exclusively } = phone.store;
  const waits: (() => void)[] = [];
  // The device is busy while the network returns, and still busy when the network goes.
  vi.spyOn(phone.store, 'exclusively').mockImplementation(async work => {
    await new Promise<void>(resolve => waits.push(resolve));
    return exclusively.call(phone.store, work) as never;
  });
  phone.network(true);
  await vi.waitFor(() => expect(waits).toHaveLength(2), patience);
  phone.network(false);
  vi.restoreAllMocks();
  const values = { 1: { id: 1, title: 'Typed without a network' } };
  await phone.connection.dispatch('POST', '/data/save', { model: 'task', values });
  for (const go_on of waits) go_on();
  await quiet(server);
  expect(task(1).title).not.toBe('Typed without a network');
});

test.each([
  ['eleven minutes later', 11],
  ['after the clock was set back', -60],
])('copies are renewed when the user comes back %s, although the app has slept', async (_case, minutes) => {
  task(1).due = '2026-04-01';
  await come_back();
  expect(await copy(1)).not.toMatchObject({ due: '2026-04-01' });
  const now = Date.now.bind(Date);
  vi.spyOn(Date, 'now').mockImplementation(() => now() + minutes * 60_000);
  await come_back();
  expect(await copy(1)).toMatchObject({ due: '2026-04-01' });
});

test('a list that can not be read is read again without all others', async () => {
  change_delays(delay => (delay > 500 && delay <= 12_000 ? delay / 20 : delay));
  // The first load may still be noting its end.
  await phone.store.populateModels();
  const products = phone.store.pool.get('product');
  vi.spyOn(products, 'bulk_write').mockRejectedValue(new Error('No access'));
  products.loaded_at = Number.NEGATIVE_INFINITY;
  await expect(phone.store.load_records()).rejects.toThrow('No access');
  await Promise.allSettled(Object.values(phone.store.pool.models).map(model => model.loadRecords()));
  const { requests } = server.world;
  const loads = () =>
    requests
      .map(({ query }) => new URLSearchParams(query))
      .flatMap(query => (query.get('search') === '[]' ? query.get('model') : []));
  requests.splice(0);
  await vi.waitFor(() => expect(loads()).not.toEqual([]), patience);
  await quiet(server);
  expect(new Set(loads())).toEqual(new Set(['product']));
});
