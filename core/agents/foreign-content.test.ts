/*
 * Feeds oversized, deeply nested and wrongly typed content to the functions that prepare it for
 * display. The Markdown tests limit parsing time and depth and check where long texts are cut. The
 * others pass malformed rows, rooms and plans, and expect bad parts to go while sound ones stay.
 */
import { expect, test } from 'vitest';
import { beginning_of, read_markdown, shown_at_once } from './markdown';
import { read_entries, read_rooms } from './reading';
import { collectPlanRefs } from './sessions';
import { groupChatEntries, groupTurnActivity } from './transcript';

/**
 * Children are taken from `items` before `tokens`. A paragraph holding one plain text token has
 * depth 2, and an empty list has depth 0.
 */
const depth = (tokens: any[] = []): number =>
  tokens.reduce((deepest, { tokens, items }) => Math.max(deepest, 1 + depth(items ?? tokens)), 0);

test.each([
  ['quotes', '> '.repeat(5000)],
  ['lists', '- '.repeat(5000)],
  [
    'lists by their indent',
    Array.from({ length: 2000 }, (_, level) => `${' '.repeat(level * 2)}- x`).join('\n'),
  ],
  ['emphases', '*a **b '.repeat(5000) + 'b** a*'.repeat(5000)],
  ['brackets', '['.repeat(50_000)],
  ['links', '[a]('.repeat(20_000)],
])('thousands of nested %s are parsed quickly, into few levels', (_kind, text) => {
  const begun = process.cpuUsage();
  const tokens = read_markdown(beginning_of(text, shown_at_once));
  expect(depth(tokens)).toBeLessThan(40);
  // `cpuUsage` counts microseconds, so the limit is one second. It is CPU time of this process, so
  // waiting for other programs doesn't count.
  expect(process.cpuUsage(begun).user).toBeLessThan(1e6);
});

test.each(['1(**', '*a_', '1(_'])('thousands of unclosed emphases (%s) are parsed quickly', part => {
  const text = part.repeat(5000);
  const begun = process.cpuUsage();
  const tokens = read_markdown(`**first**\n\n${text.slice(0, shown_at_once)}`);
  expect(process.cpuUsage(begun).user).toBeLessThan(5e5);
  // The bold first paragraph must still be recognised, so giving up on all formatting would not
  // pass.
  expect(tokens[0]).toMatchObject({ tokens: [{ type: 'strong' }] });
});

test('a table with millions of cells stays plain text', () => {
  const read = (columns: number, rows: number) =>
    read_markdown(`${'|a'.repeat(columns)}|\n${'|-'.repeat(columns)}|\n${'|\n'.repeat(rows)}`)[0]!.type;
  // Short rows are filled up to the width of the header, so under 10,000 characters would give
  // 1600 × 1700 = 2,720,000 cells.
  expect([read(4, 20), read(1600, 1700)]).toEqual(['table', 'paragraph']);
});

test('a long text is cut between lines or words, and never within an emoji', () => {
  const lines = 'A line of words\n'.repeat(100);
  expect(lines.startsWith(`${beginning_of(lines, 900)}\n`)).toBe(true);
  // An emoji takes two UTF-16 units. A limit of 901 would split the 451st, so 450 emojis (900
  // units) remain.
  expect(beginning_of('😀'.repeat(1000), 901)).toBe('😀'.repeat(450));
  expect(beginning_of('short', 900)).toBe('short');
});

test('rows with wrong types from agents and people are made safe to draw', () => {
  const option = { id: 1, label: 'Yes' };
  const sound = { id: 'a', role: 'assistant', content_type: 'hitl_question', options: [option] };
  const entries: any[] = read_entries([
    null,
    'text',
    { id: 7, content: { html: 1 }, summary: [1], attachment_name: {} },
    {
      id: 'q',
      content_type: 'hitl_question',
      options: 'no list',
      questions: [null, { question: {}, options: [null] }],
    },
    { id: 't', type: 'feedback', tool: { name: 1 }, thought: 5 },
    sound,
  ] as any[]);
  expect(entries.map(({ id }) => id)).toEqual(['7', 'q', 't', 'a']);
  // The numeric id became a string, and the fields with wrong types are gone.
  expect(entries[0]).toEqual({ id: '7' });
  expect(entries[1]).toMatchObject({ questions: [{ options: [] }] });
  // `toBe` demands the same object, so a sound option must be passed on uncopied.
  expect(entries[3].options[0]).toBe(option);
  expect(groupTurnActivity(groupChatEntries(entries))).toHaveLength(4);

  const rooms = [
    null,
    { name: 'No room' },
    { uuid: 'r', name: {}, participants: [null, { id: 1, name: 'Ana' }] },
  ];
  expect(read_rooms(rooms)).toEqual([{ uuid: 'r', participants: [{ id: 1, name: 'Ana' }] }]);
});

test('plans with wrong types from agents are made safe to draw', () => {
  const entries: any[] = [{ plan_id: 2, plan_summary: { title: { html: 1 }, number: [1] } }];
  const plans: any[] = [null, 'text', { plan_id: 1, name: {}, status: 'draft' }];
  // The unusable number of plan 2 is replaced by its `plan_id`.
  expect(collectPlanRefs(entries, plans)).toMatchObject([
    { plan_id: 1, name: null, status: 'draft' },
    { plan_id: 2, name: null, number: 2 },
  ]);
  expect(collectPlanRefs([], {} as any)).toEqual([]);
});
