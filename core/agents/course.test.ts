/*
 * Checks how read_state turns a session's rows into "idle", "queued", "working" or "waiting".
 * Conversations are spelled as short words, which rows_of turns into events with times counted
 * back from now, because read_state compares them with the clock. The first table varies the rows,
 * their age and the prompt stopped on this device; the second adds a prompt the device sent
 * itself; the last test takes the times away.
 */
import { expect, test } from 'vitest';
import { type AgentState, read_state } from './course';
import type { SessionEvent } from './types';
import { OwnMessage } from './unsent/written';

/**
 * A second apart, an hour where "..." stands, the last one `ago` minutes ago. "p1" is a prompt, "=p1" the same as a
 * stored message.
 */
function rows_of(words: string, ago: number): SessionEvent[] {
  // Splitting '' gives one empty word; the filter drops it, so that '' means a conversation
  // without rows.
  const rows = words.split(' ').filter(Boolean);
  // Gaps in seconds that follow a word. In 'p1 ... p2' with `ago` 0, p1 gets [3600, 1] and lies
  // 3601 seconds back, while p2 gets [] and is dated now.
  const after = (place: number) => rows.slice(place + 1).map(word => (word === '...' ? 3600 : 1));
  return rows.flatMap((word, place): SessionEvent | [] => {
    if (word === '...') return [];
    const seconds = after(place).reduce((sum, each) => sum + each, ago * 60);
    const timestamp = new Date(Date.now() - seconds * 1000).toISOString();
    if (/^p\d/.test(word))
      return { type: 'user_message', timestamp, entry: { id: word, role: 'user', content: word } };
    // Without a `type` this counts as a stored message. Its id differs from that of the event, so
    // course_of can only recognise the pair by the equal text.
    if (word.startsWith('='))
      return { id: `stored ${word}`, role: 'user', content: word.slice(1), timestamp };
    // Feedback of this kind proves a run, but it takes no prompt off the queue once a status was
    // reported.
    if (word === 'row') return { type: 'feedback', thought: 'Hm.', timestamp };
    if (word === 'stop') return { type: 'feedback', status: 'cancelled', timestamp };
    if (word === 'reset') return { type: 'feedback', status: 'reset', timestamp };
    if (word === 'answer') return { role: 'assistant', content: 'Yes', timestamp };
    // Whatever is left is taken as a status, so a misspelled word becomes an unknown status
    // instead of failing here.
    return { type: 'status_change', runtime_status: word, timestamp };
  });
}
const asked = 'p1 running answer idle';
const questioned = 'p1 running answer waiting_for_human';

