import type { ChatDisplayItem, ConversationEntry } from '../../../core';
import { time_of } from '../../../core/agents/clock';
import { is_answer } from '../../../core/agents/rooms/mentions';
import { moment } from '../../../core/expr/temporal';

/** Facts about an item that follow from the items around it. */
export interface Beside {
  /** True if the same person wrote the message before, a moment ago. The name and the time aren't repeated then. */
  continues?: boolean;
  /** The user's answer to a question. */
  answer?: string | null;
}

const is_own = ({ type, role }: Partial<ConversationEntry>) => !type && role === 'user';

/** Identifies the author of a person's message. Some servers give the same role to all people. */
function person(row: Partial<ConversationEntry> = {}): string | undefined {
  const { type, role, kind, author_name = '' } = row;
  return !type && role && (is_own(row) || kind === 'human') ? `${role} ${author_name}` : undefined;
}

/** When an item was written or began, in ms. NaN for a prompt that the server doesn't show yet. */
function moment_of(item: Partial<ChatDisplayItem> = {}): number {
  if (item.type === 'turn_activity') return time_of(item.started_at);
  const { timestamp } = (item.type === 'delegation_group' ? item.open_entry : item) as ConversationEntry;
  return time_of(timestamp);
}

/** The time of the item at `at` if it is the first one of its day. `newer` is as for `beside`. */
export function new_day(items: readonly ChatDisplayItem[], at: number, newer: 1 | -1): number | undefined {
  const time = moment_of(items[at]);
  if (Number.isNaN(time)) return undefined;
  let older = at - newer;
  while (items[older] && Number.isNaN(moment_of(items[older]))) older -= newer;
  return items[older] && moment(moment_of(items[older])).isSame(time, 'day') ? undefined : time;
}

/** In ms: after a longer pause, a message shows its author and time again. */
const longest_pause = 5 * 60_000;

/** Finds these facts for the item at `at`. `newer` is 1 if the list begins with the oldest item, else -1. */
export function beside(items: readonly ChatDisplayItem[], at: number, newer: 1 | -1): Beside {
  const rows = items as readonly Partial<ConversationEntry>[];
  const { content_type, status } = rows[at];
  const who = person(rows[at]);
  const before = rows[at - newer];
  const has_paused = moment_of(items[at]) - moment_of(items[at - newer]) > longest_pause;
  const continues = !!who && who === person(before) && !has_paused && !new_day(items, at, newer);
  if (content_type !== 'hitl_question' || status !== 'done') return { continues };
  const answers = (row: Partial<ConversationEntry>) =>
    row.kind === 'human' ? is_answer(row, rows[at]) : is_own(row);
  let place = at + newer;
  while (rows[place] && !answers(rows[place])) place += newer;
  return { continues, answer: rows[place]?.content };
}
