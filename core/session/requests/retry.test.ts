/*
 * Runs `Retry` on fake timers and measures, in seconds, how long each attempt waits.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Retry } from './retry';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test.each([
  [
    'each failure doubles the pause, up to the longest one',
    [undefined, undefined, undefined, undefined],
    [3, 6, 12, 20],
  ],
  ['photos that fail once each are tried again soon', [1, 1, 1, 2], [3, 3, 3, 6]],
])('%s', async (_case, failures, pauses) => {
  const retry = new Retry(20_000);
  const found: number[] = [];
  for (const count of failures) {
    const began = Date.now();
    // An undefined count selects the default, one more than the last. The fourth pause would be 24
    // seconds, but the limit makes it 20.
    retry.later(() => found.push((Date.now() - began) / 1000), count);
    await vi.runAllTimersAsync();
  }
  expect(found).toEqual(pauses);
});
