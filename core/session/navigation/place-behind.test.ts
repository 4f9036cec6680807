/*
 * Checks where the next unseen record stands once the list has changed, with an array in place of
 * the server. The expected place is an index into the changed list: in `[2, 4, 5]` record 4 stands
 * at 1.
 */
import { expect, test } from 'vitest';
import { place_behind } from './place-behind';

test.each([
  ['nothing has changed', [1, 2, 3, 4, 5], 3],
  ['others have come to the top', [8, 9, 1, 2, 3, 4, 5], 5],
  ['some have left', [2, 4, 5], 1],
  ['all have left', [4, 5], 0],
  ['some have got a later date', [1, 4, 5, 2, 3], 1],
  ['all have got a later date', [4, 5, 1, 2, 3], 0],
  ['no others are left', [1, 2], 2],
])('finds the record behind the first three when %s', async (_case, list, place) => {
  const read = async (offset: number, limit: number) =>
    list.slice(offset, offset + limit).map(id => ({ id }));
  expect(await place_behind([1, 2, 3], 0, read)).toBe(place);
});
