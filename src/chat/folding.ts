import { createContext, useState } from 'react';
import type { LayoutChangeEvent } from 'react-native';
import { useKeyboardOpen } from '../host/above-keyboard';

/** Lower than this, the bars around a conversation leave too little of it. */
const roomy = 560;
/** What stands above the messages in any case, and around the text that is being written. */
const title_height = 56;
const composer_frame = 64;

/**
 * How high the text that is being written may grow, while the keyboard leaves the conversation so little room that the
 * bars around it have folded away. Half of what is left belongs to the messages.
 */
export const FoldedContext = createContext<number | undefined>(undefined);

export function useFolding() {
  const keyboard_open = useKeyboardOpen();
  const [height, set_height] = useState(0);
  const folded = keyboard_open && height > 0 && height < roomy;
  return {
    text_height: folded ? Math.max(44, Math.round(height / 2) - title_height - composer_frame) : undefined,
    onLayout: ({ nativeEvent }: LayoutChangeEvent) => set_height(Math.round(nativeEvent.layout.height)),
  };
}
