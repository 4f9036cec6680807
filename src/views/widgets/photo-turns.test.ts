/*
 * Queues twelve loads of 5 seconds, 60 in total, on fake timers: each stays below the 20-second
 * turn, so no two may overlap.
 */
import { expect, test, vi } from 'vitest';
import { in_turn } from './photo-turns';

test('loads photos one after another, even if all together take a minute', async () => {
  vi.useFakeTimers();
  let running = 0;
  let most = 0;
  const load = async () => {
    most = Math.max(most, ++running);
    await new Promise(resolve => setTimeout(resolve, 5000));
    running--;
  };
  const all = Array.from({ length: 12 }, () => in_turn(() => true, load));
  await vi.runAllTimersAsync();
  await Promise.all(all);
  expect(most).toBe(1);
});
