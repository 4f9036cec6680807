/*
 * Pins down how conversation rows turn into what a transcript shows. Small builders make rows
 * whose ids, names or texts double as labels, and `outline` sends them through `groupChatEntries`
 * and then `groupTurnActivity`, which works on the groups of the first, before it shortens each
 * item to a string. The other tests call the functions for reloading, stopped runs, plans,
 * teammates and durations directly, and one puts a limit on the processor time of grouping.
 */
import { expect, test } from 'vitest';
import { reduceDelegationActivity, summarizeDelegationActivity } from './delegation';
import { as_followed, collectPlanRefs, normalizeReloadEntries } from './sessions';
import { formatActivityDuration, groupChatEntries, groupTurnActivity } from './transcript';
import type { ChatDisplayItem, ConversationEntry, SessionEvent } from './types';

/**
 * Fractions survive as milliseconds, which the duration cases need: 0.999 gives a time 999 ms
 * after the base.
 */
const at = (second: number) => new Date(Date.UTC(2026, 2, 10, 9) + second * 1000).toISOString();
/**
 * The text is also the id, so `outline` prints it. Two messages with the same text would share an
 * id.
 */
const say = (content: string, role = 'assistant'): ConversationEntry => ({ id: content, role, content });
const tool = (name: string, status = 'completed', more: ConversationEntry = {}): ConversationEntry => ({
  type: 'feedback',
  id: `t-${name}`,
  tool_usage_id: name,
  tool: name,
  status,
  ...more,
});
const thought = (text: string, more: ConversationEntry = {}): ConversationEntry => ({
  type: 'feedback',
  id: text,
  thought: text,
  ...more,
});
/**
 * Every row names the same teammate session, so a second start meets the run of the first and must
 * be told apart as a repeat or a continuation.
 */
const delegate = (id: string, status: string, more: ConversationEntry = {}): ConversationEntry => ({
  type: 'feedback',
  id,
  status,
  child_session_uuid: 'kid',
  thought: id,
  ...more,
});
/**
 * This content type makes `groupTurnActivity` drop ongoing calls from the block before it.
 */
const question: ConversationEntry = { id: 'q', role: 'assistant', content_type: 'hitl_question' };

/** Describes each item that would be drawn in one word. */
function outline(entries: ConversationEntry[]): string[] {
  // A space separates steps and a plus sign the tools within one step: `[a b]` is two steps,
  // `[a+b]` would be one.
  return groupTurnActivity(groupChatEntries(entries)).map((item: ChatDisplayItem) => {
    if (item.type === 'turn_activity') {
      const tools = item.steps.map(step => step.tools.map(({ tool }) => tool).join('+')).join(' ');
      return `[${tools}]${item.running ? '...' : ''}`;
    }
    if (item.type === 'delegation_group') return `${item.group_key}${item.is_done ? ' done' : ''}`;
    if (item.type === 'narration') return `(${item.thought})`;
    if (item.type === 'system_line') return `-${item.thought}-`;
    return String('id' in item ? item.id : '');
  });
}

// Each row holds a title, the entries and the expected outline. In the case with notices during a
// block, `a` opens the block, the delegation and the retry notice are held back, and `b` joins the
// same block. Both tools are completed, yet it shows as running because the delegation is still
// open.
test.each<[string, ConversationEntry[], string[]]>([
  [
    'tool calls between messages make one block',
    [say('hi', 'user'), tool('search'), tool('read'), say('done')],
    ['hi', '[search read]', 'done'],
  ],
  [
    'a thought shows before the tools of its step, and closes the block before it',
    [tool('a'), thought('why', { turn_step_id: 's' }), tool('b', 'completed', { turn_step_id: 's' })],
    ['[a]', '(why)', '[b]'],
  ],
  [
    'a question replaces the tool call that asks it',
    [tool('a'), tool('ask', 'ongoing'), question],
    ['[a]', 'q'],
  ],
  [
    'a block with nothing but the call that asks a question is left out',
    [tool('ask', 'ongoing'), question],
    ['q'],
  ],
  [
    'after a message, the block still shows as running',
    [tool('a', 'ongoing'), say('wait')],
    ['[a]...', 'wait'],
  ],
  [
    'a stop also ends the work of teammates',
    [delegate('start', 'delegating'), thought('Stopped', { status: 'cancelled' })],
    ['del:kid done', '-Stopped-'],
  ],
  [
    'notices and delegations that arrive during a block follow it',
    [tool('a'), delegate('go', 'delegating'), thought('again', { status: 'retrying' }), tool('b')],
    ['[a b]...', 'del:kid', '-again-'],
  ],
  [
    "a teammate's rows only show in its card, and a repeated start opens no second card",
    [
      delegate('go', 'delegating'),
      delegate('go2', 'delegating'),
      delegate('inner', 'x', { delegated: true }),
      delegate('end', 'delegation_done'),
    ],
    ['del:kid done'],
  ],
  [
    'a continuation gets a card of its own, and ends the one before',
    [
      delegate('go', 'delegating'),
      delegate('more', 'delegating', { continued: true }),
      delegate('more', 'delegating', { continued: true }),
    ],
    ['del:kid done', 'del:kid:2'],
  ],
  [
    'the row that reports waiting for an answer does not show',
    [thought('hm', { status: 'waiting_for_human' }), question],
    ['q'],
  ],
])('shows a transcript: %s', (_case, entries, shown) => {
  // In the continuation case, the second `more` has an id already seen, so it counts as a repeat
  // and opens no third card. The first card is done without an end row, as the continuation
  // supersedes it.
  expect(outline(entries)).toEqual(shown);
});

