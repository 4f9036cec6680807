import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type DevServer, start_server } from '../../devserver/server';
import '..';
import type { StoredRow } from '../records/types';
import { quiet } from '../testing';
import { Phone, with_short_pauses } from './testing';

let server: DevServer;
let phone: Phone;
const patience = 60_000;
with_short_pauses();

beforeEach(async () => {
  server = await start_server({ today: '2026-03-10' });
  const { db } = server.world;
  for (const { id } of db.all('movement')) if (id > 10) db.remove('movement', id);
  phone = new Phone(server.url);
  await phone.get_ready();
});
/** Ends the work that keeps a device busy. */
const releases: (() => void)[] = [];

afterEach(async () => {
  for (const release of releases.splice(0)) release();
  await phone.close_app();
  await server.close();
});

const movement = (id: number) => server.world.db.get('movement', id)!;
const made = () => server.world.db.all('movement').find(({ reference }) => reference === 'NEW');
const read = () =>
  phone.connection.dispatch('GET', '/data/get', { view_id: 50, model: 'movement', order: [], search: [] });
const save = async (values: StoredRow) => {
  const args = { values: { [values.id]: values }, model: 'movement' };
  const answer = await phone.connection.dispatch('POST', '/data/save', args);
  return Object.values(answer as { [id: string]: StoredRow })[0]!;
};
const remove = (id: number) => phone.connection.dispatch('POST', '/data/delete', { ids: [id], view: 50 });
async function all_sent() {
  await vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), patience);
  await phone.store.getDoneTransactions();
}

/** What the device shows offline must be what the server has. */
async function expect_same() {
  phone.network(false);
  const shown = (rows: unknown) =>
    (rows as StoredRow[]).map(({ id, remark }) => `${id} ${remark || ''}`).sort();
  expect(shown(await read())).toEqual(shown(server.world.db.all('movement')));
}

test.each<[string, (id: number) => Promise<unknown>]>([
  [
    'that was made offline is deleted offline',
    async id => {
      phone.network(false);
      expect(await remove(id)).toEqual({ result: null });
      phone.network(true);
      await vi.waitFor(() => expect(made()).toBe(undefined), patience);
    },
  ],
  [
    'is changed offline and another one created',
    async () => {
      phone.network(false);
      await save({ id: 1, remark: 'typed' });
      await save({ id: -1, reference: 'OTHER', quantity: 3 });
      phone.network(true);
      await all_sent();
    },
  ],
])('an older load does not bring the former state back when a record %s meanwhile', async (_case, work) => {
  const model = phone.store.pool.get('movement');
  phone.network(false);
  const { id } = await save({ id: -1, reference: 'NEW', quantity: 3 });
  // The record reaches the server, but the device doesn't learn its id there yet.
  const fetch = vi.spyOn(model, 'fetch').mockRejectedValue(new Error('Not now'));
  phone.network(true);
  await vi.waitFor(() => expect(made()).toBeTruthy(), patience);
  const held = server.world.faults.hold('/data/get');
  const load = model.loadRecords();
  await held.ready;
  fetch.mockRestore();
  await work(id);
  held.release();
  await load;
  await all_sent();
  await expect_same();
});

test('a new record that is deleted while the device learns its id stays deleted', async () => {
  phone.network(false);
  await save({ id: -1, reference: 'NEW', quantity: 3 });
  const model = phone.store.pool.get('movement');
  const fetch = model.fetch.bind(model);
  vi.spyOn(model, 'fetch').mockImplementationOnce(async ids => {
    const rows = await fetch(ids);
    await remove(made()!.id);
    return rows;
  });
  phone.network(true);
  await all_sent();
  await expect_same();
});

test('a deleted record leaves the device although earlier offline work can not be finished', async () => {
  vi.spyOn(phone.store, 'getDoneTransactions').mockRejectedValue(new Error('No access'));
  await remove(1);
  await expect_same();
});

test('records can be saved offline after the user has started a synchronisation during a load', async () => {
  movement(1).quantity = 99;
  const held = server.world.faults.hold({ path: '/data/get', times: 3 });
  const load = phone.store.populateModels();
  await held.ready;
  const synchronised = phone.store.initialize_pool();
  phone.network(false);
  await read();
  held.release();
  await Promise.all([load, synchronised]);
  expect(await save({ id: 1, remark: 'typed' })).toMatchObject({ quantity: 99, remark: 'typed' });
});

test('a record that is read right after its save stays as it was read', async () => {
  // What the start still has to do would wait for the device below, and the save for that.
  await quiet(server);
  let go_on = () => {};
  const busy = phone.store.exclusively(() => new Promise<void>(resolve => (go_on = resolve)));
  releases.push(() => go_on());
  await save({ id: 1, remark: 'typed' });
  movement(1).remark = 'done by a step';
  await read();
  go_on();
  await busy;
  await expect_same();
});

test('a record is shown as it was saved last, also while the device stores what was read before', async () => {
  /** Keeps the device busy until the returned function is called. */
  const be_busy = () => {
    let go_on = () => {};
    const until = new Promise<void>(resolve => (go_on = resolve));
    releases.push(go_on);
    const began = new Promise<void>(resolve => {
      void phone.store.exclusively(() => {
        resolve();
        return until;
      });
    });
    return { began, go_on };
  };
  await quiet(server);
  movement(1).quantity = 77;
  const [before_read, after_read] = [be_busy(), await read().then(be_busy)];
  await save({ id: 1, remark: 'typed' });
  const answer = server.world.faults.hold('/data/get');
  const shown = read() as Promise<StoredRow[]>;
  await answer.ready;
  before_read.go_on();
  await after_read.began;
  answer.release();
  const row = (await shown).find(({ id }) => id === 1);
  after_read.go_on();
  expect(row).toMatchObject({ remark: 'typed' });
});
