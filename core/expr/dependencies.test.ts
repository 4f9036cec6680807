/*
 * Checks `outdated_by` on a small chain of fields, in which `total` depends on `net` and `net` on
 * `price`. The names differ in case on purpose, because matching must ignore it.
 */
import { expect, test } from 'vitest';
import { outdated_by } from './dependencies';

const fields = [
  { name: 'total', formula_dependencies: ['lines', 'Net'] },
  { name: 'net', formula_dependencies: ['quantity', 'price'] },
  { name: 'quantity', formula_dependencies: [] },
];
test.each([
  ['nothing depends on it', ['note', 'total'], []],
  ['a list', ['lines'], ['total']],
  ['a value on which others depend in turn', ['Price'], ['net', 'total']],
  ['a script has set the total itself', ['price', 'total'], ['net']],
])('tells which computed values a change outdates: %s', (_case, changed, outdated) => {
  expect(outdated_by(fields, changed)).toEqual(outdated);
});
