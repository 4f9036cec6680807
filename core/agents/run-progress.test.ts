/*
 * Checks what `read_state` makes of whole sessions, each written as a short line of words.
 * `rows_of` turns the words into rows dated back from the current time, because prompts count as
 * lost by how long a session was silent. The first table covers prompts that the server shows, the
 * second a prompt known to this device, and the last test a prompt without a time. The real clock
 * runs, so the ages stay minutes away from the limits.
 */
import { expect, test } from 'vitest';
import { type AgentState, read_state } from './run-progress';
import type { SessionEvent } from './types';
import { OwnMessage } from './unsent/written';

/**
 * Makes one row for each word, one second apart; "..." adds an hour. The last row is `ago` minutes old. "p1" is a
 * prompt that came as an event, "=p1" the same prompt as a stored message.
 */
function rows_of(words: string, ago: number): SessionEvent[] {
  // An empty string splits into one empty word. Without the filter, the case with no prompt would
  // get a row with an empty status.
  const rows = words.split(' ').filter(Boolean);
  const after = (place: number) => rows.slice(place + 1).map(word => (word === '...' ? 3600 : 1));
  return rows.flatMap((word, place): SessionEvent | [] => {
    if (word === '...') return [];
    // Starts at the age of the last row and adds the steps of the words behind this one. In "p1
    // ... p2" with `ago` 0, "p2" is 0 seconds old and "p1" 3600 + 1 = 3601.
    const seconds = after(place).reduce((sum, each) => sum + each, ago * 60);
    const timestamp = new Date(Date.now() - seconds * 1000).toISOString();
    if (/^p\d/.test(word))
      return { type: 'user_message', timestamp, entry: { id: word, role: 'user', content: word } };
    // The id differs from that of the event, so only the equal text tells that both are one
    // prompt.
    if (word.startsWith('='))
      return { id: `stored ${word}`, role: 'user', content: word.slice(1), timestamp };
    if (word === 'row') return { type: 'feedback', thought: 'Hm.', timestamp };
    if (word === 'stop') return { type: 'feedback', status: 'cancelled', timestamp };
    if (word === 'reset') return { type: 'feedback', status: 'reset', timestamp };
    if (word === 'answer') return { role: 'assistant', content: 'Yes', timestamp };
    // Any other word becomes a status, even a misspelt one. So "cancelled" is a change of status,
    // while "stop" above is a feedback row.
    return { type: 'status_change', runtime_status: word, timestamp };
  });
}
/**
 * The second table reads the time of the fourth row, so "idle" must stay in that place.
 */
const asked = 'p1 running answer idle';
const questioned = 'p1 running answer waiting_for_human';

