import { expect, test, vi } from 'vitest';
import '../..';
import { open_view, until } from '../../screens/testing';
import { ScreenGroup } from '../../session/open-screens/screen-group';
import { phone, server, with_phone } from '../testing';

with_phone();

const task = (id: number) => server.world.db.get('task', id)!;
const copy = async (id: number) => (await phone.store.copies([`task:${id}`]))[0];

test('a task in sight that the office has moved has its new time offline after a moment with a network', async () => {
  const group = new ScreenGroup(phone.connection);
  phone.connection.main_screen_group = group;
  const tasks = phone.connection.offline_routes.find(
    ({ model, type }) => model === 'task' && type !== 'form',
  )!;
  const list = await open_view(phone.connection, tasks.id, {}, {}, group);
  await until(() => list.loaded_records.length, 'the tasks');
  const { id } = list.loaded_records[0]!;
  phone.network(false);
  task(id).due = '2026-04-01';
  phone.network(true);
  await vi.waitFor(async () => expect(await copy(id)).toMatchObject({ due: '2026-04-01' }), 60_000);
});
