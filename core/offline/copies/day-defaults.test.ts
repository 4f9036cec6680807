import { afterEach, expect, test, vi } from 'vitest';
import { day_defaults, present_values } from './day-defaults';

afterEach(() => void vi.useRealTimers());

test.each([
  ['a start that is now, but not its end in three hours', [15, 41], [11, 5]],
  ['a start at a time of the day', [9, 0], [9, 0]],
])('a record made offline gets its day, and no other default than %s', (_case, offered_at, wanted) => {
  vi.setSystemTime(new Date(2026, 2, 10, 15, 40));
  const utc = (hour: number, minute = 0) =>
    new Date(2026, 2, 10, hour, minute).toISOString().slice(0, 19).replace('T', ' ');
  const offered = {
    date: '2026-03-10',
    due: '2026-03-17',
    start: utc(offered_at[0]!, offered_at[1]),
    ...(offered_at[0] === 15 && { end: utc(18, 41) }),
    number: 'S-0007',
    quantity: 1,
    note: null,
  };
  const known = day_defaults([offered]);
  vi.setSystemTime(new Date(2026, 2, 12, 11, 5));
  const values = present_values(known);
  expect(Object.keys(values).sort()).toEqual(['date', 'start']);
  expect(values.date).toBe('2026-03-12');
  const start = new Date(`${String(values.start).replace(' ', 'T')}Z`);
  expect(start).toEqual(new Date(2026, 2, 12, wanted[0], wanted[1]));
});

test.each([undefined, [], [null], { error: 'No access' }])('finds nothing in %j', answer => {
  expect(day_defaults(answer)).toEqual({});
});
