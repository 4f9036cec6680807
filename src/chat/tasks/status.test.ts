/*
 * Checks the English texts that come out when no translator is passed, and the labels chosen for a
 * task's state.
 */
import { expect, test } from 'vitest';
import { statusMeta, taskStatusMeta, tasksSummary } from './status';

const task = (status: string, more = {}) => ({ uuid: status, status, ...more });

test('sums up the background tasks in one line', () => {
  // The finished task drops out, which leaves 3 active. The one in 'waiting_parent' is among these
  // 3 and is also counted separately.
  const tasks = ['running', 'running', 'waiting_parent', 'done'].map(status => task(status));
  expect(tasksSummary(tasks)).toBe('3 active · 1 waiting for the agent');
  expect(tasksSummary([task('done'), task('failed')])).toBe('2 finished');
});

test('finds the label for the state of a task', () => {
  expect(taskStatusMeta(task('running', { cancel_reason: 'user' }))?.label).toBe('Stopping…');
  expect(taskStatusMeta(task('running'))?.label).toBe('Running');
  expect(statusMeta('odd')).toEqual({ label: 'odd', tone: 'neutral' });
  expect(statusMeta('')).toBeNull();
});
