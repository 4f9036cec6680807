/*
 * Checks which routes get their id behind the name.
 */
import { expect, test } from 'vitest';
import { screen_names } from './screen-names';

test('every route has a drawer screen of its own', () => {
  const routes = [
    { id: 1, name: 'Sales', type: 'list' },
    { id: 2, name: 'Status', type: 'list' },
    { id: 3, name: 'Sales', type: 'form' },
    { id: 4, name: 'Sales 3', type: 'form' },
  ];
  // Route 3 has already become "Sales 3", so route 4 needs its id too.
  expect([...screen_names(routes).values()]).toEqual(['Sales', 'Status 2', 'Sales 3', 'Sales 3 4']);
});
