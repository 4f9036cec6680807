import { useState } from 'react';
import type { ChatAttachment, ChatController } from '../../../core';
import { pickAttachment } from './pick-attachment';

export interface Chip {
  tmp_id: string;
  name: string;
  type: string;
  uploading: boolean;
  id?: number;
  error?: string;
}

const none: readonly Chip[] = [];

/** The files that go out with the next message. */
export function useAttachments(controller: ChatController, first = none) {
  const [chips, set_chips] = useState(first);

  async function add() {
    if (!controller.upload_prompt_attachment) return;
    const file = await pickAttachment().catch(() => undefined);
    if (!file) return;
    const tmp_id = `${Date.now()}_${Math.random().toString(36).slice(2, 8)}`;
    const change = (changes: Partial<Chip>) =>
      set_chips(all => all.map(chip => (chip.tmp_id === tmp_id ? { ...chip, ...changes } : chip)));
    set_chips(all => [...all, { tmp_id, name: file.name, type: file.type, uploading: true }]);
    try {
      const { id, name, type } = await controller.upload_prompt_attachment(file);
      change({ uploading: false, id, name, type });
    } catch (error) {
      change({ uploading: false, error: (error as Error)?.message || 'Upload failed' });
    }
  }

  return {
    chips,
    uploading: chips.some(({ uploading }) => uploading),
    ready: chips.flatMap(({ id, name, type, uploading, error }): ChatAttachment[] =>
      id && !uploading && !error ? [{ id, name, type }] : [],
    ),
    add,
    remove: (tmp_id: string) => set_chips(all => all.filter(chip => chip.tmp_id !== tmp_id)),
    clear: () => set_chips(none),
    /** After a failure; what was picked in the meantime stays too. */
    give_back: (former: readonly Chip[]) => set_chips(all => [...former, ...all]),
  };
}
