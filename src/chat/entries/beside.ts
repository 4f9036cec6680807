import type { ChatDisplayItem, ConversationEntry } from '../../../core';

/** What the neighbours of an item say about it. */
export interface Beside {
  /** The message before is by the same person, whose name it carries. */
  continues?: boolean;
  /** What the user has answered to a question. */
  answer?: string | null;
}

const is_own = ({ type, role }: Partial<ConversationEntry>) => !type && role === 'user';

/** Who said it, for what people say. A server may give the same role to all of them. */
function person(row: Partial<ConversationEntry> = {}): string | undefined {
  const { type, role, kind, author_name = '' } = row;
  return !type && role && (is_own(row) || kind === 'human') ? `${role} ${author_name}` : undefined;
}

/** `newer` is the way to newer items: 1 where the list begins with the oldest, else -1. */
export function beside(items: readonly ChatDisplayItem[], at: number, newer: 1 | -1): Beside {
  const rows = items as readonly Partial<ConversationEntry>[];
  const { content_type, status } = rows[at];
  const who = person(rows[at]);
  const continues = !!who && who === person(rows[at - newer]);
  if (content_type !== 'hitl_question' || status !== 'done') return { continues };
  let place = at + newer;
  while (rows[place] && !is_own(rows[place])) place += newer;
  return { continues, answer: rows[place]?.content };
}
