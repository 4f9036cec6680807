import { expect, test, vi } from 'vitest';
import '../..';
import type { StoredRow } from '../../records/types';
import type { OfflineArgs } from '../../session/services';
import { phone, server, with_phone } from '../testing';

const patience = 60_000;
with_phone();

const board = 46;
const copy = async (id: number) => (await phone.store.copies([`task:${id}`]))[0];

test('a task that a colleague has deleted or finished is not in the list of open ones offline', async () => {
  const list = async () => {
    const args = { view_id: board, model: 'task', search: [['state', '=', 'open']] };
    const rows = (await phone.connection.dispatch('GET', '/data/get', args)) as StoredRow[];
    return rows.map(({ id }) => id);
  };
  const [deleted, finished, ...others] = await list();
  server.world.db.remove('task', deleted!);
  server.world.db.get('task', finished!)!.state = 'done';
  await list();
  await vi.waitFor(async () => {
    expect(await copy(deleted!)).toBeUndefined();
    expect(await copy(finished!)).toMatchObject({ state: 'done' });
  }, patience);
  phone.network(false);
  expect((await list()).sort()).toEqual(others.sort());
});

test('a record that only the device finds for a search is read again once', async () => {
  const { seen } = phone.store.pool.get('task');
  const refresh = vi.spyOn(phone.store.pool.get('task'), 'refresh').mockResolvedValue();
  const args = { view_id: board, model: 'task', search: [['id', '=', 1]] } as OfflineArgs;
  for (let reads = 0; reads < 2; reads++) await seen.read_missing(args, [], phone.store.pool.writes);
  expect(refresh.mock.calls).toEqual([[[1]]]);
  // A page of a list says nothing about the others.
  await seen.read_missing({ ...args, search: [], limit: 2 }, [{ id: 1 }, { id: 2 }], phone.store.pool.writes);
  expect(refresh).toHaveBeenCalledTimes(1);
});
