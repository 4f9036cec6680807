import { createContext, useContext, useState } from 'react';
import { type CardDraft, Written } from '../../../core';

/** The drafts of the conversation that a card belongs to. */
export const WrittenContext = createContext<Written | undefined>(undefined);

const nothing: CardDraft = { text: '' };

/**
 * The text and the answers that the user has entered in a card. They survive when the card is scrolled out of
 * sight and when the app restarts. Only for components wrapped in `observer`.
 */
export function useCardDraft(id = ''): [CardDraft, (draft?: CardDraft) => void] {
  const [own] = useState(() => new Written());
  const written = useContext(WrittenContext) ?? own;
  return [written.cards[id] ?? nothing, draft => written.set_card(id, draft)];
}
