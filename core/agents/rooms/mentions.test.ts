import { expect, test } from 'vitest';
import { buildMentions } from './mentions';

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
