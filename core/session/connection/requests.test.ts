/*
 * Checks what a request gives back, which message the user sees and what becomes of the session,
 * for each kind of answer. A real HTTP server on this machine gives the answer described in `next`
 * and records in `seen` what reached it; a test sets `next` before it sends. Where an answer needs
 * an origin, a header or a redirect that this server doesn't give, fetch is replaced for a moment.
 * Each test begins with a new connection that is signed in with the token "current".
 */
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { declare_environment } from '../../expr/environment';
import { phone_connection, snack_texts } from '../testing';
import type { Connection } from './connection';
import { handleNativeBlobResponse } from './requests';

/** The test server's next answer, and the requests that it has received. */
let next: { status?: number; type?: string; body?: string; drop?: boolean; hang?: boolean } = {};
let seen: { method?: string; url?: string; headers: IncomingMessage['headers']; body: string }[] = [];
const server = createServer((request, response) => {
  let body = '';
  request.on('data', part => {
    body += part;
  });
  request.on('end', () => {
    seen.push({ method: request.method, url: request.url, headers: request.headers, body });
    // The request arrives and is recorded, but its connection breaks without any answer.
    if (next.drop) return request.socket.destroy();
    // The request stays open without an answer, until the client gives up or the connections are
    // closed at the end.
    if (next.hang) return;
    response.writeHead(next.status ?? 200, { 'content-type': next.type ?? 'application/json' });
    response.end(next.body);
  });
});
let url = '';
let connection: Connection;
beforeAll(async () => {
  // Port 0 lets the system pick a free port, so the address is known only once the server listens.
  await new Promise<void>(ready => server.listen(0, '127.0.0.1', ready));
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  // Closing the server alone would wait for connections with a request that is still open, such as
  // a hanging one.
  server.closeAllConnections();
  server.close();
});
beforeEach(async () => {
  connection = await phone_connection(url);
  connection.status = true;
  connection.token = 'current';
  next = {};
  seen = [];
});

const generic = 'Algo ha salido mal, por favor intentelo nuevamente mas tarde.';
const refusal = { error: 'No', invalid_fields: { 1: ['name'] } };
const all = 'POST PUT PATCH DELETE GET';

// Each row names the request types, the answer, the expected result and the message, if there is
// one. For requests that write, a broken connection, a 502 and a 504 give "retry", since nobody
// knows whether the server did the work. A 500 is an answer, so it gives false and a message. A
// refusal that names invalid fields is handed back whole, so that the caller can point to them.
test.each<[string, typeof next, unknown, string?]>([
  ['POST PUT PATCH DELETE', { drop: true }, { error: 'retry' }],
  ['POST PUT PATCH DELETE', { status: 502, body: '<html>' }, { error: 'retry' }],
  ['POST PUT PATCH DELETE', { status: 504 }, { error: 'retry' }],
  [all, { body: '{"id":1}' }, { id: 1 }],
  [all, { body: '{"id":1}', type: 'Application/JSON; Charset=UTF-8' }, { id: 1 }],
  ['DELETE', { body: '' }, { success: true }],
  ['POST PUT PATCH', { status: 204 }, null],
  ['DELETE', { status: 204 }, { success: true }],
  ['GET', { status: 204, type: 'text/plain' }, ''],
  ['GET', { body: 'plain', type: 'text/plain' }, 'plain'],
  ['GET', { body: '' }, ''],
  ['POST PUT PATCH DELETE', { status: 400, body: '{"error":"No"}' }, false, 'No'],
  ['POST PUT PATCH', { status: 400, body: JSON.stringify(refusal) }, refusal, 'No'],
  ['GET', { status: 400, body: '{"error":"No"}' }, [], 'No'],
  ['GET', { status: 400, body: '{}' }, false, generic],
  ['POST PUT PATCH', { status: 404 }, false, generic],
  ['DELETE', { status: 404 }, false, 'Resource not found'],
  ['GET', { status: 404 }, false],
  ['POST PUT PATCH', { status: 500 }, false, generic],
  ['DELETE', { status: 500 }, false, 'Delete failed'],
  ['GET', { status: 500 }, false],
  ['POST PUT PATCH', { status: 201, body: '{"id":1}' }, false, generic],
  ['DELETE', { status: 409 }, false, 'Delete failed'],
  ['GET', { status: 403, body: '{"why":1}' }, { why: 1 }],
  // An answer that can't be read counts as a failure.
  ['POST PUT PATCH', { body: '<html>' }, false, generic],
  ['POST PUT PATCH', { status: 400, body: '<html>' }, false, generic],
  ['DELETE', { body: '<html>' }, false, 'Delete failed'],
])('%s gives the right result and message for the answer %o', async (types, answer, result, snack) => {
  for (const type of types.split(' ')) {
    next = answer;
    // The connection is shared by all types of a row, so a message left by one would be counted
    // for the next.
    connection.notifications.snack_queue = [];
    expect(await connection.dispatch(type, '/x', {}), type).toEqual(result);
    expect(snack_texts(connection), type).toEqual(snack ? [snack] : []);
    // None of these answers may end the session, not even a 403.
    expect(connection.status, type).toBe(true);
  }
});

