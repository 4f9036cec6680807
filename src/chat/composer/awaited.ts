import type { ChatController, ConversationEntry } from '../../../core';
import { is_pending } from '../../../core/agents/entries';

export interface Awaited {
  /** True if the newest entry is a question. Its card takes the answer, so the composer is locked. */
  question: boolean;
  /** An approval that waits for the user. A text in the composer can answer it. */
  approval?: ConversationEntry;
}

/** Finds the question or the approval that waits for the user's answer. */
export function find_awaited({
  capabilities,
  entries,
}: Pick<ChatController, 'capabilities' | 'entries'>): Awaited {
  if (!capabilities.hitl) return { question: false };
  const last = entries.at(-1);
  // In a room, people go on talking while an agent waits: no question locks the composer, and no message of a person
  // ends an approval.
  const is_room = capabilities.mentions;
  const question = !is_room && last?.content_type === 'hitl_question' && is_pending(last.status);
  const is_talk = ({ kind = 'human' }: ConversationEntry) => is_room && kind === 'human';
  const deciding = entries.findLast(
    entry =>
      entry.content_type === 'hitl_approval' ||
      (entry.content_type === 'hitl_question' && is_pending(entry.status)) ||
      ((entry.role === 'user' || entry.role === 'assistant') && !!entry.content && !is_talk(entry)),
  );
  const approval =
    deciding?.content_type === 'hitl_approval' && is_pending(deciding.status) ? deciding : undefined;
  return { question, approval };
}
