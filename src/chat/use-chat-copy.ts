import { useCallback, useRef } from 'react';
import { write_clipboard } from '../host/clipboard';
import { useTranslate } from '../shell/translate';
import { show_toast } from '../ui';

export type CopyText = (text: unknown) => void;

/** Copies an entry's text and says so. A transcript makes it once, for all its entries. */
export function useChatCopy(): CopyText {
  const translate = useRef<(text: string) => string>(undefined);
  translate.current = useTranslate();
  return useCallback(async (text: unknown) => {
    try {
      await write_clipboard(String(text ?? ''));
      show_toast({ type: 'success', text: translate.current!('Copied'), duration: 1200 });
    } catch {
      // A clipboard that refuses leaves nothing to do here.
    }
  }, []);
}

export default useChatCopy;
