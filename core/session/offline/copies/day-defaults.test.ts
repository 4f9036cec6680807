import { afterEach, expect, test, vi } from 'vitest';
import { day_defaults, present_values } from './day-defaults';

afterEach(() => void vi.useRealTimers());

test('a record made offline gets the day and the time at which it is made, and no other default', () => {
  vi.setSystemTime(new Date(2026, 2, 10, 15, 40));
  const utc = (hour: number, minute = 0) =>
    new Date(2026, 2, 10, hour, minute).toISOString().slice(0, 19).replace('T', ' ');
  const offered = {
    date: '2026-03-10',
    due: '2026-03-17',
    begun: utc(15, 41),
    start: utc(9),
    number: 'S-0007',
    quantity: 1,
    note: null,
  };
  const known = day_defaults([offered]);
  vi.setSystemTime(new Date(2026, 2, 12, 11, 5));
  const values = present_values(known);
  expect(Object.keys(values).sort()).toEqual(['begun', 'date', 'start']);
  expect(values.date).toBe('2026-03-12');
  const local = (name: string) => new Date(`${String(values[name]).replace(' ', 'T')}Z`);
  expect([local('begun'), local('start')]).toEqual([new Date(2026, 2, 12, 11, 5), new Date(2026, 2, 12, 9)]);
});

test.each([undefined, [], [null], { error: 'No access' }])('finds nothing in %j', answer => {
  expect(day_defaults(answer)).toEqual({});
});
