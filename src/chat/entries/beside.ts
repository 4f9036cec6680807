import type { ChatDisplayItem, ConversationEntry } from '../../../core';

/** Facts about an item that follow from the items around it. */
export interface Beside {
  /** True if the message before is by the same person, so that the name isn't repeated. */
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

/** Finds these facts for the item at `at`. `newer` is 1 if the list begins with the oldest item, else -1. */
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
