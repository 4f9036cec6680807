import { useState } from 'react';
import type { ConversationEntry } from '../../../core';

interface Reply {
  /** What the text answers; nothing while it is a message. */
  to?: ConversationEntry;
  choose(on: boolean): void;
}

/**
 * What is typed while an agent waits for leave to go on answers that. What was begun before it asked stays a message,
 * and the user may choose.
 */
export function useReply(approval: ConversationEntry | undefined, has_begun: boolean): Reply {
  const id = approval?.id;
  const [chosen, set_chosen] = useState({ id, on: !has_begun });
  const choice = chosen.id === id ? chosen : { id, on: !has_begun };
  if (choice !== chosen) set_chosen(choice);
  return { to: choice.on ? approval : undefined, choose: on => set_chosen({ id, on }) };
}
