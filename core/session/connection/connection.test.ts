/*
 * Follows a session from the sign-in over restarts to its end, together with the routes and view
 * definitions that are loaded for it. Connections that share a MemoryStore act as one device
 * before and after a restart, or as two tabs. The server's world makes requests fail, holds them
 * back and logs them, so that the tests can fix the order of events and count what was sent. One
 * server runs for all tests; its data, faults and log are reset before each.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type DevServer, start_server } from '../../../devserver/server';
import '../..';
import { quiet } from '../../testing';
import { is_done } from '../requests/reading';
import { write } from '../requests/writing';
import { SESSION_STORAGE_KEY } from '../storage';
import { MemoryStore, new_connection, phone_connection, signed_in, snack_texts } from '../testing';
import type { UserContext } from '../user-context';

let server: DevServer;
beforeAll(async () => {
  server = await start_server({ port: 0 });
});
beforeEach(() => {
  server.world.reset();
  server.world.faults.clear();
  server.world.requests.length = 0;
});
afterAll(() => server.close());

/**
 * Sessions are stored for each server address, so the bare key is never the one in use.
 */
const key = () => `${SESSION_STORAGE_KEY}::${server.url}`;
const asked = (path: string) => server.world.requests.filter(request => request.path === path).length;
const ana = { email: 'ana@example.com', password: 'demo' };

test('a session survives a restart and ends with the sign-out', async () => {
  const store = new MemoryStore();
  const connection = await signed_in(server.url, ana.email, store);
  expect(connection.status).toBe(true);
  expect(connection.routes.length).toBeGreaterThan(0);
  // Signing in already brings the user context, which is stored with the token. Only the restart
  // below asks the server for it.
  expect(asked('/user/context')).toBe(0);
  expect(JSON.parse(store.entries.get(key())!).context).toBeTruthy();

  const restarted = await phone_connection(server.url, store);
  expect(restarted.status).toBe(true);
  await vi.waitFor(() => expect(restarted.routes.length).toBe(connection.routes.length));
  expect(asked('/user/context')).toBe(1);
  expect(restarted.user_context && restarted.user_context.role).toBeTruthy();

  restarted.logout();
  // The token and the routes are gone at once, while the status is undefined at first and turns
  // false later. The stored entry is therefore checked only after the wait.
  expect([restarted.status, restarted.token, restarted.routes]).toEqual([undefined, '', []]);
  await vi.waitFor(() => expect(restarted.status).toBe(false));
  expect(store.entries.has(key())).toBe(false);
});

test.each([
  ['a wrong password', () => undefined, 'x'],
  ['an unreachable server', () => server.world.faults.add({ path: '/auth/token', drop: true }), 'demo'],
  ['a 401', () => server.world.faults.add({ path: '/auth/token', status: 401 }), 'demo'],
])('signing in with %s opens no session', async (name, fault, password) => {
  const store = new MemoryStore();
  const connection = await phone_connection(server.url, store);
  const { cache } = connection;
  // Set after the start, so that the fault meets the sign-in alone.
  fault();
  expect(await connection.login({ ...ana, password })).toBe(false);
  expect([connection.status, connection.token, store.entries.size]).toEqual([false, '', 0]);
  // A failed sign-in must not swap the cache for a new one.
  expect(connection.cache).toBe(cache);
  // Tells a missing answer from a refusal: a 401 is an answer, a dropped connection is not.
  expect(connection.sign_in_unheard).toBe(name === 'an unreachable server');
});

// The three entries stand for no text, text that can't be parsed, and valid JSON without a token.
// None of them may lead to a request.
test.each([
  ['nothing', undefined],
  ['a broken entry', '{"token":'],
  ['an entry without a token', '[]'],
])('opens no session when the device holds %s', async (_case, entry) => {
  const store = new MemoryStore();
  if (entry) store.entries.set(key(), entry);
  const connection = await phone_connection(server.url, store);
  expect([connection.status, connection.user_context]).toEqual([false, false]);
  expect(asked('/user/context')).toBe(0);
});

