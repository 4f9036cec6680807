import { useState } from 'react';
import type { ConversationEntry } from '../../../core';
import { is_for_author } from '../../../core/agents/rooms/mentions';

interface Reply {
  /** The approval that the text answers. Undefined if the text is an ordinary message. */
  to?: ConversationEntry;
  choose(on: boolean): void;
}

/**
 * Decides whether the text in the composer answers an approval. A text that was begun before the approval arrived is none.
 * In a room, only a text that mentions the agent answers its plan, because all others are for colleagues. The user can
 * change this.
 */
export function useReply(
  approval: ConversationEntry | undefined,
  text: string,
  { has_begun, is_room }: { has_begun: boolean; is_room?: boolean },
): Reply {
  const id = approval?.id;
  const begin = { id, is_older: is_room ? !!text : has_begun, choice: undefined as boolean | undefined };
  const [latest, set_latest] = useState(begin);
  // In a room, this is about a single text: the next one may be for somebody else.
  const is_done = is_room && !text && (latest.is_older || latest.choice !== undefined);
  const is_over = latest.id !== id || is_done;
  const { is_older, choice } = is_over ? begin : latest;
  if (is_over) set_latest(begin);
  const is_for_agent = !is_room || (!!approval?.plan_id && is_for_author(text, approval));
  return {
    to: (choice ?? (!is_older && is_for_agent)) ? approval : undefined,
    choose: on => set_latest(now => ({ ...now, choice: on })),
  };
}
