/*
 * Checks on a faked clock how long `dispatch` waits for an answer. A connection that goes silent
 * is given up after 60 seconds, before the answer or in the middle of it, while one that keeps
 * bringing data may take longer in total. `arriving` builds the answers as streams that either
 * stall or bring their pieces at intervals, and the tests move the clock by hand.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { phone_connection } from '../testing';
import type { Connection } from './connection';

let connection: Connection;
// The connection is made before the timers are faked, because a faked timer that nobody moves on
// would never fire during the setup.
beforeEach(async () => {
  connection = await phone_connection('http://server.example');
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const headers = { 'content-type': 'application/json' };

/** A `whole` answer brings a piece every 50 seconds. Any other brings all at once, then the connection dies. */
function arriving(type: string, pieces: string[], whole = true): Response {
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const piece = pieces.shift();
      // A promise that never settles keeps the stream open without data, so the reader goes on
      // waiting. Closing it would look like a complete answer.
      if (piece === undefined) return whole ? controller.close() : new Promise(() => {});
      if (whole) await new Promise(resolve => setTimeout(resolve, 50_000));
      controller.enqueue(new TextEncoder().encode(piece));
    },
  });
  return new Response(body, { headers: { ...headers, 'content-type': type } });
}

test.each([
  ['GET', 'without an answer'],
  ['GET', 'half way through it'],
  ['POST', 'without an answer'],
  ['POST', 'half way through it'],
  ['DELETE', 'without an answer'],
  ['DELETE', 'half way through it'],
])('a %s whose connection dies %s counts as lost after a minute', async (method, when) => {
  const half = () => arriving('application/json', ['{'], false);
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () =>
    when === 'without an answer' ? new Promise<never>(() => {}) : half(),
  );
  const abort = new AbortController();
  const answer = connection
    .dispatch(method, '/x', {}, false, false, false, abort)
    .catch(({ message }) => ({ error: message }));
  const ended = vi.fn();
  void answer.then(ended);
  // 59 and then 2 more seconds enclose the limit of 60, so giving up too early fails here as well
  // as too late.
  await vi.advanceTimersByTimeAsync(59_000);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2000);
  expect(ended).toHaveBeenCalledWith({ error: method === 'GET' ? 'No answer came in time' : 'retry' });
  // The caller may use its controller for further requests.
  expect(abort.signal.aborted).toBe(false);
});

test.each([
  ['a file', 'GET', 'application/pdf', true],
  ['a long list', 'GET', 'application/json', false],
  ['the result of an action', 'POST', 'application/json', false],
])('%s may take long on a slow connection, as long as data arrives', async (_what, method, type, blob) => {
  // Three pieces at 50 seconds each take 150 seconds, far over the limit of 60, but each piece
  // starts the limit anew.
  const pieces = ['[1', ',', '2]'];
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(arriving(type, pieces));
  const answer = connection.dispatch(method, '/x', {}, false, false, blob);
  await vi.advanceTimersByTimeAsync(151_000);
  const got = (await answer) as { data: Blob };
  expect(blob ? await got.data.text() : JSON.stringify(got)).toBe('[1,2]');
});
