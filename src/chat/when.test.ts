/*
 * Checks the time and the day shown with a message, for several time formats and two languages.
 */
import { expect, test } from 'vitest';
import type { Connection } from '../../core';
import { Locale } from '../../core/session/language/locale';
import { day_text, time_text } from './when';

const locale = (values: object) => new Locale({} as Connection, values);
/**
 * Months count from 0, so 2 is March. Each time is five minutes past the hour.
 */
const at = (day: number, hour: number) => new Date(2026, 2, day, hour, 5).getTime();

test.each([
  ['%H:%M:%S', '15:05'],
  ['%I:%M:%S %p', '03:05 PM'],
  ['%H:%M', '15:05'],
  ['', '15:05'],
])('shows the time of a message in the format "%s" as %s', (time_format, shown) => {
  expect(time_text(locale({ lang: 'en', time_format }), at(3, 15))).toBe(shown);
});

// It is 01:05 on the 9th here, so 23:05 on the 8th is "Yesterday" after only two hours.
test.each([
  ['en', 9, 'Today'],
  ['en', 8, 'Yesterday'],
  ['en', 7, 'Saturday, March 7, 2026'],
  ['es', 7, 'sábado, 7 de marzo de 2026'],
])('names the day of a message in "%s": %s', (lang, day, shown) => {
  // In some countries, the clocks change on the 8th.
  expect(day_text(locale({ lang }), at(day, 23), at(9, 1))).toBe(shown);
});
