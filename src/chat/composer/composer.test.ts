/*
 * Checks the composer's pure helpers without drawing anything: where the caret is after a change,
 * which name is being typed after an "@", and which question or approval waits for the user. The
 * last part runs the same entries through the rules for a session with one user and for a room.
 */
import { expect, test } from 'vitest';
import type { ConversationEntry } from '../../../core';
import { find_awaited } from './awaited';
import { caret_after, mention_query } from './mentions';

// The caret is derived from the two texts alone. From "a c" to "a bc" the new letter ends at 3;
// from "abcd" to "acd" the gap is at 1.
test.each([
  ['typing at the end', 'ab', 'abc', 3],
  ['the same letter again', '@a', '@aa', 3],
  ['typing in between', 'a c', 'a bc', 3],
  ['deleting in between', 'abcd', 'acd', 1],
  ['deleting at the end', '@an', '@a', 2],
  ['replacing all', 'abc', 'x', 1],
])('finds the caret after %s', (_case, before, now, caret) => expect(caret_after(before, now)).toBe(caret));

// An empty string means that a mention has begun without a letter yet; `undefined` means that
// there is none, as in a mail address or after a space.
test.each([
  ['@', ''],
  ['ask @an', 'an'],
  ['@Begoñ', 'Begoñ'],
  ['mail@an', undefined],
  ['@ana ', undefined],
])('finds the name that is being typed in "%s"', (text, query) => expect(mention_query(text)).toBe(query));

const said = { role: 'assistant', content: 'x', content_type: 'md' };
const approval = { role: 'assistant', content: 'x', content_type: 'hitl_approval', status: 'pending' };
/**
 * It has no status, and the cases below count it as pending.
 */
const question = { role: 'assistant', content: 'x', content_type: 'hitl_question' };
/**
 * Without a role and content, it is passed over in the search for what ends an approval.
 */
const work = { type: 'feedback', tool: 'a' } as const;

test.each<[string, ConversationEntry[], boolean, boolean]>([
  ['an approval', [said, approval], false, true],
  ['an approval before more work', [approval, work], false, true],
  ['a settled approval', [approval, { ...approval, status: 'done' }], false, false],
  ['a message after the approval', [approval, said], false, false],
  ['a question', [approval, question], true, false],
  ['an answered question', [approval, { ...question, status: 'done' }], false, false],
])('finds what waits for the user: %s', (_case, entries, asks, approves) => {
  const awaited = find_awaited({ capabilities: { hitl: true } as never, entries });
  expect([awaited.question, !!awaited.approval]).toEqual([asks, approves]);
});

/**
 * `mentions` is what makes `find_awaited` treat the conversation as a room.
 */
const room = { hitl: true, mentions: true } as never;

test('a question of an agent does not lock the composer of a room', () => {
  expect(find_awaited({ capabilities: room, entries: [question] }).question).toBe(false);
});

test.each<[string, ConversationEntry[], boolean]>([
  ['while people talk', [{ ...said, kind: 'human' }], true],
  ['until an agent says more', [{ ...said, kind: 'agent' }], false],
  ['until an agent asks something else', [question], false],
])('an approval in a room waits for a text %s', (_case, later, waits) => {
  const { approval: awaited } = find_awaited({ capabilities: room, entries: [approval, ...later] });
  expect(!!awaited).toBe(waits);
});
