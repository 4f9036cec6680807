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

test.each([
  ['a%', true],
  ['%c', true],
  ['a%b%c', true],
  ['a%a%c', false],
  ['%a', false],
  ['b%', false],
  ['%%%%%x', false],
])('searches a long text for the pattern %s at once', (wanted, fits) => {
  const name = `a${'b'.repeat(400)}c`;
  expect(compile(clause_selector(['name', 'like', wanted], false))({ id: 1, name })).toBe(fits);
});
