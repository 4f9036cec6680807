/*
 * Checks how a connection judges requests sent with XMLHttpRequest: when it gives one up, and when
 * it goes offline. Two things are steered separately: `become_of` decides the fate of the request
 * itself, and the stubbed `fetch` answers the check whether the server can be reached. A test sets
 * both, dispatches, moves the shared fake clock and then looks at `offline_mode` or at the answer.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { phone_connection } from '../testing';
import type { Connection } from './connection';

type Json = any;

/** Stands in for XMLHttpRequest. Each test decides in `become_of` what happens to a request. */
class AppRequest {
  upload: { onprogress?(event: { loaded: number }): void } = {};
  onprogress?(event: { loaded: number }): void;
  onload?(): void;
  ontimeout?(): void;
  status = 200;
  response: unknown = '{"id":7}';
  open() {}
  setRequestHeader() {}
  abort() {}
  getAllResponseHeaders = () => 'content-type: application/json\r\n';
  /**
   * Runs `become_of` synchronously, which works because `with_xhr` attaches its handlers before it
   * calls `send`.
   */
  send() {
    become_of(this);
  }
}
let become_of: (request: AppRequest) => void;
let connection: Connection;
// All tests share one clock. It moves on between them, so that a transfer of one test is long over in the next.
beforeAll(() => void vi.useFakeTimers());
beforeEach(async () => {
  vi.advanceTimersByTime(60_000);
  connection = await phone_connection('http://server.example');
  const args = (given: unknown) => given;
  connection.db_handler = { answers_itself: () => false, with_server_ids: args, pool: {} } as Json;
  connection.db_handler!.mirrorAction = async () => {};
  // `transfer` looks for XMLHttpRequest at each request, so from here on requests go through
  // `AppRequest` and `fetch` is left for the check.
  vi.stubGlobal('XMLHttpRequest', AppRequest);
});
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a timeout reported by the phone ends the request at once', async () => {
  become_of = request => request.ontimeout?.();
  vi.stubGlobal('fetch', async () => new Response('{}'));
  const answer = connection.dispatch('POST', '/x', {});
  await vi.advanceTimersByTimeAsync(1000);
  // The string wins the race only if the answer is still pending, so a request that hangs fails
  // the comparison instead of blocking the test.
  expect(await Promise.race([answer, 'it waits'])).toEqual({ error: 'retry' });
});

/** From now on, the check whether the server can be reached is answered after this time. */
function answers_after(seconds: number) {
  const answer = (_address: string, { signal }: RequestInit) =>
    new Promise((resolve, reject) => {
      // A check still under way when `fetch` is replaced is never answered. Without this
      // condition, one begun under `answers_after(45)` could still report a reachable server after
      // the switch to 600 seconds.
      setTimeout(() => globalThis.fetch === answer && resolve(new Response('{}')), seconds * 1000);
      signal?.addEventListener('abort', () => reject(new Error('Given up')));
    });
  vi.stubGlobal('fetch', answer);
}

/**
 * 1,500,000 bytes is over the 100,000 from which `transfer` notes a transfer as large, but
 * `onload` follows at once, so the note is removed again as soon as the request settles.
 */
const long_list = (request: AppRequest) => {
  request.onprogress?.({ loaded: 1_500_000 });
  request.onload?.();
};

test('does not go offline while a photo delays all other answers', async () => {
  // The system accepts much of the photo at once, and reports nothing more until all of it has arrived.
  become_of = request => {
    request.upload.onprogress?.({ loaded: 1_500_000 });
    setTimeout(() => request.onload?.(), 25_000);
  };
  answers_after(13);
  const photo = connection.dispatch('POST', '/attachment/add/21/1', { data: 'x'.repeat(5_000_000) });
  // Lets the photo reach `send` while `become_of` is still its own. Otherwise the photo would be
  // handled as the long list.
  await vi.advanceTimersByTimeAsync(0);
  become_of = long_list;
  await connection.dispatch('POST', '/actions/classmethod', {});
  await vi.advanceTimersByTimeAsync(26_000);
  expect([connection.offline_mode, await photo]).toEqual([false, { id: 7 }]);
});

test.each(['with copies on the device', 'without'])(
  'gives up a photo within a minute after its connection died, but not while it is being sent: %s',
  async copies => {
    if (copies === 'without') connection.db_handler = undefined;
    let moves = 0;
    become_of = request => {
      // Reports 200,000 more bytes every 10 seconds and stops after the 16th time, at 160 seconds
      // with 3,200,000 of 5,000,000 sent. From then on the connection is dead.
      const timer = setInterval(() => {
        request.upload.onprogress?.({ loaded: ++moves * 200_000 });
        if (moves === 16) clearInterval(timer);
      }, 10_000);
    };
    // The check waits behind the part of the photo that the system has already accepted.
    answers_after(45);
    const told = vi.fn();
    void connection.dispatch('POST', '/attachment/add/21/1', { data: 'x'.repeat(5_000_000) }).then(told);
    await vi.advanceTimersByTimeAsync(161_000);
    expect([moves, told.mock.calls]).toEqual([16, []]);
    answers_after(600);
    // Moves the clock to 221 seconds, 61 after the last progress. Checks now take 600 seconds, so
    // none is answered within this time.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(told.mock.calls).toEqual([[{ error: 'retry' }]]);
  },
);

// The number of bytes decides the row: 200 is below the size of a large transfer, so silence
// counts early, while 1,500,000 is above it and may hold up the check itself.
test.each([
  ['15 seconds, also after a long list', 15, 200],
  ['40 seconds, behind a photo', 40, 1_500_000],
])('notices a dead connection within %s', async (_when, seconds, loaded) => {
  become_of = long_list;
  await connection.dispatch('POST', '/actions/classmethod', {});
  become_of = request => request.upload.onprogress?.({ loaded });
  answers_after(600);
  void connection.dispatch('POST', '/data/save', { values: {} });
  await vi.advanceTimersByTimeAsync(seconds * 1000);
  expect(connection.offline_mode).toBe(true);
});

// A `Response` with status 204 must have null as its body, or its constructor throws.
test.each([
  ['no sign-in form', 'false', 200, false],
  ['a text', 'OK', 200, false],
  ['nothing', null, 204, false],
  ['a failure of its own', '<h1>Error</h1>', 500, false],
  ["a network's sign-in page", '<h1>Welcome</h1>', 200, true],
  ['a failure of its gateway', '{}', 502, true],
])(
  'during a slow request, the server answers the check with %s',
  async (_what, body, status, goes_offline) => {
    become_of = () => {};
    vi.stubGlobal('fetch', async () => new Response(body, { status }));
    void connection.dispatch('POST', '/data/save', { values: {} });
    await vi.advanceTimersByTimeAsync(5000);
    expect(connection.offline_mode).toBe(goes_offline);
  },
);

test('does not wait for a server that is out of reach, also for what only the server knows', async () => {
  become_of = () => {};
  answers_after(600);
  void connection.dispatch('POST', '/data/save', { values: {} });
  // By now the connection has gone offline, as 15 seconds are enough after a small request. The
  // read below must therefore be answered without any time passing.
  await vi.advanceTimersByTimeAsync(15_000);
  const told = vi.fn();
  const options = { server_only: true };
  void connection.dispatch('GET', '/data/get', {}, false, false, false, undefined, options).then(told);
  await vi.advanceTimersByTimeAsync(0);
  expect(told).toHaveBeenCalledWith(undefined);
});
