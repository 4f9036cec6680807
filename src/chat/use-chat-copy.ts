import { useCallback, useRef } from 'react';
import { useTranslate } from '../hooks/translate';
import { write_clipboard } from '../host/clipboard';
import { show_toast } from '../ui';

export type CopyText = (text: unknown) => void;

/** Returns a function that copies a text and confirms it. A transcript shares one among all its entries. */
export function useChatCopy(): CopyText {
  const translate = useRef<(text: string) => string>(undefined);
  translate.current = useTranslate();
  return useCallback(async (text: unknown) => {
    try {
      await write_clipboard(String(text ?? ''));
      show_toast({ type: 'success', text: translate.current!('Copied'), duration: 1200 });
    } catch {
      // The device has refused access to the clipboard, so the confirmation doesn't appear.
    }
  }, []);
}

export default useChatCopy;
