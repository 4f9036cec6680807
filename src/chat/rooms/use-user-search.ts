/*
 * Waits until typing pauses for 200 ms, then asks the manager for matching people. A new text
 * cancels the waiting timer.
 */
import { useEffect, useState } from 'react';
import type { ChatRoomManager, ChatUser } from '../../../core';

const nobody: readonly ChatUser[] = [];

/** Searches for people by the typed text. Late results of an earlier text are ignored. */
export function useUserSearch(manager: ChatRoomManager, query: string, active: boolean) {
  const [results, set_results] = useState(nobody);
  const [searching, set_searching] = useState(false);
  const [tries, set_tries] = useState(0);
  useEffect(() => {
    if (!active) return;
    let wanted = true;
    // Calling `read` changes `tries`, which runs the effect again for the same text.
    const again = { wanted: () => wanted, read: () => set_tries(tries + 1) };
    set_searching(true);
    const timer = setTimeout(async () => {
      // A failed search counts as one without results, so `searching` still ends.
      const found = await manager.search_users(query, again).catch(() => nobody);
      if (!wanted) return;
      set_results(found);
      set_searching(false);
    }, 200);
    return () => {
      wanted = false;
      clearTimeout(timer);
    };
  }, [manager, query, active, tries]);
  return { results, searching };
}