// A GET hands back the body of the 401, the other types give false. The session ends in either
// case.
test.each<[string, unknown]>([
  ['POST', false],
  ['PUT', false],
  ['PATCH', false],
  ['GET', { error: 'Out' }],
  ['DELETE', false],
])('a 401 to a %s signs out and tells the user why', async (type, result) => {
  next = { status: 401, body: '{"error":"Out"}' };
  expect(await connection.dispatch(type, '/x', {})).toEqual(result);
  expect([connection.status || false, connection.token]).toEqual([false, '']);
  const told = ['Your session has ended. Sign in again to go on.'];
  // The message may appear only after the request has returned, hence the waiting.
  await vi.waitFor(() => expect(snack_texts(connection)).toEqual(told));
});

test('late or repeated 401 answers do not end a newer session', async () => {
  next = { status: 401, body: '{}' };
  const initialize = vi.spyOn(connection, 'initialize');
  // All ten requests carry the same token and are refused, but the first refusal to be handled
  // ends the session, and the others find it ended.
  await Promise.all(Array.from({ length: 10 }, () => connection.dispatch('GET', '/x')));
  expect(initialize).toHaveBeenCalledTimes(1);
  // The sign-out has to be complete before the next session is set up below, or it could wipe the
  // new one.
  await vi.waitFor(() => expect(connection.status).toBe(false));

  // These headers stand for requests sent before the user signed in again. Their 401 concerns the
  // token "current", while the connection now holds "next", so the new session must stay.
  const old = { Authorization: 'Bearer current' };
  connection.status = true;
  connection.token = 'next';
  await connection.Get({}, `${url}/x`, old);
  await connection.Post({}, `${url}/x`, old);
  expect([connection.status, connection.token]).toEqual([true, 'next']);
});

// Unlike the types that write, which resolve to "retry" when the line breaks, a GET passes the
// failure on to its caller.
test('a GET rejects when the network fails and when it is aborted', async () => {
  next = { drop: true };
  await expect(connection.dispatch('GET', '/x')).rejects.toThrow();
  next = {};
  const abort = new AbortController();
  const request = connection.dispatch('GET', '/x', {}, false, false, false, abort);
  // The abort comes before the request is awaited, so it meets a request without an answer.
  abort.abort();
  await expect(request).rejects.toThrow();
});

// A raw request leaves the answer to its caller, but the end of the session is still handled here.
test.each(['POST', 'DELETE'])('a 401 to a raw %s ends the session', async method => {
  next = { status: 401 };
  expect(await connection.dispatch(method, '/x', {}, true)).toMatchObject({ status: 401 });
  expect(connection.token).toBe('');
});

test('gives raw answers and files without showing messages', async () => {
  next = { status: 404, body: '{"why":1}' };
  // A raw GET gives the parsed body even for a 404, while a raw POST or DELETE gives an object
  // that carries the status.
  expect(await connection.dispatch('GET', '/x', {}, true)).toEqual({ why: 1 });
  expect(await connection.dispatch('POST', '/x', {}, true)).toMatchObject({ status: 404 });
  expect(await connection.dispatch('DELETE', '/x', {}, true)).toMatchObject({ status: 404 });
  expect(snack_texts(connection)).toEqual([]);
  next = { type: 'image/png', body: 'pixels' };
  // The sixth argument asks for a file. The result holds the type from the answer's header beside
  // the data.
  const file: any = await connection.dispatch('GET', '/x', {}, false, false, true);
  expect([file.mimetype, await file.data.text()]).toEqual(['image/png', 'pixels']);
});

