/*
 * Covers route parameters from an address, from the app, and none at all.
 */
import { expect, test } from 'vitest';
import { search_state } from './search-state';

test('reads the filter and the chat from the address of a record', () => {
  // All values are texts, so they are parsed: `id` becomes a number, `code` stays text.
  expect(search_state({ id: '=;12', code: '=;12', _chat: 'room-1' })).toMatchObject({
    current_search: [
      ['id', '=', 12],
      ['code', '=', '12'],
    ],
    chat_session: 'room-1',
  });
});

test('keeps search parameters of the app as they are, and shows everything without any', () => {
  const state = { current_search: [['id', '=', 12]], action_id: 4 };
  // `toBe` demands the same object, not a copy.
  expect(search_state(state)).toBe(state);
  expect(search_state(undefined)).toEqual({ current_search: [], action_params: [] });
});
