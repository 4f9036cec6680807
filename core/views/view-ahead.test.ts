/*
 * Checks that what is requested while a view's definition still loads is used by the screen that
 * opens next, and is requested again if the company, a user setting or the session has changed in
 * between. `open` plays the menu: it reads ahead, waits for the definition, lets a change happen
 * and adds the screen inside `use`. The tests then look at the screen and count the requests that
 * the test server has recorded.
 */
import { expect, test } from 'vitest';
import type { Record } from '../records/record/record';
import { connection, server, until, with_server } from '../screens/testing';
import type { SearchState, ViewId } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { snack_texts } from '../session/testing';
import { read_view_ahead } from './view-ahead';

with_server();

/** Opens a view as the menu does. Something can happen before its definition arrives. */
async function open(
  id: ViewId,
  meanwhile: () => unknown = () => {},
  search: SearchState = { current_search: [] },
) {
  const group = new ScreenGroup(connection);
  const ahead = read_view_ahead(group, connection.getRouteDefinitionById(id)!, search);
  const view = await connection.ensureRouteDefinition(id);
  await meanwhile();
  const screen = view && ahead.use(() => group.addScreen(view, false, { ...search }));
  if (!screen) throw new Error(`View ${id} did not open`);
  // A failed load ends the wait too. The test of refused fields needs this, as it reads
  // `load_failed` from the returned screen.
  await until(() => !screen.loadingFields || screen.load_failed, `the fields of view ${id}`);
  return screen;
}
const asked = (path: string) => server.world.requests.filter(each => each.path === path);

const sales = 20;
/**
 * Gives a falsy value until the user's form is there, so that `until` can poll it.
 */
const form_of = ({ user_context }: Connection) =>
  user_context && user_context.screen && user_context.screen.active_record;

async function sign_in_again() {
  connection.logout();
  await until(() => connection.status === false);
  await connection.login({ email: 'ana@example.com', password: 'demo' });
}

test('views of every type ask once for their fields and tiles', async () => {
  // A later route replaces an earlier one of its type, so one view per type is opened: types list,
  // form, list with ids 1, 2, 3 leave views 3 and 2.
  for (const { id, type } of new Map(connection.routes.map(route => [route.type, route])).values()) {
    server.world.requests.length = 0;
    await open(id);
    // The closing `&` keeps view 2 from counting the requests of view 20.
    const own = (path: string) => asked(path).filter(({ query }) => query.includes(`view_id=${id}&`)).length;
    expect([id, own('/view/fields'), own('/view/widgets')]).toEqual([id, 1, Number(type === 'board')]);
  }
});

test('refused fields are told once, and load when the user tries again', async () => {
  server.world.faults.add({ path: '/view/fields', error: 'Not today', times: 1 });
  const screen = await open(sales);
  expect([screen.load_failed, snack_texts(connection)]).toEqual([true, ['Not today']]);
  await screen.retry_load();
  expect([screen.load_failed, asked('/view/fields').length]).toEqual([false, 2]);
});

test.each<[string, () => unknown]>([
  ['company', () => (form_of(connection) as Record).set_value('portal_company', 2)],
  // Servers can have more settings than the app knows. "name" stands for one.
  ['warehouse', () => (form_of(connection) as Record).set_value('name', 'Second warehouse')],
  ['session', sign_in_again],
])('a view that opens in another %s asks again for its fields', async (_what, change) => {
  await until(() => form_of(connection));
  await open(sales, change);
  // One request was sent ahead, before the change, and one by the screen after it.
  expect(asked('/view/fields')).toHaveLength(2);
});