test('takes over the details of an older version, but not its session', async () => {
  const store = new MemoryStore();
  store.entries.set(SESSION_STORAGE_KEY, '{"token":"old"}');
  store.entries.set('details', '{"email":"ana"}');
  const connection = await phone_connection(server.url, store);
  expect(connection.status).toBe(false);
  expect(await connection.readScopedItem('details', true)).toBe('{"email":"ana"}');
  // The details now stand under the name with the server's address, and both old entries are gone,
  // the session without a successor.
  expect([...store.entries.keys()]).toEqual([`details::${server.url}`]);
});

test('slowly reading the stored session does not replace a new sign-in', async () => {
  const store = new MemoryStore();
  store.entries.set(key(), '{"token":"old"}');
  let answer = () => {};
  // The promise runs its function at once, so "answer" is the real resolver before start() begins
  // to read.
  store.gate = new Promise<void>(done => {
    answer = done;
  });
  const connection = new_connection(server.url, store);
  // Not awaited here, as it can't finish before the gate opens. The sign-in overtakes it, and the
  // old token arrives last.
  const starting = connection.start();
  const session = await connection.login(ana);
  answer();
  await starting;
  expect([connection.status, connection.token]).toEqual([true, session && session.token]);
  expect(JSON.parse(store.entries.get(key())!).token).toBe(connection.token);
});

test('a restart requests the menu, the user context and its form together, and then shows the menu', async () => {
  const store = new MemoryStore();
  await signed_in(server.url, ana.email, store);
  server.world.requests.length = 0;
  const paths = ['/user/menu', '/user/context', '/user/context_view'];
  const answers = paths.map(path => server.world.faults.hold(path));
  const connection = await phone_connection(server.url, store);
  // Settles only when all three requests have reached the server while no answer has been given.
  // If one waited for the answer to another, the test would hang here.
  await Promise.all(answers.map(({ ready }) => ready));
  for (const answer of answers) {
    await quiet(server);
    // Checked before each release, also the last one: the menu's answer comes first but must not
    // show until the context and its form are there.
    expect(connection.routes).toEqual([]);
    answer.release();
  }
  await vi.waitFor(() => expect(connection.routes.length).toBeGreaterThan(0));
  expect(connection.user_context && connection.user_context.initialized).toBe(true);
  expect(paths.map(asked)).toEqual([1, 1, 1]);
});

test('a restart after a change of the company requests the menu once', async () => {
  const store = new MemoryStore();
  const { user_context } = await signed_in(server.url, ana.email, store);
  await (user_context as UserContext).updateUserContext({ portal_company: 2 });
  // The restart reads the context from the store. If it still found company 1 there, it would have
  // to ask for the menu a second time, as the next test shows.
  await vi.waitFor(() => expect(store.entries.get(key())).toContain('"portal_company":2'));
  server.world.requests.length = 0;
  const connection = await phone_connection(server.url, store);
  await vi.waitFor(() => expect(connection.routes.length).toBeGreaterThan(0));
  expect(asked('/user/menu')).toBe(1);
});

test('a restart requests the menu again if the user has switched to another company elsewhere', async () => {
  const store = new MemoryStore();
  const other_device = await signed_in(server.url, ana.email, store);
  // Holds the request itself, so that the server reads the context only after the company has
  // changed. The first menu request, still for company 1, is under way by then.
  const context = server.world.faults.hold('/user/context', 'request');
  const menu = server.world.faults.hold('/user/menu');
  const connection = await phone_connection(server.url, store);
  await Promise.all([context.ready, menu.ready]);
  await write(
    { connection: other_device },
    'POST',
    '/user/context/update',
    { values: { portal_company: 2 } },
    is_done,
  );
  context.release();
  // The first menu is still held, so these routes come from the second request.
  await vi.waitFor(() => expect(connection.routes.length).toBeGreaterThan(0));
  menu.release();
  const menus = server.world.requests.filter(({ path }) => path === '/user/menu');
  // The query is encoded JSON: "portal_company%22%3A2" stands for portal_company":2, from which
  // the 2 is taken.
  const companies = menus.map(({ query }) => /portal_company%22%3A(\d)/.exec(query)?.[1]);
  // Only the last two count, because the log also holds what the other device asked for when it
  // signed in.
  expect(companies.slice(-2)).toEqual(['1', '2']);
});

