import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type DevServer, start_server } from '../../devserver/server';
import '..';
import type { Document } from './documents';
import { Phone } from './testing';

let server: DevServer;
let phone: Phone;
const eva = 5;
const patience = 60_000;

beforeEach(async () => {
  server = await start_server({ today: '2026-03-10' });
  const { db } = server.world;
  for (const { id } of db.all('movement')) if (id > 40) db.remove('movement', id);
  phone = new Phone(server.url);
  await phone.get_ready();
  phone.network(false);
});
afterEach(async () => {
  await phone.close_app();
  await server.close();
});

const movement = (id: number) => server.world.db.get('movement', id)!;
const named = (reference: string) =>
  server.world.db.all('movement').filter(row => row.reference === reference);
const read = (...search: unknown[]): Promise<any> =>
  phone.connection.dispatch('GET', '/data/get', { view_id: 50, model: 'movement', search, order: [] });
/** What the app still receives after it has ended doesn't count. */
const save = async (values: { id: number; [name: string]: unknown }): Promise<any> => {
  const args = { values: { [values.id]: values }, model: 'movement' };
  const answer = await phone.connection.dispatch('POST', '/data/save', args).catch(() => undefined);
  return phone.has_ended ? undefined : answer;
};
async function restart(connected: boolean) {
  await phone.close_app().catch(() => {});
  phone.connected = connected;
  await phone.open_app();
  await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0), patience);
}
/** Checks that the server and the phone hold the same, and that nothing waits. */
async function all_settled() {
  await vi.waitFor(async () => {
    const left = await server.sync.documents(eva, 'pending_transactions:');
    const { pending, pending_transaction_qty } = phone.store;
    expect([pending_transaction_qty, pending.waiting.size, left.length]).toEqual([0, 0, 0]);
  }, patience);
  await phone.store.populateModels();
  phone.network(false);
  const values = ({ id, remark, quantity }: any) => [id, remark ?? '', quantity];
  const by_id = (one: any, other: any) => one.id - other.id;
  const held = server.world.db.all('movement').map(values).sort(by_id);
  expect((await read()).sort(by_id).map(values)).toEqual(held);
}

test.each([0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10])(
  'keeps what it reported as saved when the app ends at write %i',
  async at => {
    phone.end_after(at);
    const edited = await save({ id: 1, remark: 'typed' });
    const made = (await save({ id: -1, reference: 'NEW', quantity: 3 }))?.['-1'];
    const args = { ids: [made?.id], view: 50 };
    if (made) await phone.connection.dispatch('POST', '/data/delete', args).catch(() => {});
    const has_deleted = !phone.has_ended;
    await restart(true);
    await all_settled();
    if (edited) expect(movement(1).remark).toBe('typed');
    expect(named('NEW').length).toBeLessThanOrEqual(has_deleted ? 0 : 1);
  },
);

test.each([4, 5, 6, 7, 8, 9, 10, 11])(
  'loses and doubles nothing when the app ends at write %i of a synchronisation',
  async at => {
    await save({ id: 1, remark: 'typed' });
    const made = (await save({ id: -1, reference: 'NEW', quantity: 3 }))['-1'];
    await save({ id: made.id, quantity: 4 });
    phone.end_after(at);
    phone.network(true);
    await vi.waitFor(() => expect(phone.has_ended || !phone.store.pending.waiting.size).toBe(true), patience);
    await restart(true);
    await all_settled();
    expect([movement(1).remark, named('NEW')]).toMatchObject(['typed', [{ quantity: 4 }]]);
  },
);

test.each([4, 5, 6, 7, 8])(
  'leaves no waiting work when the app ends at write %i of deleting a new record',
  async at => {
    const { id } = (await save({ id: -1, reference: 'NEW', quantity: 3 }))['-1'];
    server.world.faults.add({ path: '/data/get', drop: true });
    phone.network(true);
    await vi.waitFor(() => expect(named('NEW')).toHaveLength(1), patience);
    await vi.waitFor(async () => {
      const left = await server.sync.documents(eva, 'pending_transactions:');
      expect(left).toMatchObject([{ status: 'done' }]);
    }, patience);
    await phone.store.getDoneTransactions().catch(() => {});
    phone.network(false);
    server.world.faults.clear();
    phone.end_after(at);
    await save({ id, quantity: 4 });
    await phone.connection.dispatch('POST', '/data/delete', { ids: [id], view: 50 }).catch(() => {});
    const has_deleted = !phone.has_ended;
    await restart(true);
    await all_settled();
    expect(named('NEW').length).toBeLessThanOrEqual(has_deleted ? 0 : 1);
  },
);

test('keeps waiting work of a version that stored the copies of all companies together', async () => {
  await save({ id: 1, remark: 'typed' });
  const made = (await save({ id: -1, reference: 'NEW', quantity: 3 }))['-1'];
  const { store } = phone;
  const name = `${store.local_db_name}-records`;
  const { rows } = await store.records.allDocs({ include_docs: true, startkey: '', endkey: '\ufff0' });
  const documents = rows.flatMap(({ doc }) => doc ?? []).map(({ _rev, ...document }) => document as Document);
  const first = await store.getDocument('first_company');
  if (first._id) await store.structure.bulkDocs([{ ...(first as Document), _deleted: true }]);
  await (store.records as unknown as { destroy(): Promise<void> }).destroy();
  await phone.close_app();
  const former = new phone.Database(name);
  await former.bulkDocs(documents);
  await former.close();

  await restart(false);
  expect(await read(['id', 'in', [1, made.id]])).toMatchObject([{ reference: 'NEW' }, { remark: 'typed' }]);
  expect(await phone.store.waiting_records()).toMatchObject([{ elsewhere: false }, { elsewhere: false }]);
  await restart(true);
  await all_settled();
  expect([movement(1).remark, named('NEW').length]).toEqual(['typed', 1]);
});
