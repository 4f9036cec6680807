/*
 * Checks when a list reads the definition of its form ahead of time and when it leaves that out.
 * The tests open a list against the test server, call `read_form_ahead`, and then look at the
 * requests noted there, the messages shown or the definitions still pending. Held answers fix the
 * order of events, so that an opening or a logout falls in the middle of a read.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { snack_texts } from '../session/testing';
import { read_form_ahead } from './screen/form-ahead';
import type { Screen } from './screen/screen';
import { connection, open_view, server, with_server } from './testing';

with_server();
afterEach(() => vi.restoreAllMocks());

const [sales, sale, products] = [20, 21, 12];
const path = '/view/definition';
/**
 * The closing `&` keeps 21 from also matching 210, so another parameter must follow the id.
 */
const asked = () =>
  server.world.requests.filter(each => each.path === path && each.query.includes(`view_id=${sale}&`)).length;

test('a list reads the description of its form once, and the first row opens with it', async () => {
  const list = await open_view(connection, sales);
  const reading = server.world.faults.hold(path);
  read_form_ahead(list);
  await reading.ready;
  const opening = connection.ensureRouteDefinition(sale);
  reading.release();
  expect(await opening).toMatchObject({ id: sale });
  connection.forgetDefinitions();
  read_form_ahead(list);
  // One more round trip gives an unwanted second read time to reach the server before the count.
  await connection.dispatch('GET', '/notifications');
  expect(asked()).toBe(1);
});

test('only a user who waits for the form reads why the server refuses it', async () => {
  const list = await open_view(connection, sales);
  server.world.faults.add({ path, error: 'Not for you' });
  read_form_ahead(list);
  // Nobody awaits the early read, so its end shows only in the emptied map.
  await vi.waitFor(() => expect(connection._definition_promises.size).toBe(0));
  expect([asked(), snack_texts(connection)]).toEqual([1, []]);

  read_form_ahead(await open_view(connection, sales, [], {}, new ScreenGroup(connection)));
  expect(await connection.ensureRouteDefinition(sale)).toBe(false);
  expect(snack_texts(connection)).toEqual(['Not for you']);
});

test('a form that is refused after the end of the session is not asked for again', async () => {
  const list = await open_view(connection, sales);
  const reading = server.world.faults.hold({ path, error: 'Not for you' });
  read_form_ahead(list);
  await reading.ready;
  const opening = connection.ensureRouteDefinition(sale);
  connection.logout();
  reading.release();
  expect(await opening).toBe(false);
  expect([asked(), snack_texts(connection)]).toEqual([1, []]);
});

test.each<[string, (list: Screen) => unknown]>([
  ['without network', () => connection.setOfflineMode(true)],
  [
    'inside another view',
    async list => {
      list.parent = await open_view(connection, products, [], {}, new ScreenGroup(connection));
    },
  ],
  ['that the user has left', () => open_view(connection, products)],
  [
    'whose rows took more than a second',
    async list => {
      const reading = server.world.faults.hold('/data/get');
      const search = list.data.loadData(false, false);
      await reading.ready;
      const now = performance.now();
      // The clock jumps 1500 ms while the rows are held, so loading seems slow without a real
      // wait. `afterEach` restores it.
      vi.spyOn(performance, 'now').mockReturnValue(now + 1500);
      reading.release();
      await search;
    },
  ],
])('a list %s does not read its form', async (_which, change) => {
  const list = await open_view(connection, sales);
  await change(list);
  read_form_ahead(list);
  // Checked without waiting, so this relies on a read being entered in the map during the call.
  expect(connection._definition_promises.size).toBe(0);
});
