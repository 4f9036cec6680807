/*
 * Checks the pure text functions behind the activity views: summaries, tool names, step states,
 * teammate lines and clipboard text. The cases sit mostly at the edges, such as empty names,
 * missing values and the exact length at which a result is cut.
 */
import { expect, test } from 'vitest';
import { summarizeDelegationActivity } from '../../../core/agents/delegation';
import {
  args_text,
  group_copy_text,
  rawContentDiffersFromSummary,
  result_text,
  row_copy_text,
} from './call-text';
import {
  activitySummaryText,
  delegationHeaderText,
  delegationLiveLine,
  stepState,
  tool_names,
  toolPreview,
} from './texts';

/**
 * The default also applies to an explicit undefined, so `call('b', undefined)` is a completed
 * call.
 */
const call = (tool: string, status = 'completed') => ({ type: 'feedback' as const, tool, status });

test('sums up a finished turn in one line', () => {
  expect(activitySummaryText({ tool_count: 3, subagent_count: 1 }, '2m 5s')).toBe(
    '3 steps · 1 subagent · 2m 5s',
  );
  // A count of one takes the singular, while zero subagents and a null duration leave no part
  // behind.
  expect(activitySummaryText({ tool_count: 1, subagent_count: 0 }, null)).toBe('1 step');
  expect(activitySummaryText()).toBe('0 steps');
});

test('lists the first tool names, counts the others and skips empty ones', () => {
  // Five of the six names count, as the empty one is dropped first: 5 - 3 leaves "+2", and 5 - 4
  // leaves "+1 more".
  const calls = ['a', 'b', '', 'c', 'd', 'e'].map(name => call(name));
  expect(toolPreview(calls)).toBe('a · b · c · +2');
  expect(tool_names(calls, 4, ' more')).toBe('a · b · c · d · +1 more');
  expect(toolPreview([call('')])).toBe('');
});

test('a step is running while one of its calls runs, even after a failed call', () => {
  expect(stepState({ tools: [call('a', 'error'), call('b', 'ongoing')] })).toBe('running');
  expect(stepState({ tools: [call('a', 'error'), call('b')] })).toBe('error');
  expect(stepState({ tools: [] })).toBe('done');
});

test("describes a teammate's progress", () => {
  // The error wins over `isDone`, and the empty name falls back to "teammate", hence the doubled
  // word.
  expect(delegationHeaderText('', { isDone: true, isError: true })).toBe('Teammate teammate failed');
  // In a replacement string `$&` would stand for the matched text, so this name shows that names
  // are inserted literally.
  expect(delegationHeaderText('$&', {})).toBe('Working with teammate $&…');
  const idle = summarizeDelegationActivity(undefined);
  expect(delegationLiveLine(idle)).toBeNull();
  expect(delegationLiveLine({ ...idle, steps: 2, current_tool: 'b', last_tool: 'b' })).toBe(
    'Now: b · 2 steps',
  );
  expect(delegationLiveLine({ ...idle, steps: 2, last_tool: 'b' })).toBe('Last: b · 2 steps');
});

test('cuts long results, and shows 0 and false', () => {
  // Exactly 2000 characters pass unchanged; one more brings the cut and the ellipsis on a line of
  // its own.
  expect(result_text('x'.repeat(2000))).toHaveLength(2000);
  expect(result_text('x'.repeat(2001))).toBe(`${'x'.repeat(2000)}\n…`);
  expect([0, false, '', null, undefined].map(result_text)).toEqual(['0', 'false', '', '', '']);
  expect([{}, 'text', null].map(args_text)).toEqual(['{}', '', '']);
});

test('leaves out the line of tools if the thought names them', () => {
  expect(rawContentDiffersFromSummary('Calling: a, b', 'a, b')).toBe(false);
  expect(rawContentDiffersFromSummary('Let me see', 'a, b')).toBe(true);
  expect(rawContentDiffersFromSummary(null, 'a')).toBe(true);
  expect(rawContentDiffersFromSummary('x', '')).toBe(false);
});

test('copies a step with its thought, arguments and result', () => {
  // The result is 0 so that the row's copy proves a falsy result isn't lost.
  const row = {
    ...call('read'),
    thought: 'Let me see',
    tool_calls_summary: 'read',
    args: { id: 1 },
    result: 0,
  };
  expect(row_copy_text(row)).toBe(
    'Let me see\n\nTools: read\n\nread [completed]\n\nArgs:\n{\n  "id": 1\n}\n\nResult:\n0',
  );
  // A group takes its thought from `thought_entry`, which is null here, so the row's own thought
  // and tool summary don't appear.
  expect(group_copy_text({ thought_entry: null, tools: [row, call('b', undefined)] })).toBe(
    'read [completed]\n\nArgs:\n{\n  "id": 1\n}\n\nb [completed]',
  );
});
