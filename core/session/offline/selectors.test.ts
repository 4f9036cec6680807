import { expect, test } from 'vitest';
import { clause_selector, compile } from './selectors';

test.each([
  ['in', 'open', true],
  ['in', ['open', 'done'], true],
  ['not in', 'open', false],
  ['not in', ['done'], true],
])('searches a field of unknown type with %s %o', (operator, value, fits) => {
  expect(compile(clause_selector(['state', operator, value], false))({ id: 1, state: 'open' })).toBe(fits);
});