test('a silent POST logs its failure and shows no message', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  next = { status: 400, body: '{"error":"No"}' };
  // The option silences the message on the screen, not the failure: the result is still false, and
  // the log names the full address and the server's reason.
  const silent = { silent: true };
  expect(await connection.dispatch('POST', '/x', {}, false, false, false, null, silent)).toBe(false);
  expect(snack_texts(connection)).toEqual([]);
  expect(warn).toHaveBeenCalledWith(`POST ${url}/app/v1/x failed:`, 'No');
  warn.mockRestore();
});

test('equal cached reads share one request, and a failed one is sent again', async () => {
  // The fifth argument turns the cache on, and the eighth holds the options. Address and arguments
  // are the same in each call, so all of them share one cache entry.
  const read = (opts = {}) => connection.dispatch('GET', '/x', { a: 1 }, false, true, false, null, opts);
  next = { body: '1' };
  expect(await Promise.all([read(), read()])).toEqual([1, 1]);
  expect(await read()).toBe(1);
  // Two reads at the same time and one after them led to a single request.
  expect(seen).toHaveLength(1);
  next = { body: '2' };
  // The reset skips the stored 1, asks the server and stores its 2. The plain read that follows
  // gets 2 without a third request.
  expect(await read({ reset_cache: true })).toBe(2);
  expect(await read()).toBe(2);
  expect(seen).toHaveLength(2);

  // Each round first drops the stored answer, so that the failure really comes from the server.
  // The plain read after it must ask again and get 3; a stored failure would be given back
  // instead.
  for (const failure of [{ drop: true }, { status: 500 }, { status: 400, body: '{"error":"No"}' }]) {
    next = failure;
    await read({ reset_cache: true }).catch(() => undefined);
    next = { body: '3' };
    expect(await read()).toBe(3);
  }
});

test('requests carry the token and the user context, and fail without an address', async () => {
  connection.user_context = { sent_values: { company: 2 } } as any;
  const args: any = { id: 1 };
  await connection.dispatch('POST', '/x', args);
  // The context is written into the caller's own object, as JSON text and not as an object. The
  // body that was sent therefore equals `args` as it is after the call.
  expect(args._user_context).toBe('{"company":2}');
  expect(JSON.parse(seen[0]!.body)).toEqual(args);
  expect(seen[0]!.headers).toMatchObject({ authorization: 'Bearer current', pragma: 'no-cache' });
  connection.status = false;
  // Without a session, the headers carry neither a token nor the cache setting.
  expect(connection.getHeaders()).toEqual({ Accept: 'application/json', 'Content-Type': 'application/json' });

  expect(await connection.dispatch('POST', '', {})).toBe(false);
  connection.api_path = false;
  expect(await connection.dispatch('POST', '/x', {})).toBe(false);
  // Still the one request from above: the two calls without an address gave false and sent
  // nothing.
  expect(seen).toHaveLength(1);
});

test('passes answers to the offline store, except files', async () => {
  const mirrorAction = vi.fn(async () => undefined);
  connection.db_handler = {
    mirrorAction,
    answers_itself: () => false,
    with_server_ids: (args: unknown) => args,
    pool: {},
  } as any;
  next = { body: '{"1":{}}' };
  await connection.dispatch('POST', '/data/delete', { ids: [1], view: 7 });
  await connection.dispatch('GET', '/theme_logo', { theme_id: 1 }, false, false, true);
  // Both requests were answered, but the one for a file isn't passed on.
  expect(mirrorAction).toHaveBeenCalledTimes(1);
  expect(mirrorAction).toHaveBeenCalledWith(
    expect.objectContaining({ path: `${url}/app/v1/data/delete`, res: { 1: {} } }),
  );
});

test('a file has the type that the server names, even if the system gives it none', async () => {
  const headers = new Headers({ 'Content-Type': 'application/pdf' });
  // A Blob made without a type has an empty one, so the expected type can come only from the
  // header.
  const answer = { headers, blob: async () => new Blob(['%PDF']) } as Response;
  const { data } = await handleNativeBlobResponse(answer);
  expect([data.type, await data.text()]).toEqual(['application/pdf', '%PDF']);
});

