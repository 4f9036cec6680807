/*
 * Checks how changes to a signed-in user's context travel from the form, through the connection,
 * to a development server and back. The tests share one server, whose world is reset before each
 * of them, and prepare delays or failures there. Most then set a form value, wait until the
 * connection has stopped loading, and compare the context, the form and the number of updates that
 * reached the server.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type DevServer, start_server } from '../../devserver/server';
import '../index';
import type { Connection } from './connection/connection';
import { signed_in } from './testing';

let server: DevServer;
beforeAll(async () => {
  // Port 0 lets the system choose a free port, so the tests take the address from `server.url`.
  server = await start_server({ port: 0 });
});
afterAll(() => server.close());
beforeEach(() => server.world.reset());

/**
 * Replaces the main screen group by a stub once the context form has loaded, so that a test can
 * see which screens are searched again or removed. The stub has just the members below; code that
 * reads another one gets undefined.
 */
async function sign_in() {
  const connection = await signed_in(server.url);
  const context = connection.user_context || undefined;
  await vi.waitFor(() => expect(context!.initialized).toBe(true));
  const main_screen = { do_search: vi.fn(async () => {}) };
  const group = {
    active_screen: main_screen,
    screens: new Map([[1, main_screen]]),
    removeScreen: vi.fn(),
  };
  connection.main_screen_group = group as any;
  // Looked up at each call, because a change of company replaces `context.screen` and a record
  // kept from before would be stale.
  const form = () => (context!.screen && context!.screen.active_record) || undefined;
  return { connection, context: context!, form: () => form()!, main_screen, group };
}
/**
 * Counts what arrived at the server, so a refused or dropped update counts too.
 */
const posts = () => server.world.requests.filter(({ path }) => path === '/user/context/update').length;
/**
 * Can be called right after `set_value`: a change that has to be sent sets `loading` at once, so
 * this doesn't pass before the change has begun.
 */
const settled = (connection: Connection) => vi.waitFor(() => expect(connection.loading).toBe(false));

test.each([
  ['lost', { drop: true }],
  ['answered by a server that is starting', { status: 503 }],
  ['answered by a server that fails', { status: 500 }],
])('loads the context form and the texts of the language, even if a request was %s', async (_case, fault) => {
  // With `times: 1` the fault is used up by the first request, and a second attempt can succeed.
  server.world.faults.add({ path: '/user/context_view', times: 1, ...fault });
  server.world.faults.add({ path: '/public/lang/es/terms', times: 1, ...fault });
  const connection = await signed_in(server.url, 'luis@example.com');
  const context = connection.user_context || undefined;
  // The sign-in doesn't wait for the form: the routes are there although the context is not
  // initialized.
  expect([context!.initialized, connection.routes.length > 0]).toEqual([false, true]);
  await vi.waitFor(() => expect(context!.initialized).toBe(true));
  // `dispatch` writes the context as JSON into this same object, which shows what the request
  // carried.
  const args: { _user_context?: string } = {};
  await connection.dispatch('GET', '/notifications/unread-count', args);
  expect(JSON.parse(args._user_context!)).toMatchObject({ portal_company: 1, lang: 'es' });
  await vi.waitFor(() => expect(connection.locale.local_translations).not.toEqual({}));
});

test('sends a new company once, and the menu, the form and the members follow', async () => {
  const { connection, context, form, main_screen } = await sign_in();
  const first_form = context.screen;
  form().set_value('portal_company', 2);
  expect(connection.loading).toBe(true);
  await settled(connection);
  expect([context.portal_company, form().get_value('portal_company'), posts()]).toEqual([2, 2, 1]);
  expect(context.screen).not.toBe(first_form);
  expect(main_screen.do_search).toHaveBeenCalled();
  expect(context.get_all_values()).toMatchObject({ portal_company: 2, lang: 'en' });
});

test('choosing the current company or role again, as text or as an object, changes nothing', async () => {
  const { connection, form, main_screen } = await sign_in();
  form().set_value('portal_company', '1');
  form().set_value('role', { id: 1, rec_name: 'Sales' });
  form().set_value('name', 'Ana W.');
  // Nothing is awaited, since a real change would already show as loading. The main screen is
  // still searched, three times for three values set.
  expect([connection.loading, posts(), main_screen.do_search.mock.calls.length]).toEqual([false, 0, 3]);
});

