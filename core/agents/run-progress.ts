/*
 * What an agent is doing. The server doesn't say so: it only sends the rows of the session. These are prompts, what the
 * agent writes, and changes of the session's status. Each prompt gets a run of its own, one after another. A run begins
 * when the status becomes "running", and ends when it becomes "idle", "error" or the like. So this file goes through the
 * rows and keeps track of the prompts that have no run yet.
 *
 * Servers differ. Some report only the end of runs, or a run before its prompt. Some never report that they have dropped
 * a prompt.
 */
import { time_of } from './clock';
import { is_stop } from './entries';
import { is_end_status, isWorkingStatus, text_of } from './sessions';
import type { AgentSessionDetail, ConversationEntry, SessionEvent } from './types';
import type { OwnMessage, Written } from './unsent/written';

/** "queued": a prompt was sent, but its run has not begun. "waiting": the agent has asked the user something. */
export type AgentState = 'idle' | 'queued' | 'working' | 'waiting';

/** What is known about the runs of a session after some of its rows. */
export interface RunProgress {
  /**
   * The latest status of the session. Undefined if no run was reported to begin. "ended_here": the user has stopped the
   * run on this device, or its request is over, but the server hasn't reported the end yet.
   */
  readonly status?: string;
  /** Ids of the prompts that have no run yet, oldest first. */
  readonly waiting_prompts: readonly string[];
  /** Id of the latest prompt. */
  readonly newest_prompt?: string;
  /** The last row has begun a run, but no prompt was waiting. The prompt of this run may be the next row. */
  readonly lacks_prompt?: boolean;
}

/** Whether the agent works, with this status of its session. */
export const is_at_work = (status?: string) => isWorkingStatus(status) && status !== 'waiting_for_human';

const is_prompt = ({ type, role, content_type }: SessionEvent) =>
  type === 'user_message' || (!type && role === 'user' && content_type !== 'attachment');
const prompt_of = (row: SessionEvent) => row.entry ?? row;

/**
 * Whether the row shows that a run has begun or ended after the latest prompt. "idle" doesn't: it may be the late end of
 * the run before.
 */
const shows_run = ({ type, role, status, runtime_status }: SessionEvent): boolean => {
  if (type === 'status_change')
    return isWorkingStatus(runtime_status) || (is_end_status(runtime_status) && runtime_status !== 'idle');
  if (type === 'feedback') return status !== 'background_notice';
  return type === 'turn_result' || role === 'assistant';
};

const without_waiting = (progress: RunProgress): RunProgress => ({ ...progress, waiting_prompts: [] });

/** The progress after one more row, which was stored or has just arrived. */
export function progress_after(progress: RunProgress, row: SessionEvent): RunProgress {
  if (is_prompt(row)) return after_prompt(progress, prompt_of(row).id ?? '');
  // A stop also drops the prompts that wait. But if the user has stopped the run on this device, the prompts that wait
  // now were sent after that, and stay.
  if (is_stop(row)) return progress.status === 'ended_here' ? progress : without_waiting(progress);
  if (row.type === 'status_change') return after_status(progress, row.runtime_status);
  if (progress.lacks_prompt) return { ...progress, lacks_prompt: false };
  // Only servers that don't report when a run begins: the agent's answer shows that the prompts had their runs. On other
  // servers, this row may be a late one of the run before.
  return !progress.status && shows_run(row) ? without_waiting(progress) : progress;
}

function after_prompt(progress: RunProgress, id: string): RunProgress {
  const { status, waiting_prompts, lacks_prompt } = progress;
  if (waiting_prompts.includes(id)) return progress;
  const has_run = lacks_prompt && is_at_work(status);
  return { status, waiting_prompts: has_run ? [] : [...waiting_prompts, id], newest_prompt: id };
}

function after_status(progress: RunProgress, next?: string): RunProgress {
  const { status, waiting_prompts } = progress;
  if (!isWorkingStatus(next) && !is_end_status(next)) return progress;
  // A run goes on or ends. The other prompts still wait for theirs, unless all were cancelled.
  if (is_at_work(status))
    return { ...progress, status: next, waiting_prompts: next === 'cancelled' ? [] : waiting_prompts };
  // A run begins, with the oldest prompt.
  if (is_at_work(next))
    return {
      ...progress,
      status: next,
      waiting_prompts: waiting_prompts.slice(1),
      lacks_prompt: !waiting_prompts.length,
    };
  // An end without a beginning. "idle" may be the late end of the run before. All others mean that the prompts that wait
  // have failed, unless this is the end of a run that was stopped here.
  const still_wait = next === 'idle' || status === 'ended_here';
  return { ...progress, status: status && next, waiting_prompts: still_wait ? waiting_prompts : [] };
}