test('a stored session that the server refuses is deleted, without further requests', async () => {
  const store = new MemoryStore();
  store.entries.set(key(), '{"token":"refused","context":{}}');
  const write = vi.spyOn(store, 'setItem');
  const connection = await phone_connection(server.url, store);
  await vi.waitFor(() => expect(connection.status).toBe(false));
  expect(store.entries.size).toBe(0);
  // A refused session must not be written back to the store on the way, or it could outlive its
  // deletion.
  expect(write).not.toHaveBeenCalled();
  // The refusal of one request can cancel another before it is sent.
  const requests = server.world.requests.map(({ path }) => path);
  // Reads the other way round than usual: each request that was sent must be one of these three,
  // but not all three need to have been sent.
  expect(['/user/context', '/user/context_view', '/user/menu']).toEqual(expect.arrayContaining(requests));
  expect(new Set(requests).size).toBe(requests.length);
  // Several requests may be refused, but the user gets a single message.
  await vi.waitFor(() => expect(snack_texts(connection)).toHaveLength(1));
});

test.each(['/user/context', '/user/menu'])(
  'a session can be opened again after %s has failed',
  async path => {
    const store = new MemoryStore();
    const { token } = await signed_in(server.url, ana.email, store);
    vi.spyOn(console, 'warn').mockImplementation(() => undefined);
    // An empty list or object arrives with a good status and still counts as a failure, since no
    // session can be opened with it.
    for (const fault of [{ drop: true }, { status: 500 }, { status: 503 }, { body: [] }, { body: {} }]) {
      // The first fault meets the start and the second the first retry, so that the second retry
      // gets through.
      server.world.faults.add({ path, times: 2, ...fault });
      const connection = await phone_connection(server.url, store);
      await vi.waitFor(() => expect(connection.opening_failed).toBe(true));
      // Failing to open is not a refusal: the user stays signed in and keeps the token for the
      // next attempt.
      expect([connection.status, connection.token]).toEqual([true, token]);
      expect(await connection.retry_opening()).toBe(false);
      expect(connection.opening_failed).toBe(true);
      expect(await connection.retry_opening()).toBe(true);
      expect(connection.routes.length).toBeGreaterThan(0);
      expect(connection.opening_failed).toBe(false);
    }
    vi.restoreAllMocks();
  },
);

test.each([503, 429])('opens the session by itself once the server stops answering %i', async status => {
  const store = new MemoryStore();
  await signed_in(server.url, ana.email, store);
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  server.world.faults.add({ path: '*', status });
  const connection = await phone_connection(server.url, store);
  await vi.waitFor(() => expect(connection.opening_failed).toBe(true));
  server.world.faults.clear();
  // Nothing calls retry_opening here, so the routes can only come from an attempt that the
  // connection makes itself.
  await vi.waitFor(() => expect(connection.routes.length).toBeGreaterThan(0));
  vi.restoreAllMocks();
});

test('a refused session does not end the newer one that another tab has stored', async () => {
  const store = new MemoryStore();
  // Lets a tab see what the other one has stored, as both work on the same store.
  vi.stubGlobal('localStorage', { getItem: (name: string) => store.entries.get(name) ?? null });
  const tab = await signed_in(server.url, ana.email, store);
  const other = await signed_in(server.url, 'luis@example.com', store);
  // Ends the first tab's session on the server only. The tab learns of it from the next request
  // and then takes over the stored token instead of signing out.
  server.world.sign_out(1);
  await tab.dispatch('GET', '/notifications');
  await vi.waitFor(() => expect([tab.status, tab.token]).toEqual([true, other.token]));
  tab.logout();
  // By now the tab uses the shared session, so its sign-out removes the stored entry as well.
  await vi.waitFor(() => expect([tab.status, store.entries.size]).toEqual([false, 0]));
  vi.unstubAllGlobals();
});

test('opens the session on a device that can store nothing', async () => {
  const connection = await phone_connection(server.url);
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // Only writing fails. The session then lives in memory, which is enough to load the routes.
  vi.spyOn(connection, 'writeScopedItem').mockRejectedValue(new Error('QuotaExceededError'));
  await connection.login(ana);
  expect([connection.opening_failed, connection.routes.length > 0]).toEqual([false, true]);
  vi.restoreAllMocks();
});

