/*
 * Checks two steps of finding mentions. `buildMentions` turns a text and the chosen names into
 * ids, leaving unmatched names in `typed`; `meant_by` then settles which person or agent such a
 * typed name means. Both run on fixed lists, without a server.
 */
import { expect, test } from 'vitest';
import { buildMentions, meant_by } from './mentions';

/**
 * The user Ana and the agent Stock share id 1, so ids must stay apart by type.
 */
const chosen = [
  { type: 'user', id: 1, label: 'Ana' },
  { type: 'agent', id: 1, label: 'Stock' },
  { type: 'user', id: 2, label: 'Ana Weller' },
  { type: 'user', id: 3, label: 'eva@example.com' },
] as const;

test.each([
  ['chosen people and agents', '@Ana and @Stock', { users: [1], agents: [1] }],
  ['the longer of two names', 'Ask @ana weller, please', { users: [2], agents: [] }],
  ['somebody without a name', 'Hi,@eva@example.com', { users: [3], agents: [] }],
  ['nobody in a mail address', 'Write to ben@example.com', { users: [], agents: [] }],
  [
    'names that were only typed',
    'Hi @Stocks, hi @Ben',
    { users: [], agents: [], typed: ['Stocks, hi @Ben', 'Ben'] },
  ],
])('finds %s', (_case, text, found) => expect(buildMentions(text, chosen)).toEqual(found));

/**
 * Ids are unique across both types here, because the test below finds the label by id alone.
 */
const everybody = [
  { type: 'agent', id: 7, label: 'Stock' },
  { type: 'user', id: 1, label: 'Ana Weller' },
  { type: 'user', id: 2, label: 'Ana Torres' },
  { type: 'user', id: 3, label: 'Ben Tanaka' },
  { type: 'user', id: 4, label: 'Ben Okoro' },
  { type: 'user', id: 5, label: 'Eva Lind' },
  { type: 'user', id: 6, label: 'Eva' },
] as const;

// "Ana" means Ana Torres, since Ana Weller is the reader and only her full name finds her.
test.each([
  ['the only colleague of that name', 'ana, look', [], 'Ana Torres'],
  ['the one in the room', "Ben's van", [1, 4], 'Ben Okoro'],
  ['nobody if two have the name', 'Ben', [], undefined],
  ['nobody if two of them are in the room', 'Ben', [3, 4], undefined],
  ['the full name', 'Ben Tanaka', [4], 'Ben Tanaka'],
  ['the user, by the full name', 'Ana Weller', [2], 'Ana Weller'],
  ['somebody without a last name', 'Eva', [5], 'Eva'],
  ['an agent', 'stock!', [], 'Stock'],
  ['nobody by the beginning of a name', 'An', [], undefined],
  ['nobody outside the room who only has the same first name', 'Ana Moreno, look', [3], undefined],
  ['the one in the room, before a word with a capital', 'Ana Could you look?', [2], 'Ana Torres'],
  ['the only colleague, before "I"', 'Ana I have it', [], 'Ana Torres'],
])('a typed name means %s', (_case, text, in_room, label) => {
  const meant = meant_by(text, everybody, in_room, 1);
  // A match by first name carries a shortened label, "Ben" for Ben Okoro, so the full one is
  // looked up.
  expect(everybody.find(({ id }) => id === meant?.id)?.label).toBe(label);
});