// `stopped` decides what a late "stop" ends. In "p1 running p2 stop idle" it drops "p2". If "p1"
// was stopped here, its run counts as over once "p2" comes, so "p2" stays queued. `ago` tests the
// limits: after ten minutes, "p2" alone is below the 15 for a prompt without a later run, but "p1
// p2 running answer idle" is past the 5 that apply after one.
test.each<[AgentState, string, string, { stopped?: string; ago?: number; told?: string }?]>([
  ['idle', 'no prompt was sent', ''],
  ['idle', 'a prompt is answered', asked],
  ['working', 'a run is in progress', 'p1 running row'],
  ['waiting', 'the agent has asked a question', questioned],
  ['queued', 'the run of the newest prompt has not begun', `${asked} p2`],
  ['queued', 'the run of an answer to a question has not begun', `${questioned} p2`],
  ['working', 'the run before the newest prompt is in progress', 'p1 running p2 row'],
  ['queued', 'the run before ends after the newest prompt', 'p1 running p2 row answer idle'],
  ['queued', 'the last rows of the run before come after its end', 'p1 running p2 idle row'],
  ['queued', 'one of two waiting prompts is answered', 'p1 p2 running answer idle'],
  ['idle', 'both waiting prompts are answered', 'p1 p2 running answer idle running answer idle'],
  ['idle', 'a run fails before it begins', `${asked} p2 error`],
  ['idle', 'a stop ends a run and the prompt that waits behind it', 'p1 running p2 stop idle'],
  ['idle', 'a reset of a stuck session ends all', 'p1 running p2 reset idle'],
  ['idle', 'a stop is reported by the status alone', 'p1 running p2 cancelled'],
  [
    'queued',
    'the late stop of a run that was stopped here does not end the next prompt',
    'p1 running p2 stop idle',
    { stopped: 'p1' },
  ],
  ['queued', 'nor does its late failure', 'p1 running p2 error', { stopped: 'p1' }],
  [
    'idle',
    'the newest prompt was stopped here while another one ran',
    'p1 running p2 stop idle',
    { stopped: 'p2' },
  ],
  ['idle', 'the server does not report that a waiting prompt was stopped', `${asked} p2`, { stopped: 'p2' }],
  [
    'queued',
    'a stopped prompt arrives late, while the one before it waits',
    `${asked} p2 p3`,
    { stopped: 'p3' },
  ],
  ['queued', 'the prompt before the newest one was stopped', `${asked} p2 p3`, { stopped: 'p2' }],
  ['idle', 'the server reports no statuses, and the prompt is answered', 'p1 answer', { told: 'idle' }],
  [
    'queued',
    'the server reports no statuses, and the newest prompt is not answered',
    'p1 answer p2',
    { told: 'idle' },
  ],
  ['idle', 'the server reports only the end of runs', 'p1 answer idle p2 answer idle'],
  ['idle', 'a prompt is reported after its run has begun', `${asked} running p2 answer idle`],
  ['queued', 'a prompt comes while the agent works without one', `${asked} running row p2 answer idle`],
  ['idle', 'everything is reported twice', 'p1 p1 running running answer answer idle idle'],
  ['idle', 'a prompt comes as an event and as a stored message', 'p1 running =p1 answer idle'],
  ['queued', 'a prompt has waited for ten minutes', `${asked} p2`, { ago: 10 }],
  ['idle', 'a prompt has waited for half an hour', `${asked} p2`, { ago: 30 }],
  [
    'idle',
    'a prompt got no run though another one ran minutes ago',
    'p1 p2 running answer idle',
    { ago: 10 },
  ],
  [
    'idle',
    'a prompt never got a run, but a later one is answered',
    'p1 p2 running answer idle ... p3 running answer idle',
  ],
  [
    'idle',
    'a prompt was dropped an hour before the next one, which is answered',
    'p1 ... p2 running answer idle',
  ],
])('%s: %s', (expected, _case, words, { stopped, ago = 0, told } = {}) => {
  const conversation = rows_of(words, ago);
  // The session's status replaces the one worked out from the rows, so it has to agree with the
  // last status row.
  const runtime_status = told ?? conversation.findLast(row => row.runtime_status)?.runtime_status ?? 'idle';
  const detail = { session: { uuid: 's', runtime_status }, conversation };
  expect(read_state(detail, { messages: [], stopped })).toBe(expected);
});

test.each<[AgentState, string, string, OwnMessage['status']]>([
  ['queued', 'is being sent', asked, 'sending'],
  ['queued', 'was sent, but is only stored when its run begins', asked, 'sent'],
  ['idle', 'could not be sent', asked, 'failed'],
  ['idle', 'is answered under another id', `${asked} =own running answer idle`, 'sent'],
  ['idle', 'was sent before a stop', `${asked} stop idle`, 'sent'],
  ['queued', 'was sent after a stop', `${asked} stop idle`, 'sending'],
])('%s: a prompt of this device %s', (expected, _case, words, status) => {
  const conversation = rows_of(words, 0);
  // Only later rows can show or stop the prompt. A "stop" behind `asked` is one second later and
  // counts.
  const heard = conversation[3]!.timestamp;
  const own = new OwnMessage('own', {}, [{ id: 'own', content: 'own' }], heard, Date.now(), heard);
  own.status = status;
  // The prompts in the rows all get their runs, so "queued" can only come from the device's own
  // prompt.
  const detail = { session: { uuid: 's', runtime_status: 'idle' }, conversation };
  expect(read_state(detail, { messages: [own], stopped: undefined })).toBe(expected);
});

test('a prompt without a time is given up by the time of its session', () => {
  // Without a time on the row, the silence is measured from `last_activity_at`: 0 days is within
  // the 15 minutes, 2 days is not.
  const conversation = rows_of('p1', 0).map(row => ({ ...row, timestamp: undefined }));
  const state_after = (days: number) => {
    const last_activity_at = new Date(Date.now() - days * 86_400_000).toISOString();
    const detail = { session: { uuid: 's', runtime_status: 'idle', last_activity_at }, conversation };
    return read_state(detail, { messages: [], stopped: undefined });
  };
  expect([state_after(0), state_after(2)]).toEqual(['queued', 'idle']);
});