test('loads a view definition once for several callers', async () => {
  const connection = await signed_in(server.url);
  // A route with __manifest is not complete yet, so its definition has to be requested.
  const { id } = connection.routes.find(route => route.__manifest)!;
  const definitions = await Promise.all([1, 2, 3].map(() => connection.ensureRouteDefinition(id)));
  // All three callers get the same object, not equal copies. A later call with the id as text gets
  // it too, which keeps the count at one request.
  expect(new Set(definitions).size).toBe(1);
  expect(definitions[0]).toMatchObject({ id });
  expect(await connection.ensureRouteDefinition(String(id))).toBe(definitions[0]);
  expect(asked('/view/definition')).toBe(1);

  // Forcing asks the server again, and the new object replaces the kept one.
  const fresh = await connection.ensureRouteDefinition(id, { force: true });
  expect(fresh).not.toBe(definitions[0]);
  expect(connection.getFullDefinitionById(id)).toBe(fresh);
});

// The last answer carries an id next to its error, so an id alone doesn't make a definition. The
// fault applies once, and the final call succeeds because the failure was not kept either.
test.each([{ status: 404 }, { error: 'No' }, { body: { error: 'No', id: 1 } }])(
  'does not keep a view definition that was answered with %o',
  async fault => {
    const connection = await signed_in(server.url);
    const { id } = connection.routes.find(route => route.__manifest)!;
    server.world.faults.add({ path: '/view/definition', times: 1, ...fault });
    expect(await connection.ensureRouteDefinition(id)).toBe(false);
    expect(connection.getFullDefinitionById(id)).toBeUndefined();
    expect(await connection.ensureRouteDefinition(id)).toMatchObject({ id });
  },
);

test('answers that arrive after a sign-out change nothing', async () => {
  const connection = await signed_in(server.url);
  const { id } = connection.routes.find(route => route.__manifest)!;
  // The delay keeps both requests open until the sign-out has happened.
  server.world.faults.add({ path: '*', delay: 50 });
  const late = [connection.ensureRouteDefinition(id), connection.loadRoutes()];
  connection.logout();
  await Promise.all(late);
  expect([connection.routes, connection.full_definitions.size]).toEqual([[], 0]);
  // An answer that comes too late must not be reported as a failed opening either.
  expect(connection.opening_failed).toBe(false);
});

test('finds, filters and replaces routes', async () => {
  const connection = await phone_connection(server.url);
  connection.routes = [
    { id: 1, type: 'list', key: 'a', visible_menu: true, offline_master: true, model: 'm' },
    { id: 2, type: 'list', visible_menu: 1 as any, offline_available: true },
  ];
  // Only true itself makes a route visible in the menu; the 1 of the second route is not enough.
  expect(connection.visible_routes.map(route => route.id)).toEqual([1]);
  expect(connection.offline_models).toEqual([{ model: 'm', view: 1 }]);
  expect([connection.offlineAvailable(2), connection.offlineAvailable(3)]).toEqual([true, false]);
  // Assigning routes is not enough for a lookup by id, which finds them only after setRouter.
  expect(connection.getRouteById(1)).toBeUndefined();
  connection.setRouter({ routes: connection.routes });
  expect(connection.getRouteById('1')).toBe(connection.getRouteDefinitionByKey('a'));
  const { routes } = connection;
  connection.replaceRoute({ id: 9, type: 'form' });
  // An unknown id adds nothing and leaves the very same array in place.
  expect(connection.routes).toBe(routes);
  connection.replaceRoute({ id: 2, type: 'form' });
  expect(connection.routes.map(route => route.type)).toEqual(['list', 'form']);
  // Complete routes need no request.
  expect(await connection.ensureRouteDefinition(1)).toBe(routes[0]);

  const session = connection.ensureNavigationSession(4);
  // Numbers and texts name the same session, so 4 and '4' must not create two.
  expect(connection.ensureNavigationSession('4')).toBe(session);
  connection.clearNavigationSession(4);
  expect(connection.getNavigationSession(4)).toBeUndefined();
});
