/*
 * Plays scripted requests against a fake clock to check when `first_answer` sends a question
 * twice, which answer it gives and after how long. `ask` runs all timers out and reports the
 * answer, the seconds and the number of requests. The learnt wait belongs to the connection
 * object, so a new `{}` starts at eight seconds, while a shared one carries its wait into the next
 * question.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Connection } from '../connection/connection';
import { Failure } from './failures';
import { first_answer } from './first-answer';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const lost = new Failure('unreachable');
const refused = new Failure('refused', 'Only 50 in stock');
/**
 * Status 429 may succeed later, so unlike `refused` this answer doesn't settle the question while
 * the other request is open.
 */
const overloaded = new Failure('refused', 'Too many requests', {}, 429);
const answered = {};

/** How a request ends, and after how many seconds. */
type End = [seconds: number, answer: object];

/** Asks one question. `ends` are those of its requests, in the order in which they are sent. */
async function ask(connection: Connection, ends: End[], is_wanted?: () => boolean) {
  const began = Date.now();
  let requests = 0;
  const send = ({ abort, timeout = 60_000 }: { abort: AbortController; timeout?: number }) => {
    // A request beyond the scripted ends has nothing to unpack and throws, so an unexpected repeat
    // fails the test.
    const [seconds, answer] = ends[requests++];
    return new Promise<object | Failure>(resolve => {
      setTimeout(resolve, seconds * 1000, answer);
      // Only the first `resolve` counts: an end after 99 seconds turns into `lost` at the timeout.
      setTimeout(resolve, timeout, lost);
      abort.signal.addEventListener('abort', () => resolve(lost));
    });
  };
  const asking = first_answer({ connection }, send, is_wanted);
  // Attached before the timers run, so it notes when the answer came and not when the last timer
  // fired.
  const ended = asking.then(() => (Date.now() - began) / 1000);
  await vi.runAllTimersAsync();
  return { answer: await asking, seconds: await ended, requests };
}

test.each<[string, End[], object, number, boolean?]>([
  ['is sent once on a good line', [[1, answered]], answered, 1],
  [
    'is sent again if its first request gets lost without an error',
    [
      [99, answered],
      [1, answered],
    ],
    answered,
    9,
  ],
  [
    'waits for its second request if the first one fails first',
    [
      [10, lost],
      [4, answered],
    ],
    answered,
    12,
  ],
  [
    'takes a late answer to its first request',
    [
      [10, answered],
      [99, answered],
    ],
    answered,
    10,
  ],
  [
    'waits for its first request if the server fails with the second one',
    [
      [12, answered],
      [1, overloaded],
    ],
    answered,
    12,
  ],
  [
    'is not repeated after a refusal',
    [
      [9, refused],
      [99, answered],
    ],
    refused,
    9,
  ],
  [
    'fails after a minute',
    [
      [99, answered],
      [99, answered],
    ],
    lost,
    60,
  ],
  ['is given up after some seconds if it is no longer wanted', [[99, answered]], lost, 8, false],
])('a question %s', async (_case, ends, answer, seconds, is_wanted = true) => {
  const asked = await ask({} as Connection, ends, () => is_wanted);
  expect(asked).toEqual({ answer, seconds, requests: ends.length });
});

// The first question is repeated after 8 seconds and answered after 20, which raises the wait to
// 1.5 * 20 = 30 seconds. The next answers come within that, so no second request goes out.
test('a slow server gets only its first question twice', async () => {
  const connection = {} as Connection;
  const ends: End[] = [
    [20, answered],
    [20, answered],
  ];
  const counts: number[] = [];
  for (let question = 0; question < 3; question++) counts.push((await ask(connection, ends)).requests);
  expect(counts).toEqual([2, 1, 1]);
});
