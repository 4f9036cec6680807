import { type RefObject, useLayoutEffect } from 'react';
import type { TextInput } from 'react-native';

const by_style = globalThis.CSS?.supports?.('field-sizing', 'content');

/** Makes a text area as high as its text. Newer browsers do that by CSS; in others the text is measured. */
export function useGrowingInput(input: RefObject<TextInput | null>, text: string, placeholder: string): void {
  const shown = by_style ? '' : text || placeholder;
  useLayoutEffect(() => {
    const area = input.current as unknown as HTMLTextAreaElement | null;
    if (!area) return;
    area.rows = 1;
    if (by_style) {
      area.style.setProperty('field-sizing', 'content');
      return;
    }
    area.style.height = 'auto';
    area.style.height = `${area.scrollHeight + area.offsetHeight - area.clientHeight}px`;
  }, [input, shown]);
}
