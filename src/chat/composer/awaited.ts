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
  // In a room, a question must not lock the composer, because people go on talking.
  const question =
    !capabilities.mentions && last?.content_type === 'hitl_question' && is_pending(last.status);
  const deciding = entries.findLast(
    entry =>
      entry.content_type === 'hitl_approval' ||
      (entry.content_type === 'hitl_question' && is_pending(entry.status)) ||
      ((entry.role === 'user' || entry.role === 'assistant') && !!entry.content),
  );
  const approval =
    deciding?.content_type === 'hitl_approval' && is_pending(deciding.status) ? deciding : undefined;
  return { question, approval };
}
