/*
 * Checks which menu nodes count as headings: categories with nothing but categories below them, at
 * whatever depth.
 */
import { expect, test } from 'vitest';
import { isHeading, type MenuNode } from './menu-nodes';

/**
 * Without an argument, `childs` stays undefined, which `isHeading` must treat like an empty list.
 */
const category = (childs?: MenuNode[]): MenuNode => ({ type: 'category', id: 1, name: 'Sales', childs });

test.each([
  ['without children', category(), true],
  ['holding only empty categories', category([category([category([])])]), true],
  ['with an entry far below', category([category([category([7])])]), false],
  ['with a missing child', category([null]), false],
  ['with records', category([{ type: 'child_records' }]), false],
  ['that is an entry', 7, false],
])('tells a heading from a category %s', (_case, node, heading) => {
  expect(isHeading(node)).toBe(heading);
});
