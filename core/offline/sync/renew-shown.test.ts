import { expect, test, vi } from 'vitest';
import '../..';
import { open_view, until } from '../../screens/testing';
import { ScreenGroup } from '../../session/open-screens/screen-group';
import { quiet } from '../../testing';
import { phone, server, with_phone } from '../testing';

with_phone();

const task = (id: number) => server.world.db.get('task', id)!;
const copy = async (id: number) => (await phone.store.copies([`task:${id}`]))[0];

async function open_tasks() {
  const group = new ScreenGroup(phone.connection);
  phone.connection.main_screen_group = group;
  const tasks = phone.connection.offline_routes.find(
    ({ model, type }) => model === 'task' && type !== 'form',
  )!;
  const list = await open_view(phone.connection, tasks.id, {}, {}, group);
  await until(() => list.loaded_records.length, 'the tasks');
  return list.loaded_records[0]!.id;
}

test('a task in sight that the office has moved has its new time offline after a moment with a network', async () => {
  const id = await open_tasks();
  phone.network(false);
  task(id).due = '2026-04-01';
  phone.network(true);
  await vi.waitFor(async () => expect(await copy(id)).toMatchObject({ due: '2026-04-01' }), 60_000);
});

test('a late answer without a network does not lead to one read after the other', async () => {
  await open_tasks();
  phone.network(false);
  const refresh = vi.spyOn(phone.store.pool.get('task'), 'refresh');
  phone.connection.setOfflineMode(false);
  await until(() => phone.connection.offline_mode, 'the device to notice that it has no network');
  await quiet(server);
  expect(refresh).not.toHaveBeenCalled();
});