test('five thousand entries are grouped within a frame or two', () => {
  // The thought and both tools share a step id, so they form one group, which then splits into a
  // narration and a block.
  const turn = (n: number): ConversationEntry[] => [
    say(`ask ${n}`, 'user'),
    thought(`think ${n}`, { turn_step_id: `s${n}`, timestamp: at(n) }),
    tool(`a${n}`, 'completed', { turn_step_id: `s${n}`, timestamp: at(n) }),
    tool(`b${n}`, 'error', { turn_step_id: `s${n}`, timestamp: at(n + 1) }),
    say(`answer ${n}`),
  ];
  const entries = Array.from({ length: 1000 }, (_, n) => turn(n)).flat();
  // Counts the processor's time, and takes the fastest of ten rounds: a busy machine slows single ones.
  const took = Array.from({ length: 10 }, () => {
    const start = process.cpuUsage();
    const items = groupTurnActivity(groupChatEntries(entries));
    const { user } = process.cpuUsage(start);
    // Four items for each of 1000 turns: question, narration, block and answer.
    expect(items.length).toBe(4000);
    // `cpuUsage` counts microseconds, so this gives milliseconds.
    return user / 1000;
  });
  expect(Math.min(...took)).toBeLessThan(100);
});

// Spans under a second, negative ones included, give null. Rounding comes before the split into
// units, so 59.5 s becomes 60 and shows as "1m 0s", not "60s". Hours don't roll over into days,
// and seconds are left out beside them.
test.each([
  [0, 0.999, null],
  [0, 1, '1s'],
  [0, 59.5, '1m 0s'],
  [0, 3599.4, '59m 59s'],
  [0, 90_061, '25h 1m'],
  [5, 0, null],
])('a duration from %s to %s seconds: %s', (from, to, text) => {
  expect(formatActivityDuration(at(from), at(to))).toBe(text);
});

test("a teammate's events give its steps, its latest thought and its outcome", () => {
  const begun = reduceDelegationActivity(undefined, [
    { type: 'feedback', tool: 'read', tool_usage_id: '1', status: 'completed', timestamp: at(1) },
    { type: 'feedback', tool: 'write', tool_usage_id: '2', status: 'ongoing', timestamp: at(3) },
    { type: 'feedback', thought: 'passing', transient: true },
    { type: 'feedback', thought: 'nearly there', timestamp: at(2) },
  ]);
  // The cursor is the latest timestamp, not that of the last row, which is at second 2.
  expect(begun.cursor).toBe(at(3));
  expect(summarizeDelegationActivity(begun)).toEqual({
    steps: 2,
    current_tool: 'write',
    last_tool: 'write',
    last_thought: 'nearly there',
    settled: false,
    error: false,
  });
  const failed = reduceDelegationActivity(begun, [{ type: 'status_change', runtime_status: 'error' }]);
  // `begun` must stay unsettled: reducing gives a new state and leaves the old one as it was.
  expect([failed.settled, failed.error, begun.settled]).toEqual([true, true, false]);
  // Without events the very same object comes back, which `toBe` checks by identity.
  expect(reduceDelegationActivity(failed, [])).toBe(failed);
});

test('a prompt that is stored as an event and as a message shows once', () => {
  const event = (id: string, content: string): SessionEvent => ({
    type: 'user_message',
    entry: { id, role: 'user', content },
  });
  const shown = normalizeReloadEntries([
    event('e1', 'first '),
    { id: 'r1', role: 'user', content: 'first' },
    { type: 'status_change', runtime_status: 'running' },
    event('e2', 'second'),
    { id: 'e2', role: 'user', content: 'second' },
    event('e3', 'third'),
  ]);
  // `e1` gives way to `r1`, a later stored prompt with the same trimmed text. `e2` is stored under
  // its own id, so the event shows and the stored row is skipped as a duplicate. `e3` has no
  // stored row and shows as the event.
  expect(shown.map(entry => entry.id)).toEqual(['r1', 'e2', 'e3']);
});

test('a tool call of a stopped run is not at work again while the next run is', () => {
  // `second` must be a single digit, as a zero stands before it, and `as_followed` compares
  // timestamps as text.
  const call = (id: string, second: number) => ({
    type: 'feedback',
    id,
    tool: 'write',
    status: 'ongoing',
    timestamp: `2026-03-01T10:00:0${second}Z`,
  });
  const status = (runtime_status: string, second: number) => ({
    type: 'status_change',
    runtime_status,
    timestamp: `2026-03-01T10:00:0${second}Z`,
  });
  // The last end status is at second 2. The call at second 1 falls before it and becomes
  // cancelled; the one at second 4 is left ongoing.
  const conversation = [call('stopped', 1), status('idle', 2), status('running', 3), call('current', 4)];
  const shown = as_followed({ session: { uuid: 's', runtime_status: 'running' }, conversation });
  expect(shown.map(entry => entry.status)).toEqual(['cancelled', 'ongoing']);
});

test('plans are listed once, by number', () => {
  const refs = collectPlanRefs(
    [{ plan_id: '7', plan_summary: { title: 'Stock', number: 4 } }, { plan_id: 3 }, { plan_id: 0 }],
    [{ plan_id: 7, status: 'draft', name: '' }],
  );
  // The ids '7' and 7 merge into one plan, whose empty name is filled from the transcript's title.
  // Id 0 is dropped. Plan 3 has no number and takes its place in the sorted list, 1.
  expect(refs).toEqual([
    { plan_id: 3, plan_view_key: 'agent_plan', number: 1, name: null, status: null },
    { plan_id: 7, plan_view_key: 'agent_plan', number: 4, name: 'Stock', status: 'draft' },
  ]);
});
