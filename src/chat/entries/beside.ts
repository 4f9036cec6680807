import type { ChatDisplayItem, ConversationEntry } from '../../../core';

/** What the neighbours of an item say about it. */
export interface Beside {
  /** The message before is by the same person, whose name it carries. */
  continues?: boolean;
  /** What the user has answered to a question. */
  answer?: string | null;
}

const own = 'user';

/** Who said it, for what people say; nobody else's name is left out. */
function person({ type, role, kind, author_name }: Partial<ConversationEntry> = {}): string | undefined {
  if (type || !role) return undefined;
  return role === own ? own : kind === 'human' ? `by ${author_name}` : undefined;
}

/** `newer` is the way to newer items: 1 where the list begins with the oldest, else -1. */
export function beside(items: readonly ChatDisplayItem[], at: number, newer: 1 | -1): Beside {
  const rows = items as readonly Partial<ConversationEntry>[];
  const { content_type, status } = rows[at];
  const who = person(rows[at]);
  const continues = !!who && who === person(rows[at - newer]);
  if (content_type !== 'hitl_question' || status !== 'done') return { continues };
  let place = at + newer;
  while (rows[place] && person(rows[place]) !== own) place += newer;
  return { continues, answer: rows[place]?.content };
}
