/*
 * Checks the placing of items by measured heights, and the order in which they are read when each
 * gets a row.
 */
import { expect, test } from 'vitest';
import { in_reading_order, place } from './placement';

const item = (i: string, x: number, y: number, w: number) => ({ i, x, y, w, h: 1 });

// In the first case d goes below c, at 70 + 40 = 110, while b reaches 70 + 100 = 170, the height
// of the grid.
test.each([
  [
    'an item is placed below the lowest one above it that shares a column',
    2,
    [item('a', 0, 0, 2), item('b', 0, 1, 1), item('c', 1, 1, 1), item('d', 1, 2, 1)],
    { a: 70, b: 100, c: 40, d: 50 },
    { a: 0, b: 70, c: 70, d: 110 },
    170,
  ],
  [
    'items of a row for twelve columns are stacked on two',
    2,
    [item('a', 0, 0, 12), item('b', 0, 1, 4), item('c', 4, 1, 4), item('d', 8, 1, 4)],
    { a: 60, b: 60, c: 60, d: 60 },
    { a: 0, b: 60, c: 120, d: 180 },
    240,
  ],
  ['an empty item takes no room', 2, [item('a', 0, 0, 2), item('b', 0, 1, 2)], { b: 60 }, { a: 0, b: 0 }, 60],
])('%s', (_case, cols, items, heights, tops, height) => {
  const placement = place(items, key => (heights as { [name: string]: number })[key] ?? 0, cols);
  expect(Object.fromEntries(placement.tops)).toEqual(tops);
  expect(placement.height).toBe(height);
});

test('fields side by side stay together when each gets a row, though one had a high field above it', () => {
  const photo = { ...item('photo', 0, 0, 1), h: 3 };
  const items = [photo, item('name', 1, 0, 1), item('to', 1, 1, 1), item('from', 0, 3, 1)];
  // With every height taken as 1, photo and name start at 0, from and to at 1. So from comes
  // before to by its column, despite its larger y.
  expect(in_reading_order(items, 2).map(({ i }) => i)).toEqual(['photo', 'name', 'from', 'to']);
});
