import { createContext, useContext, useState } from 'react';
import { type CardDraft, Written } from '../../../core';

/** What the user has written in the conversation that a card belongs to. */
export const WrittenContext = createContext<Written | undefined>(undefined);

const nothing: CardDraft = { text: '' };

/**
 * What is typed into a card. It outlives the card, which goes when it is scrolled away, and the app. For components
 * that observe.
 */
export function useCardDraft(id = ''): [CardDraft, (draft?: CardDraft) => void] {
  const [own] = useState(() => new Written());
  const written = useContext(WrittenContext) ?? own;
  return [written.cards[id] ?? nothing, draft => written.set_card(id, draft)];
}