// An empty body without a length may be an answer that was cut off, so it is refused. A length of
// 0 states that nothing was to come, and the empty file is accepted.
test.each([
  ['no length', false, {}],
  ['the length 0', true, { 'Content-Length': '0' }],
])('an empty file with %s counts as complete: %s', async (_length, is_whole, headers) => {
  const ask = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('', { headers }));
  const answer = connection.dispatch('GET', '/x', {}, false, false, true);
  await (is_whole ? expect(answer).resolves.toHaveProperty('data') : expect(answer).rejects.toThrow());
  ask.mockRestore();
});

// The second name holds a percent sign that begins no valid code. Decoding it throws a URIError,
// so the name has to be kept as it came.
test.each([
  ['Men%C3%BA%20del%20d%C3%ADa.pdf', 'Menú del día.pdf'],
  ['100%.pdf', '100%.pdf'],
])('decodes the file name "%s" as "%s"', async (given, name) => {
  declare_environment('web');
  const answer = new Response('%PDF', { headers: { 'x-filename': given } });
  const ask = vi.spyOn(globalThis, 'fetch').mockResolvedValue(answer);
  expect(await connection.Get({}, `${url}/x`, {}, false, true)).toMatchObject({ filename: name });
  ask.mockRestore();
  // The environment applies to the whole module, so it is set back for the tests that follow.
  declare_environment('native');
});

// A lost GET or POST says nothing about the network being back. A 500 does, although it is a
// failure, because the server has answered.
test('only an answer ends the offline mode', async () => {
  connection.setOfflineMode(true);
  next = { drop: true };
  await connection.dispatch('GET', '/x').catch(() => undefined);
  await connection.dispatch('POST', '/x');
  expect(connection.offline_mode).toBe(true);
  next = { status: 500 };
  await connection.dispatch('POST', '/x');
  expect(connection.offline_mode).toBe(false);
});

// An error page, or a web page in place of the file, would otherwise be saved as if it were the
// document. The 502 shows that the status counts even where the type looks like a file.
test.each([
  [{ status: 401 }],
  [{ status: 403, type: 'text/plain' }],
  [{ status: 502, type: 'application/pdf' }],
  [{ type: 'text/html' }],
])('does not take the answer %o for a file', async answer => {
  next = { body: 'Sorry', ...answer };
  expect(await connection.dispatch('GET', '/x', {}, false, false, true)).toBe(false);
});

// A web page counts as a file only if it comes over https and without a redirect, as the first row
// shows. The next three each change one of these things, or the type, and give no file.
test.each([
  ['https://server.example', false, 'text/html', true],
  ['https://server.example', true, 'text/html', false],
  ['http://server.example', false, 'text/html', false],
  ['https://server.example', false, 'application/json', false],
])(
  'an answer from %s without a file name, redirected: %s, of type %s, counts as a file: %s',
  async (origin, redirected, type, is_file) => {
    const answer = new Response('<p>Offer</p>', { headers: { 'content-type': type } });
    // A Response made by hand says that it wasn't redirected, and this property can't be assigned,
    // so it is defined on the object itself.
    Object.defineProperty(answer, 'redirected', { value: redirected });
    const ask = vi.spyOn(globalThis, 'fetch').mockResolvedValue(answer);
    const file = await connection.Get({}, `${origin}/x`, {}, false, true);
    // Restored before the check, so that a failed expectation doesn't leave fetch replaced for
    // later tests.
    ask.mockRestore();
    expect(!!file).toBe(is_file);
  },
);

// The status is 200 in all three cases, so the content decides: an object with an error explains a
// failure, and null holds nothing to save.
test.each([
  ['{"invoice":7}', true],
  ['{"error":"The invoice was deleted"}', false],
  ['null', false],
])('JSON without a file name counts as a file unless it explains a failure: %s', async (body, is_file) => {
  next = { body };
  expect(!!(await connection.dispatch('GET', '/x', {}, false, false, true))).toBe(is_file);
});

// The server takes the request and stays silent. The timeout of 50 milliseconds replaces the usual
// wait of a minute, so this test can run on the real clock.
test.each(['POST', 'DELETE'] as const)('a %s without an answer in time counts as lost', async method => {
  next = { hang: true };
  expect(await connection.dispatch(method, '/x', {}, false, false, false, false, { timeout: 50 })).toEqual({
    error: 'retry',
  });
});
