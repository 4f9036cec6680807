import { createContext, useContext, useState } from 'react';
import { type CardDraft, Written } from '../../../core';
import { was_refused } from '../delivery';

/** The drafts of the conversation that a card belongs to. */
export const WrittenContext = createContext<Written | undefined>(undefined);

const nothing: CardDraft = { text: '' };

/**
 * The text and the answers that the user has entered in a card. They survive when the card is scrolled out of
 * sight and when the app restarts. Only for components wrapped in `observer`.
 */
export function useCardDraft(id = '') {
  const [own] = useState(() => new Written());
  const written = useContext(WrittenContext) ?? own;
  return {
    draft: written.cards[id] ?? nothing,
    set_draft: (draft?: CardDraft) => written.set_card(id, draft),
    /** Keeps the draft until the server has accepted the answer. Gives whether it was refused. */
    send: (sending: unknown) => written.send_card(id, was_refused(sending)),
  };
}
