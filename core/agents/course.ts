import { time_of } from './clock';
import { is_stop } from './entries';
import { is_end_status, isWorkingStatus, text_of } from './sessions';
import type { AgentSessionDetail, ConversationEntry, SessionEvent } from './types';
import type { OwnMessage, Written } from './unsent/written';

/** "queued": a prompt was sent, but its run has not begun. "waiting": the agent has asked the user something. */
export type AgentState = 'idle' | 'queued' | 'working' | 'waiting';

/** What a session's events tell about its runs: the status, and the prompts that still wait for a run. */
export interface Course {
  /**
   * The status that was reported last. Undefined while no start of a run was reported, as some servers only report
   * ends. "over": this device considers the run ended, but the server hasn't reported the end yet.
   */
  readonly status?: string;
  /** Ids of the prompts whose runs have not begun. */
  readonly waiting: readonly string[];
  /** Id of the latest prompt. */
  readonly newest?: string;
  /**
   * A run has just begun though no prompt was waiting. Some servers report a run before its prompt, so the next prompt
   * belongs to this run.
   */
  readonly lacks_prompt?: boolean;
}

export const is_at_work = (status?: string) => isWorkingStatus(status) && status !== 'waiting_for_human';

const is_prompt = ({ type, role, content_type }: SessionEvent) =>
  type === 'user_message' || (!type && role === 'user' && content_type !== 'attachment');
const prompt_of = (row: SessionEvent) => row.entry ?? row;

/**
 * Whether the row proves that a run has begun or ended after the latest prompt. "idle" proves nothing: it may be the
 * late end of the run before.
 */
const proves_run = ({ type, role, status, runtime_status }: SessionEvent): boolean => {
  if (type === 'status_change')
    return isWorkingStatus(runtime_status) || (is_end_status(runtime_status) && runtime_status !== 'idle');
  if (type === 'feedback') return status !== 'background_notice';
  return type === 'turn_result' || role === 'assistant';
};

/**
 * Gives the course after one more row, stored or just received. Each run that begins takes the oldest waiting prompt.
 */
export function course_after(course: Course, row: SessionEvent): Course {
  const { status, waiting, lacks_prompt } = course;
  if (is_prompt(row)) {
    const { id = '' } = prompt_of(row);
    if (waiting.includes(id)) return course;
    const has_begun = lacks_prompt && is_at_work(status);
    return { status, waiting: has_begun ? [] : [...waiting, id], newest: id };
  }
  // A stop also drops the prompts that wait. After a stop on this device ("over"), the waiting prompts are newer than
  // the stop and stay.
  if (is_stop(row)) return status === 'over' ? course : { ...course, waiting: [] };
  if (row.type !== 'status_change') {
    if (lacks_prompt) return { ...course, lacks_prompt: false };
    // If the server reports the start of runs, this row may be a late one of the run before. The prompts keep waiting.
    return status || !proves_run(row) ? course : { ...course, waiting: [] };
  }
  const next = row.runtime_status;
  if (!isWorkingStatus(next) && !is_end_status(next)) return course;
  if (is_at_work(status)) return { ...course, status: next, waiting: next === 'cancelled' ? [] : waiting };
  if (is_at_work(next))
    return { ...course, status: next, waiting: waiting.slice(1), lacks_prompt: !waiting.length };
  return { ...course, status: status && next, waiting: status !== 'over' && proves_run(row) ? [] : waiting };
}

const minute = 60_000;
export const patience = 5 * minute;
/** How long a busy server may take to begin a run. */
const longest_queue = 15 * minute;
/**
 * Whether a prompt counts as lost because its session has been silent for too long. `since` holds the rows from the
 * prompt on; `last` is the time to use if they have none. A prompt after which a run was reported is lost sooner.
 */
const is_given_up = (since: readonly SessionEvent[], last: number, now = Date.now()) =>
  now - (time_of(since.at(-1)?.timestamp) || last) > (since.some(proves_run) ? patience : longest_queue);

/**
 * Replays a session's stored rows to find out which prompts still wait for a run. `stopped` is the prompt whose run was
 * stopped on this device: the server may report its end late, or never.
 */
export function course_of({ session, conversation }: AgentSessionDetail, stopped?: string): Course {
  const last = time_of(session?.last_activity_at);
  let course: Course = { waiting: [] };
  let newest = 0;
  /**
   * Texts of prompts that came as events. Servers may store the same prompt as a message, too: it must count only once.
   */
  const texts: string[] = [];
  for (const [place, row] of conversation.entries()) {
    if (!is_prompt(row)) {
      course = course_after(course, row);
      continue;
    }
    const text = text_of(prompt_of(row));
    if (row.type) texts.push(text);
    else if (texts.includes(text)) {
      texts.splice(texts.indexOf(text), 1);
      continue;
    }
    if (is_given_up(conversation.slice(newest, place), last, time_of(row.timestamp)))
      course = { ...course, waiting: [] };
    newest = place;
    if (stopped && course.newest === stopped && is_at_work(course.status))
      course = { ...course, status: 'over' };
    course = course_after(course, row);
    if (course.newest === stopped) course = { ...course, waiting: course.waiting.slice(0, -1) };
  }
  const waiting = is_given_up(conversation.slice(newest), last) ? [] : course.waiting;
  return { ...course, status: session?.runtime_status ?? course.status, waiting };
}

// Prompts of this device that the server doesn't show yet. Their request may still be under way, even if the view has
// closed. Some servers store a prompt only when its run begins.

type Rows = readonly (SessionEvent | ConversationEntry)[];

const is_after = ({ timestamp }: Rows[number], since?: string | null) =>
  !timestamp || timestamp > (since ?? '');
export const stopped_after = (rows: Rows, since?: string | null): boolean =>
  rows.some(row => is_stop(row) && is_after(row, since));
export const is_open = (own: OwnMessage, rows: Rows): boolean =>
  own.status === 'sending' || (own.status === 'sent' && !(own.heard && stopped_after(rows, own.heard)));

/**
 * Whether a sent prompt is still awaited. "over": the server shows it, or it was stopped or failed. "lost": the session
 * was silent for too long. The server may store it under another id, so its text is compared, too.
 */
export function fate_of(own: OwnMessage, conversation: readonly SessionEvent[]): 'awaited' | 'over' | 'lost' {
  const later = conversation.filter(row => is_after(row, own.since));
  const text = text_of(own.entries[0]);
  const is_shown =
    conversation.some(row => prompt_of(row).id === own.id) ||
    later.some(row => is_prompt(row) && text_of(prompt_of(row)) === text);
  if (is_shown || !is_open(own, conversation)) return 'over';
  return is_given_up(later, own.made) ? 'lost' : 'awaited';
}

/** What the agent is doing. `is_due`: a prompt of this device is under way that the server doesn't show yet. */
export function state_of({ status, waiting }: Course, is_due = false): AgentState {
  if (is_at_work(status)) return 'working';
  if (waiting.length || is_due || status === 'queued') return 'queued';
  return status === 'waiting_for_human' ? 'waiting' : 'idle';
}
export const read_state = (
  detail: AgentSessionDetail,
  { messages, stopped }: Pick<Written, 'messages' | 'stopped'>,
): AgentState =>
  state_of(
    course_of(detail, stopped),
    messages.some(own => fate_of(own, detail.conversation) === 'awaited'),
  );
