/*
 * Checks when a request gives up on a line that has gone silent, and when it goes on waiting. A
 * fake clock lets minutes pass at once, and fetch is replaced by one that stays silent or hands
 * out its body in pieces. The clock is faked after the connection is made, and real timers and
 * functions return after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { phoneConnection } from '../testing';
import type { Connection } from './connection';

let connection: Connection;
beforeEach(async () => {
  connection = await phoneConnection('http://server.example');
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const headers = { 'content-type': 'application/json' };

/** An answer that brings one more piece after each of the pauses, and never ends where a pause is infinite. */
function arriving(type: string, ...pauses: number[]): Response {
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const pause = pauses.shift();
      if (pause === undefined) return controller.close();
      // An infinite pause sets no timer, so this promise stays open. Given to setTimeout, such a
      // delay would fire almost at once.
      await new Promise(resolve => pause < Number.POSITIVE_INFINITY && setTimeout(resolve, pause));
      controller.enqueue(new TextEncoder().encode('{'));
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
])('a %s on a line that goes dead %s ends as lost after a minute', async (method, when) => {
  const half = () => arriving('application/json', 0, Number.POSITIVE_INFINITY);
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () =>
    when === 'without an answer' ? new Promise<never>(() => {}) : half(),
  );
  const abort = new AbortController();
  // A GET rejects, while the others resolve to an object with an error. The catch gives both the
  // same shape.
  const answer = connection
    .dispatch(method, '/x', {}, false, false, false, abort)
    .catch(({ message }) => ({ error: message }));
  const ended = vi.fn();
  void answer.then(ended);
  // The half answer brings its piece at once, so both cases run out after about 60 seconds: still
  // open at 59, ended at 61.
  await vi.advanceTimersByTimeAsync(59_000);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2000);
  expect(ended).toHaveBeenCalledWith({ error: method === 'GET' ? 'No answer came in time' : 'retry' });
  // Whoever asked may ask for more by the same controller.
  expect(abort.signal.aborted).toBe(false);
});

test('a large file may take long, as long as something of it arrives', async () => {
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(arriving('application/pdf', 50_000, 50_000, 50_000));
  const file = connection.dispatch('GET', '/x', {}, false, false, true) as Promise<{ data: Blob }>;
  // The pauses add up to 150 seconds, but each is shorter than the 60 that a silence may last.
  // Three pieces of one byte give the size 3.
  await vi.advanceTimersByTimeAsync(151_000);
  expect((await file).data.size).toBe(3);
});
