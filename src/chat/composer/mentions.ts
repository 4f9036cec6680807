import { runInAction } from 'mobx';
import { useRef, useState } from 'react';
import type { ChatController, MentionSuggestion } from '../../../core';

/** Finds the caret by comparing both texts: inputs report their selection too late, or not at all. */
export function caret_after(before: string, now: string): number {
  let start = 0;
  while (start < before.length && before[start] === now[start]) start++;
  let rest = 0;
  const most = Math.min(before.length, now.length) - start;
  while (rest < most && before.at(-1 - rest) === now.at(-1 - rest)) rest++;
  return now.length - rest;
}

/** The beginning of a name that was typed after an "@" at the end of the text. */
export const mention_query = (text: string) => /(?:^|\s)@([\p{L}\p{M}\p{N}_.-]*)$/u.exec(text)?.[1];

const nobody: readonly MentionSuggestion[] = [];

/** Suggests people and agents for a name that is typed after an "@", and remembers the chosen ones. */
export function useMentions(controller: ChatController) {
  const [items, set_items] = useState(nobody);
  /** Start and end of the "@" with the typed name. The caret may have moved before the user chooses. */
  const typed_at = useRef<[start: number, end: number]>(undefined);
  const newest = useRef(0);

  function close() {
    typed_at.current = undefined;
    newest.current++;
    set_items(nobody);
  }

  async function search(query: string) {
    const request = ++newest.current;
    const found = await controller.search_mentions?.(query).catch(() => nobody);
    if (request === newest.current) set_items(found ?? nobody);
  }

  return {
    items,
    close,
    typed(before: string, now: string) {
      if (!controller.capabilities.mentions) return;
      const caret = caret_after(before, now);
      const query = mention_query(now.slice(0, caret));
      if (query === undefined) {
        if (typed_at.current) close();
        return;
      }
      typed_at.current = [caret - query.length - 1, caret];
      void search(query);
    },
    /** Returns the text with the chosen name in place of the typed one. */
    insert(text: string, { type, id, label }: MentionSuggestion): string {
      const name = label || (type === 'agent' ? 'agent' : 'user');
      const [start, end] = typed_at.current ?? [text.length, text.length];
      const { unsent } = controller;
      if (!unsent.mentions.some(other => other.type === type && other.id === id))
        runInAction(() => (unsent.mentions = [...unsent.mentions, { type, id, label: name }]));
      close();
      return `${text.slice(0, start)}@${name} ${text.slice(end)}`;
    },
  };
}
