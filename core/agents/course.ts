import { time_of } from './clock';
import { is_stop } from './entries';
import { isEndStatus, isWorkingStatus, text_of } from './sessions';
import type { AgentSessionDetail, ConversationEntry, SessionEvent } from './types';
import type { OwnMessage, Written } from './unsent/written';

/** "queued": an answer is due, and nobody works on it yet; "waiting": the agent waits for an answer of the user. */
export type AgentState = 'idle' | 'queued' | 'working' | 'waiting';

/** How far a session has come with its prompts. */
export interface Course {
  /**
   * Its status, as it was told last; nothing where only the ends of runs are told. "over": ended by this device; the
   * server's word for it is still to come.
   */
  readonly told?: string;
  /** The prompts whose runs have not begun, by their ids. */
  readonly waiting: readonly string[];
  /** The prompt that came last. */
  readonly newest?: string;
  /** A run has just begun for which nobody waited: servers may tell its prompt after that. */
  readonly lacks_prompt?: boolean;
}

export const is_at_work = (status?: string) => isWorkingStatus(status) && status !== 'waiting_for_human';

const is_prompt = ({ type, role, content_type }: SessionEvent) =>
  type === 'user_message' || (!type && role === 'user' && content_type !== 'attachment');
const prompt_of = (row: SessionEvent) => row.entry ?? row;

/** Whether it tells that a run has begun, or how it ended. An "idle" alone may be that of the run before. */
const tells_of_run = ({ type, role, status, runtime_status }: SessionEvent): boolean => {
  if (type === 'status_change')
    return isWorkingStatus(runtime_status) || (isEndStatus(runtime_status) && runtime_status !== 'idle');
  if (type === 'feedback') return status !== 'background_notice';
  return type === 'turn_result' || role === 'assistant';
};

/** What a row that is stored, or has just come, says of it. Runs take up one prompt after the other. */
export function hear(course: Course, row: SessionEvent): Course {
  const { told, waiting, lacks_prompt } = course;
  if (is_prompt(row)) {
    const { id = '' } = prompt_of(row);
    if (waiting.includes(id)) return course;
    const has_begun = lacks_prompt && is_at_work(told);
    return { told, waiting: has_begun ? [] : [...waiting, id], newest: id };
  }
  // Whoever stops a session stops all that waits in it.
  if (is_stop(row)) return told === 'over' ? course : { ...course, waiting: [] };
  if (row.type !== 'status_change') {
    if (lacks_prompt) return { ...course, lacks_prompt: false };
    // Where the beginning of runs is told, other rows may be the last ones of the run before.
    return told || !tells_of_run(row) ? course : { ...course, waiting: [] };
  }
  const now = row.runtime_status;
  if (!isWorkingStatus(now) && !isEndStatus(now)) return course;
  if (is_at_work(told)) return { ...course, told: now, waiting: now === 'cancelled' ? [] : waiting };
  if (is_at_work(now))
    return { ...course, told: now, waiting: waiting.slice(1), lacks_prompt: !waiting.length };
  return { ...course, told: told && now, waiting: told !== 'over' && tells_of_run(row) ? [] : waiting };
}

const day = 86_400_000;
export const patience = 300_000;
/**
 * Nothing was told for too long `since` a prompt came. Workers may take hours, but not once others were at work. `last`
 * stands for times that are not told.
 */
const is_given_up = (since: readonly SessionEvent[], last: number, now = Date.now()) =>
  now - (time_of(since.at(-1)?.timestamp) || last) > (since.some(tells_of_run) ? patience : day);

/** The same of a whole session. The end of a prompt that was `stopped` here may be told late, or never. */
export function course_of({ session, conversation }: AgentSessionDetail, stopped?: string): Course {
  const last = time_of(session?.last_activity_at);
  let course: Course = { waiting: [] };
  let newest = 0;
  /** Of prompts that were told as events: they may be stored as messages, too. */
  const texts: string[] = [];
  for (const [place, row] of conversation.entries()) {
    if (!is_prompt(row)) {
      course = hear(course, row);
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
    if (stopped && course.newest === stopped && is_at_work(course.told)) course = { ...course, told: 'over' };
    course = hear(course, row);
    if (course.newest === stopped) course = { ...course, waiting: course.waiting.slice(0, -1) };
  }
  const waiting = is_given_up(conversation.slice(newest), last) ? [] : course.waiting;
  return { ...course, told: session?.runtime_status ?? course.told, waiting };
}

// Prompts of this device that the server doesn't show yet: they are on their way, maybe from a view that was closed, or
// are stored only once a worker takes them up.

type Rows = readonly (SessionEvent | ConversationEntry)[];

const is_after = ({ timestamp }: Rows[number], since?: string | null) =>
  !timestamp || timestamp > (since ?? '');
export const stopped_after = (rows: Rows, since?: string | null): boolean =>
  rows.some(row => is_stop(row) && is_after(row, since));
export const is_open = (own: OwnMessage, rows: Rows): boolean =>
  own.status === 'sending' || (own.status === 'sent' && !(own.heard && stopped_after(rows, own.heard)));

/** What is still due of one: "lost" when it was waited for in vain. The server may show it under another id. */
export function fate_of(own: OwnMessage, conversation: readonly SessionEvent[]): 'awaited' | 'over' | 'lost' {
  const later = conversation.filter(row => is_after(row, own.since));
  const text = text_of(own.entries[0]);
  const is_shown =
    conversation.some(row => prompt_of(row).id === own.id) ||
    later.some(row => is_prompt(row) && text_of(prompt_of(row)) === text);
  if (is_shown || !is_open(own, conversation)) return 'over';
  return is_given_up(later, own.made) ? 'lost' : 'awaited';
}

/** What the agent does. An own prompt that the server doesn't show yet `is_due`, too. */
export function state_of({ told, waiting }: Course, is_due = false): AgentState {
  if (is_at_work(told)) return 'working';
  if (waiting.length || is_due || told === 'queued') return 'queued';
  return told === 'waiting_for_human' ? 'waiting' : 'idle';
}
export const read_state = (
  detail: AgentSessionDetail,
  { messages, stopped }: Pick<Written, 'messages' | 'stopped'>,
): AgentState =>
  state_of(
    course_of(detail, stopped),
    messages.some(own => fate_of(own, detail.conversation) === 'awaited'),
  );
