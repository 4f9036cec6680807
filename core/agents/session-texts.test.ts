/*
 * Checks the texts about sessions at the edges where their wording changes, and the reading of
 * times with and without a zone. Relative times need a known present, so the first test freezes
 * the clock and the last one measures from the real one.
 */
import { expect, test, vi } from 'vitest';
import { time_of } from './clock';
import { boundLabel, deleteConfirmMessage, formatRelative } from './session-texts';
import { isSessionRunStale } from './sessions';

// The pairs lie on both sides of a limit: 59 seconds is still 'just now' and 60 is '1m ago'; one
// second short of seven days is '6d ago', and the full seven give a date.
test.each([
  ['', ''],
  ['no time', ''],
  ['2026-03-10T12:00:05Z', 'just now'],
  ['2026-03-10T11:59:01Z', 'just now'],
  ['2026-03-10T11:59:00Z', '1m ago'],
  ['2026-03-10T09:00:01Z', '2h ago'],
  ['2026-03-03T12:00:01Z', '6d ago'],
  ['2026-03-03T12:00:00Z', new Date('2026-03-03T12:00:00Z').toLocaleDateString()],
])('how long ago: %s', (time, text) => {
  vi.useFakeTimers({ now: Date.parse('2026-03-10T12:00:00Z') });
  expect(formatRelative(time)).toBe(text);
  vi.useRealTimers();
});

test('names what a session is bound to, and warns of tasks that its deletion cancels', () => {
  expect([
    boundLabel(null),
    boundLabel({}),
    boundLabel({ bound_model: 'sale' }),
    boundLabel({ bound_model: 'sale', bound_record_id: 3 }),
  ]).toEqual(['', 'General', 'sale', 'sale #3']);
  const tasks = (...all: string[]) => ({ background_tasks: all.map(status => ({ uuid: status, status })) });
  // Of the three tasks, the queued one alone is counted.
  expect(deleteConfirmMessage(tasks('queued', 'done', 'failed'))).toBe(
    'Delete this session permanently? It has 1 background task(s) running or waiting; deleting it will cancel them.',
  );
  expect(deleteConfirmMessage(tasks('done'))).toBe('Delete this session permanently?');
});

test('a time without a zone is read as UTC', () => {
  const zone = process.env.TZ;
  // New York is behind UTC, so a time wrongly read as local would lie hours ahead and give 'just
  // now'.
  process.env.TZ = 'America/New_York';
  const moment = new Date(Date.now() - 60_000).toISOString();
  for (const last_activity_at of [
    moment,
    moment.slice(0, -1),
    moment.slice(0, 19),
    moment.replace('Z', '456'),
    moment.slice(0, 19).replace('T', ' '),
  ]) {
    expect(formatRelative(last_activity_at)).toBe('1m ago');
    expect(isSessionRunStale({ uuid: 'a', runtime_status: 'running', last_activity_at })).toBe(false);
  }
  expect(time_of('2026-03-10T10:00:00+02:00')).toBe(Date.UTC(2026, 2, 10, 8));
  process.env.TZ = zone;
});
