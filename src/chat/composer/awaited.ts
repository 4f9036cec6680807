import type { ChatController, ConversationEntry } from '../../../core';
import { is_pending } from '../../../core/agents/entries';

export interface Awaited {
  /** The newest entry is a question to this user alone: its card takes the answer. */
  question: boolean;
  /** What is typed answers this approval. */
  approval?: ConversationEntry;
}

/** What a conversation waits for from the user. */
export function find_awaited({
  capabilities,
  entries,
}: Pick<ChatController, 'capabilities' | 'entries'>): Awaited {
  if (!capabilities.hitl) return { question: false };
  const last = entries.at(-1);
  // In a room, people go on talking.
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
