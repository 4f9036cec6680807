/*
 * Checks the text that `text_of` gives for records built on a plain screen: the spacing between
 * several choices, and the mask that replaces a hidden value.
 */
import { expect, test } from 'vitest';
import { masked } from '../../../core/fields/field/field';
import { plain_screen } from '../../../core/records/testing';
import { text_of } from './text-of';

const days = { name: 'days', type: 'multi_selection', selection_options: 'mon:Monday\nfri:Friday' };

// The same choices come once as an array and once as JSON text. The extra brackets are needed
// because `test.each` spreads an inner array over the arguments.
test.each([[['mon', 'fri']], ['["mon","fri"]']])(
  'joins several choices with a comma and a space: %j',
  value => {
    const { screen, data } = plain_screen({ fields: [days] });
    const record = data.addRecord({ values: { id: 3, days: value } });
    expect(text_of(screen.fields[0]!, record)).toBe('Monday, Friday');
  },
);

test.each([
  ['selection', 'a', { selection_options: 'a:Open' }],
  ['date', '2026-03-10', {}],
  ['many2one', 1, {}],
])('masks the value of a hidden %s field', (type, value, more) => {
  const { screen, data } = plain_screen({ fields: [{ name: 'it', type, hide_value: true, ...more }] });
  const record = data.addRecord({ values: { id: 3, it: value, 'it.': { id: 1, rec_name: 'Ana' } } });
  expect(text_of(screen.fields[0]!, record)).toBe(masked);
  // A record without a value gives empty text, not the mask.
  expect(text_of(screen.fields[0]!, data.addRecord({ values: { id: 4 } }))).toBe('');
});
