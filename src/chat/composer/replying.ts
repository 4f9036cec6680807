import { useState } from 'react';
import type { ConversationEntry } from '../../../core';

interface Reply {
  /** The approval that the text answers. Undefined if the text is an ordinary message. */
  to?: ConversationEntry;
  choose(on: boolean): void;
}

/**
 * Decides whether the text in the composer answers an approval. A text that was begun before the approval
 * arrived is an ordinary message, any later one is an answer. The user can change this.
 */
export function useReply(approval: ConversationEntry | undefined, has_begun: boolean): Reply {
  const id = approval?.id;
  const [chosen, set_chosen] = useState({ id, on: !has_begun });
  const choice = chosen.id === id ? chosen : { id, on: !has_begun };
  if (choice !== chosen) set_chosen(choice);
  return { to: choice.on ? approval : undefined, choose: on => set_chosen({ id, on }) };
}
