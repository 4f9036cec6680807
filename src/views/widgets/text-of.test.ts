import { expect, test } from 'vitest';
import { plain_screen } from '../../../core/records/testing';
import { text_of } from './text-of';

const days = { name: 'days', type: 'multi_selection', selection_options: 'mon:Monday\nfri:Friday' };

test.each([[['mon', 'fri']], ['["mon","fri"]']])('choices are read with a space between them: %j', value => {
  const { screen, data } = plain_screen({ fields: [days] });
  const record = data.addRecord({ values: { id: 3, days: value } });
  expect(text_of(screen.fields[0]!, record)).toBe('Monday, Friday');
});