// Columns: expected state, case name, words, options. In 'p1 running p2 row answer idle',
// "running" takes p1, p2 starts to wait, and "idle" merely ends the run of p1, so p2 is still
// queued. With `stopped: 'p1'`, the status turns "over" when p2 comes; the later "stop" and "idle"
// then belong to p1 and leave p2 waiting.
test.each<[AgentState, string, string, { stopped?: string; ago?: number; told?: string }?]>([
  ['idle', 'nothing was asked', ''],
  ['idle', 'a prompt is answered', asked],
  ['working', 'a run goes on', 'p1 running row'],
  ['waiting', 'a question is open', questioned],
  ['queued', 'the newest prompt waits for a worker', `${asked} p2`],
  ['queued', 'so does the answer to a question', `${questioned} p2`],
  ['working', 'the run before goes on', 'p1 running p2 row'],
  ['queued', 'the run before ends after the newest prompt', 'p1 running p2 row answer idle'],
  ['queued', 'its last rows come after its end', 'p1 running p2 idle row'],
  ['queued', 'of two prompts that waited one is answered', 'p1 p2 running answer idle'],
  ['idle', 'both are answered', 'p1 p2 running answer idle running answer idle'],
  ['idle', 'a run fails before it begins', `${asked} p2 error`],
  ['idle', 'somebody stops a run, and what waits behind it', 'p1 running p2 stop idle'],
  ['idle', 'somebody resets a stuck session', 'p1 running p2 reset idle'],
  ['idle', 'a stop is told by the status alone', 'p1 running p2 cancelled'],
  ['queued', 'a run that was stopped here says so late', 'p1 running p2 stop idle', { stopped: 'p1' }],
  ['queued', 'the same, as a failure', 'p1 running p2 error', { stopped: 'p1' }],
  ['idle', 'the newest prompt was stopped here, behind a run', 'p1 running p2 stop idle', { stopped: 'p2' }],
  ['idle', 'nobody tells that a waiting prompt was stopped', `${asked} p2`, { stopped: 'p2' }],
  ['queued', 'one that was stopped on its way comes behind it', `${asked} p2 p3`, { stopped: 'p3' }],
  ['queued', 'the one before was stopped', `${asked} p2 p3`, { stopped: 'p2' }],
  ['idle', 'a server tells no statuses', 'p1 answer', { told: 'idle' }],
  ['queued', 'the same with another prompt', 'p1 answer p2', { told: 'idle' }],
  ['idle', 'a server tells only how runs end', 'p1 answer idle p2 answer idle'],
  ['idle', 'a prompt is told after its run has begun', `${asked} running p2 answer idle`],
  ['queued', 'a prompt comes while the agent works on its own', `${asked} running row p2 answer idle`],
  ['idle', 'everything is told twice', 'p1 p1 running running answer answer idle idle'],
  ['idle', 'a prompt is told and stored', 'p1 running =p1 answer idle'],
  ['queued', 'a prompt has waited for hours', `${asked} p2`, { ago: 600 }],
  ['idle', 'a prompt has waited for days', `${asked} p2`, { ago: 3000 }],
  ['idle', 'others were at work, and nothing has followed', 'p1 p2 running answer idle', { ago: 10 }],
  ['idle', 'the next one is answered', 'p1 p2 running answer idle ... p3 running answer idle'],
  ['queued', 'two have waited for hours, and one is answered', 'p1 ... p2 running answer idle'],
])('%s: %s', (expected, _case, words, { stopped, ago = 0, told } = {}) => {
  const conversation = rows_of(words, ago);
  // course_of prefers the session's status to the replayed one, so it has to agree with the rows:
  // the last status among them, or "idle" if they have none. `told` sets it outright.
  const runtime_status = told ?? conversation.findLast(row => row.runtime_status)?.runtime_status ?? 'idle';
  const detail = { session: { uuid: 's', runtime_status }, conversation };
  expect(read_state(detail, { messages: [], stopped })).toBe(expected);
});

// The session is idle and no row leaves a prompt waiting, so "queued" can come only from the
// device's own prompt through fate_of.
test.each<[AgentState, string, string, OwnMessage['status']]>([
  ['queued', 'is on its way', asked, 'sending'],
  ['queued', 'is stored by its worker', asked, 'sent'],
  ['idle', 'was not sent', asked, 'failed'],
  ['idle', 'is answered under another id', `${asked} =own running answer idle`, 'sent'],
  ['idle', 'was stopped before', `${asked} stop idle`, 'sent'],
  ['queued', 'was sent after a stop', `${asked} stop idle`, 'sending'],
])('%s: a prompt of this device %s', (expected, _case, words, status) => {
  const conversation = rows_of(words, 0);
  // Time of the "idle" that ends `asked`; each case begins with those four rows, so index 3
  // exists. A "stop" behind it is one second newer and counts as later, which ends a prompt that
  // is "sent" but not one still "sending".
  const heard = conversation[3]!.timestamp;
  const own = new OwnMessage('own', {}, [{ id: 'own', content: 'own' }], heard, Date.now(), heard);
  own.status = status;
  const detail = { session: { uuid: 's', runtime_status: 'idle' }, conversation };
  expect(read_state(detail, { messages: [own], stopped: undefined })).toBe(expected);
});

test('a prompt without a time is given up by that of its session', () => {
  // With no time on the row, is_given_up falls back to the session's last activity.
  const conversation = rows_of('p1', 0).map(row => ({ ...row, timestamp: undefined }));
  const state_after = (days: number) => {
    const last_activity_at = new Date(Date.now() - days * 86_400_000).toISOString();
    const detail = { session: { uuid: 's', runtime_status: 'idle', last_activity_at }, conversation };
    return read_state(detail, { messages: [], stopped: undefined });
  };
  // Activity just now keeps the prompt waiting; two days of silence give it up.
  expect([state_after(0), state_after(2)]).toEqual(['queued', 'idle']);
});
