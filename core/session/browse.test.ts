/*
 * Checks stepping through the records of a list with a navigation session, against a development
 * server. A session first captures the list and is then told the current record; only after that
 * do next and prev have a place to start from. The rows on the server change between steps, or the
 * list itself does, and neither may cost the user a record or the page.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Row } from '../../devserver/db/model';
import { type DevServer, start_server } from '../../devserver/server';
import type { Screen } from '../screens/screen/screen';
import { open_view, settled } from '../screens/testing';
import type { SearchState } from '../screens/types';
import { signed_in } from './testing';

let server: DevServer;
beforeAll(async () => {
  server = await start_server({ port: 0 });
});
afterAll(() => server.close());

const ids = (screen: Screen) => screen.data.records.map(record => record.id);

// In the second case the user stands on the last of four loaded records when the three before it
// leave the list. The fifth sale then moves from offset 4 to offset 1, so reading on from offset 4
// would skip three sales.
test.each([
  ['the user finishes each one', 0, (sales: Row[], at: number) => sales.slice(at, at + 1)],
  ['colleagues finish others', 3, (sales: Row[], at: number) => (at === 3 ? sales.slice(0, 3) : [])],
  ['all get a later place', 0, () => []],
])('"Next" shows each record of a list once, though %s', async (_case, first, finished) => {
  server.world.reset();
  const connection = await signed_in(server.url);
  const search: SearchState = { current_search: [['state', '=', 'draft']], order: [['number', 'ASC']] };
  const list = await open_view(connection, 20, search);
  await list.data.setLimit(4);
  // Taken before anything changes. The stored order has to match the ascending number that the
  // list sorts by.
  const sales = server.world.db
    .all('sale')
    .filter(({ company, state }) => company === 1 && state === 'draft');
  const session = connection.ensureNavigationSession((list.view_group_info as any).id);
  session.capture(list);
  session.locate(ids(list)[first]!);
  const wanted = sales.slice(first).map(({ id }) => id);
  const seen = [ids(list)[first]];
  for (let at = first; session.has_next(); at++) {
    for (const sale of finished(sales, at)) sale.state = 'done';
    if (_case.startsWith('all')) sales[at]!.number = `Z${at}`;
    const next = await session.next();
    // A step may come back without an id, which must not count as a record.
    if (next) seen.push(next);
  }
  expect(seen).toEqual(wanted);
  // The way back leads over the same records, also over those that have left the list.
  const back = [];
  while (session.has_prev()) back.unshift(await session.prev());
  // The last sale is missing because the way back starts on it.
  expect(back).toEqual(sales.slice(0, -1).map(({ id }) => id));
});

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
  // This is the fifth of five records on page 2, so the next one has to come from page 3.
  session.locate(page[4]!);
  const next = await session.next();
  expect(page).not.toContain(next);

  // Meanwhile the list showed something else.
  await screen.data.setLimit(20);
  // Must come before the search, whose result is then replaced by the captured page, with its
  // limit of 5 instead of 20.
  session.arm_restore(screen.id);
  await screen.do_search({ current_search: [] });
  await settled(screen);
  expect([ids(screen), screen.data.current_page, screen.data.limit]).toEqual([page, 2, 5]);
  expect(screen.active_record && screen.active_record.id).toBe(page[4]);

  screen.data.setCurrentPage(3);
  await screen.data.loadData(undefined, false);
  expect(ids(screen)[0]).toBe(next);
});
