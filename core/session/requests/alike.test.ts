/*
 * Checks `is_same_value` with its default rounding of 0.006: each row holds a sent value, a stored
 * one and the expected verdict.
 */
import { expect, test } from 'vitest';
import { is_same_value } from './alike';

// 2.004 and 2 differ by 0.004 and pass, 12.51 and 12.5 by 0.01 and don't. '07' stays text, as
// neither side is a number.
test.each<[string, unknown, unknown, boolean]>([
  ['nothing, which servers write in several ways', false, null, true],
  ['nothing in a list', [], undefined, true],
  ['a rounded number', 2.004, 2, true],
  ['a number as text', 12.5, '12.50', true],
  ['a trimmed text', 'Pump ', 'Pump', true],
  ['a link with its name', 3, { id: 3, rec_name: 'Pump' }, true],
  ['a price that was corrected by one cent', 12.51, 12.5, false],
  ['a code with a leading zero', '07', '7', false],
  ['a value and nothing', 'Pump', null, false],
  ['other links', [1, 2], [{ id: 1 }, { id: 3 }], false],
  ['other settings', { colour: 'red' }, { colour: 'blue' }, false],
])('compares %s', (_case, sent, stored, is_same) => {
  expect(is_same_value(sent, stored)).toBe(is_same);
});
