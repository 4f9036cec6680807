import { afterAll, beforeAll, expect, test } from 'vitest';
import { type DevServer, start_server } from '../../devserver/server';
import type { Screen } from '../screens/screen/screen';
import { open_view, settled } from '../screens/testing';
import { signed_in } from './testing';

let server: DevServer;
beforeAll(async () => {
  server = await start_server({ port: 0 });
});
afterAll(() => server.close());

const ids = (screen: Screen) => screen.data.records.map(record => record.id);

test('a list returns to its page and record after a form has stepped past that page', async () => {
  const connection = await signed_in(server.url);
  const { id } = connection.routes.find(route => route.type === 'list' && route.name === 'Parties')!;
  const screen = await open_view(connection, id);
  await screen.data.setLimit(5);
  screen.data.setCurrentPage(2);
  await screen.data.loadData(undefined, false);
  const page = ids(screen);
  screen.set_active_record(screen.data.records[4]!);

  const session = connection.ensureNavigationSession((screen.view_group_info as any).id);
  session.capture(screen);
  session.locate(page[4]!);
  const next = await session.next();
  expect(page).not.toContain(next);

  // Meanwhile the list showed something else.
  await screen.data.setLimit(20);
  session.arm_restore(screen.id);
  await screen.do_search({ current_search: [] });
  await settled(screen);
  expect([ids(screen), screen.data.current_page, screen.data.limit]).toEqual([page, 2, 5]);
  expect(screen.active_record && screen.active_record.id).toBe(page[4]);

  screen.data.setCurrentPage(3);
  await screen.data.loadData(undefined, false);
  expect(ids(screen)[0]).toBe(next);
});