test.each([
  ['refused', { error: 'Not today' }],
  ['lost at the network', { drop: true }],
])('returns the form to the current values when a change was %s', async (_case, fault) => {
  const { connection, context, form } = await sign_in();
  server.world.faults.add({ path: '/user/context/update', ...fault });
  form().set_value('portal_company', 2);
  await settled(connection);
  // One post, even when it was dropped: unlike the loads after a sign-in, a failed change is not
  // repeated. The company is 1 again and the user gets one message.
  expect([context.portal_company, form().get_value('portal_company'), posts()]).toEqual([1, 1, 1]);
  expect(connection.notifications.snack_queue).toHaveLength(1);
});

test('another language drops screens and cached answers, and loads its texts', async () => {
  const { connection, context, form, group } = await sign_in();
  connection.cache.set('kept', Promise.resolve());
  // Loads a definition first, so that the empty `full_definitions` at the end means that it was
  // dropped.
  await connection.ensureRouteDefinition(connection.routes[0]!.id);
  form().set_value('lang', 'es');
  // Checked before waiting: the screen and the cached answer go as soon as the language is chosen,
  // not when the server has answered.
  expect(group.removeScreen).toHaveBeenCalledWith(1);
  expect(connection.cache.get('kept')).toBeUndefined();
  await settled(connection);
  expect([context.lang, connection.locale.lang]).toEqual(['es', 'es']);
  expect(connection.locale.date_format).toBe('%d/%m/%Y');
  expect(connection.full_definitions.size).toBe(0);
});

test('two quick changes of different settings are both kept', async () => {
  const { connection, context, form } = await sign_in();
  // Keeps the change of company under way while the language is chosen, so the two overlap.
  server.world.faults.add({ path: '/user/context/update', delay: 50, times: 1 });
  form().set_value('portal_company', 2);
  form().set_value('lang', 'es');
  await settled(connection);
  expect([context.portal_company, context.lang]).toEqual([2, 'es']);
  expect([form().get_value('portal_company'), form().get_value('lang')]).toEqual([2, 'es']);
});

test('a user who returns to the first company before the server has answered stays there', async () => {
  const { connection, context, form } = await sign_in();
  server.world.faults.add({ path: '/user/context/update', delay: 30, times: 1 });
  form().set_value('portal_company', 2);
  form().set_value('portal_company', 1);
  await settled(connection);
  // Two posts, although the context still has company 1 when it is chosen again. The first post
  // has already asked for 2, so going back must be sent as well.
  expect([context.portal_company, form().get_value('portal_company'), posts()]).toEqual([1, 1, 2]);
});

test('switches to a workspace once, and takes a failed switch back', async () => {
  const { connection, context, form } = await sign_in();
  await context.switchWorkspace(7);
  // The same workspace as text, and then none at all, send nothing: the count stays at 1.
  await context.switchWorkspace('7');
  await context.switchWorkspace();
  expect([context.workspace, form().get_value('active_workspace'), posts()]).toEqual([7, 7, 1]);
  server.world.faults.add({ path: '/user/context/update', status: 500 });
  await context.switchWorkspace(8);
  expect([context.workspace, form().get_value('active_workspace'), connection.loading]).toEqual([
    7,
    7,
    false,
  ]);
});

test('a change that still waits at the sign-out is not made for the next user', async () => {
  const { connection, context, form } = await sign_in();
  const own_form = form();
  const before = posts();
  const update = server.world.faults.hold('/user/context/update');
  // Both start without waiting. The first is held at the server and the second queues behind it.
  const changes = [{ company: 2 }, { company: 1 }].map(values => context.updateUserContext(values));
  await update.ready;
  connection.logout();
  await vi.waitFor(() => expect(connection.status).toBe(false));
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  // The same for a change that arrives late, such as the answer of a picker.
  own_form.set_value('portal_company', 2);
  update.release();
  await Promise.all(changes);
  await settled(connection);
  // The one post is the held one. Neither the queued change nor the late value from the old form
  // was sent after Ben signed in.
  expect(posts()).toBe(before + 1);
});

test('signing out during a change leaves nothing behind', async () => {
  const { connection, context, form } = await sign_in();
  server.world.faults.add({ path: '/user/context/update', delay: 50 });
  form().set_value('portal_company', 2);
  connection.logout();
  await settled(connection);
  // `context` is the object from before the sign-out. It still has company 1, so the delayed
  // answer was not applied to it.
  expect([context.portal_company, connection.routes, connection.user_context]).toEqual([1, [], false]);
});
