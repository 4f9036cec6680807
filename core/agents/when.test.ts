/*
 * Checks how the time and the day of a message are worded, counted back from the start of March 9,
 * 2026, which plays today.
 */
import { expect, test } from 'vitest';
import type { Connection } from '../session/connection/connection';
import { Locale } from '../session/language/locale';
import { day_text, start_of_day, time_text } from './when';

const locale = (values: object) => new Locale({} as Connection, values);
/**
 * Months count from zero, so 2 is March, and the minutes are fixed: at(9, 15) is 15:05 on March 9.
 */
const at = (day: number, hour: number) => new Date(2026, 2, day, hour, 5).getTime();

// The 8th is one day back and gets a weekday; the 2nd is exactly seven days back and gets the
// date.
test.each([
  ['%H:%M:%S', 9, '15:05'],
  ['%I:%M:%S %p', 9, '03:05 PM'],
  ['', 9, '15:05'],
  ['%H:%M', 8, 'Sun 15:05'],
  ['%H:%M', 2, '02/03/2026 15:05'],
])('shows the time of a message in the format "%s", of the %ith as %s', (time_format, day, shown) => {
  const english = locale({ lang: 'en', date_format: '%d/%m/%Y', time_format });
  expect(time_text(english, at(day, 15), start_of_day(at(9, 18)))).toBe(shown);
});

test.each([
  ['en', 9, 'Today'],
  ['en', 8, 'Yesterday'],
  ['en', 7, 'Saturday, March 7, 2026'],
  ['es', 7, 'sábado, 7 de marzo de 2026'],
])('names the day of a message in "%s": %i is %s', (lang, day, shown) => {
  // In some countries, the clocks change on the 8th.
  expect(day_text(locale({ lang }), at(day, 23), start_of_day(at(9, 1)))).toBe(shown);
});
