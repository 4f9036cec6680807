import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { phone_connection } from '../testing';
import type { Connection } from './connection';

type Json = any;

/** As phones and browsers send: what becomes of it, the test says. */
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
  send() {
    become_of(this);
  }
}
let become_of: (request: AppRequest) => void;
let connection: Connection;
// One clock for all: what was on its way in one test is long over in the next.
beforeAll(() => void vi.useFakeTimers());
beforeEach(async () => {
  vi.advanceTimersByTime(60_000);
  connection = await phone_connection('http://server.example');
  const args = (given: unknown) => given;
  connection.db_handler = { answers_itself: () => false, with_server_ids: args, pool: {} } as Json;
  connection.db_handler!.mirrorAction = async () => {};
  vi.stubGlobal('XMLHttpRequest', AppRequest);
});
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a failure that phones call a timeout ends a request at once', async () => {
  become_of = request => request.ontimeout?.();
  vi.stubGlobal('fetch', async () => new Response('{}'));
  const answer = connection.dispatch('POST', '/x', {});
  await vi.advanceTimersByTimeAsync(1000);
  expect(await Promise.race([answer, 'it waits'])).toEqual({ error: 'retry' });
});

/** Answers "is the server there?" after so many seconds, from now on. */
function answers_after(seconds: number) {
  const answer = (_address: string, { signal }: RequestInit) =>
    new Promise((resolve, reject) => {
      setTimeout(() => globalThis.fetch === answer && resolve(new Response('{}')), seconds * 1000);
      signal?.addEventListener('abort', () => reject(new Error('Given up')));
    });
  vi.stubGlobal('fetch', answer);
}

const long_list = (request: AppRequest) => {
  request.onprogress?.({ loaded: 1_500_000 });
  request.onload?.();
};

test('a photo that fills the line is no sign that the server is gone', async () => {
  // The system takes much of it at once, and says nothing until it is there.
  become_of = request => {
    request.upload.onprogress?.({ loaded: 1_500_000 });
    setTimeout(() => request.onload?.(), 25_000);
  };
  answers_after(13);
  const photo = connection.dispatch('POST', '/attachment/add/21/1', { data: 'x'.repeat(5_000_000) });
  await vi.advanceTimersByTimeAsync(0);
  become_of = long_list;
  await connection.dispatch('POST', '/actions/classmethod', {});
  await vi.advanceTimersByTimeAsync(26_000);
  expect([connection.offline_mode, await photo]).toEqual([false, { id: 7 }]);
});

test.each(['with copies on the device', 'without'])(
  'a photo is given up within a minute after its line has died, and not while it moves: %s',
  async copies => {
    if (copies === 'without') connection.db_handler = undefined;
    let moves = 0;
    become_of = request => {
      const timer = setInterval(() => {
        request.upload.onprogress?.({ loaded: ++moves * 200_000 });
        if (moves === 16) clearInterval(timer);
      }, 10_000);
    };
    // A question waits behind all that the system has taken of the photo.
    answers_after(45);
    const told = vi.fn();
    void connection.dispatch('POST', '/attachment/add/21/1', { data: 'x'.repeat(5_000_000) }).then(told);
    await vi.advanceTimersByTimeAsync(161_000);
    expect([moves, told.mock.calls]).toEqual([16, []]);
    answers_after(600);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(told.mock.calls).toEqual([[{ error: 'retry' }]]);
  },
);

test.each([
  ['15 seconds, also after a long list', 15, 200],
  ['40 seconds, behind a photo', 40, 1_500_000],
])('a dead line is noticed within %s', async (_when, seconds, loaded) => {
  become_of = long_list;
  await connection.dispatch('POST', '/actions/classmethod', {});
  become_of = request => request.upload.onprogress?.({ loaded });
  answers_after(600);
  void connection.dispatch('POST', '/data/save', { values: {} });
  await vi.advanceTimersByTimeAsync(seconds * 1000);
  expect(connection.offline_mode).toBe(true);
});
