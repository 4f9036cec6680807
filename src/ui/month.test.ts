/*
 * Checks the calendar's date arithmetic and the reading of typed times, with local dates as the
 * app uses them.
 */
import { expect, test } from 'vitest';
import { add_months, month_weeks, read_clock } from './month';

const text = (date: Date) => `${date.getMonth() + 1}/${date.getDate()}`;

// Expected are the first day, the last day and the number of weeks. March 1, 2026 is a Sunday: in
// weeks from Monday, 6 days come before it, and 6 + 31 = 37 days need 6 weeks.
test.each([
  ['a month of exactly four weeks', 2026, 2, 0, ['2/1', '2/28', 4]],
  ['the same month, with weeks from Monday', 2026, 2, 1, ['1/26', '3/1', 5]],
  ['six weeks over the end of a year', 2025, 12, 3, ['11/26', '1/6', 6]],
  ['a month in which the clocks change', 2026, 3, 1, ['2/23', '4/5', 6]],
])('the calendar shows whole weeks: %s', (_case, year, month, week_start, expected) => {
  const weeks = month_weeks(new Date(year, month - 1, 15), week_start);
  expect([text(weeks[0]![0]!), text(weeks.at(-1)!.at(-1)!), weeks.length]).toEqual(expected);
});

test('moving by months keeps the day, or takes the last one of a shorter month', () => {
  expect(text(add_months(new Date(2026, 0, 31), 1))).toBe('2/28');
  expect(text(add_months(new Date(2026, 0, 31), -2))).toBe('11/30');
});

test.each([
  ['7:05', [7, 5]],
  ['0705', [7, 5]],
  ['23.59', [23, 59]],
  ['7', [7, 0]],
  ['24:00', undefined],
  ['7:60', undefined],
  ['', undefined],
])('reads a time of day: %j', (typed, expected) => {
  expect(read_clock(typed)).toEqual(expected);
});