const minute = 60_000;
/** How long a session may be silent until its prompts count as lost, if a run has begun or ended since the prompt. */
export const patience = 5 * minute;
/** The same if there was no run since: a busy server may take long to begin one. */
const longest_queue = 15 * minute;

/**
 * Whether the prompts that wait count as lost, because the session was silent for too long until `now`. `since` has the
 * rows from the latest prompt on. Without any, the silence began at `last`.
 */
const are_lost = (since: readonly SessionEvent[], last: number, now = Date.now()) =>
  now - (time_of(since.at(-1)?.timestamp) || last) > (since.some(shows_run) ? patience : longest_queue);

/** The stored prompts that the session also has as events. Some servers keep both, under two ids. */
function find_copies(conversation: readonly SessionEvent[]): Set<SessionEvent> {
  const copies = new Set<SessionEvent>();
  /** Texts of the events that have no copy yet. */
  const texts: string[] = [];
  for (const row of conversation.filter(is_prompt)) {
    const text = text_of(prompt_of(row));
    if (row.type) texts.push(text);
    else if (texts.includes(text)) {
      texts.splice(texts.indexOf(text), 1);
      copies.add(row);
    }
  }
  return copies;
}

/**
 * Goes through all rows of a session that was just read. `stopped` is the prompt whose run the user has stopped on this
 * device: the server may report its end late, or never.
 */
export function progress_of({ session, conversation }: AgentSessionDetail, stopped?: string): RunProgress {
  const last = time_of(session?.last_activity_at);
  const copies = find_copies(conversation);
  let progress: RunProgress = { waiting_prompts: [] };
  /** The position of the latest prompt. */
  let newest = 0;
  for (const [place, row] of conversation.entries()) {
    if (copies.has(row)) continue;
    if (!is_prompt(row)) {
      progress = progress_after(progress, row);
      continue;
    }
    if (are_lost(conversation.slice(newest, place), last, time_of(row.timestamp)))
      progress = without_waiting(progress);
    newest = place;
    if (stopped && progress.newest_prompt === stopped && is_at_work(progress.status))
      progress = { ...progress, status: 'ended_here' };
    progress = progress_after(progress, row);
    if (progress.newest_prompt === stopped)
      progress = { ...progress, waiting_prompts: progress.waiting_prompts.slice(0, -1) };
  }
  if (are_lost(conversation.slice(newest), last)) progress = without_waiting(progress);
  return { ...progress, status: session?.runtime_status ?? progress.status };
}

/*
 * Prompts of this device that the server doesn't show yet. Their requests may still be under way, even if the view has
 * closed. Some servers store a prompt only when its run begins.
 */

type Rows = readonly (SessionEvent | ConversationEntry)[];

const is_after = ({ timestamp }: Rows[number], since?: string | null) =>
  !timestamp || timestamp > (since ?? '');
export const stopped_after = (rows: Rows, since?: string | null): boolean =>
  rows.some(row => is_stop(row) && is_after(row, since));

/** Whether a prompt is being sent, or was sent and not stopped since. */
export const is_open = (own: OwnMessage, rows: Rows): boolean =>
  own.status === 'sending' || (own.status === 'sent' && !(own.heard && stopped_after(rows, own.heard)));

/**
 * Whether the device still waits until the server shows a prompt. "over": the server shows it, or it was stopped or
 * failed. "lost": the session was silent for too long.
 */
export function fate_of(own: OwnMessage, conversation: readonly SessionEvent[]): 'awaited' | 'over' | 'lost' {
  const later = conversation.filter(row => is_after(row, own.since));
  const text = text_of(own.entries[0]);
  // The server may store the prompt under another id, so its text is compared, too.
  const is_shown =
    conversation.some(row => prompt_of(row).id === own.id) ||
    later.some(row => is_prompt(row) && text_of(prompt_of(row)) === text);
  if (is_shown || !is_open(own, conversation)) return 'over';
  return are_lost(later, own.made) ? 'lost' : 'awaited';
}

/** What the agent is doing. `is_due`: the server doesn't show a prompt of this device yet. */
export function state_of({ status, waiting_prompts }: RunProgress, is_due = false): AgentState {
  if (is_at_work(status)) return 'working';
  if (waiting_prompts.length || is_due || status === 'queued') return 'queued';
  return status === 'waiting_for_human' ? 'waiting' : 'idle';
}

/** What the agent of a session that was just read is doing. */
export const read_state = (
  detail: AgentSessionDetail,
  { messages, stopped }: Pick<Written, 'messages' | 'stopped'>,
): AgentState =>
  state_of(
    progress_of(detail, stopped),
    messages.some(own => fate_of(own, detail.conversation) === 'awaited'),
  );
