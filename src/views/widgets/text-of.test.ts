import { expect, test } from 'vitest';
import { masked } from '../../../core/fields/field/field';
import { plain_screen } from '../../../core/records/testing';
import { text_of } from './text-of';

const days = { name: 'days', type: 'multi_selection', selection_options: 'mon:Monday\nfri:Friday' };

test.each([[['mon', 'fri']], ['["mon","fri"]']])('choices are read with a space between them: %j', value => {
  const { screen, data } = plain_screen({ fields: [days] });
  const record = data.addRecord({ values: { id: 3, days: value } });
  expect(text_of(screen.fields[0]!, record)).toBe('Monday, Friday');
});

test.each([
  ['selection', 'a', { selection_options: 'a:Open' }],
  ['date', '2026-03-10', {}],
  ['many2one', 1, {}],
])('a hidden %s is not written out', (type, value, more) => {
  const { screen, data } = plain_screen({ fields: [{ name: 'it', type, hide_value: true, ...more }] });
  const record = data.addRecord({ values: { id: 3, it: value, 'it.': { id: 1, rec_name: 'Ana' } } });
  expect(text_of(screen.fields[0]!, record)).toBe(masked);
  expect(text_of(screen.fields[0]!, data.addRecord({ values: { id: 4 } }))).toBe('');
});
