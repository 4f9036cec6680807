import { createContext, useState } from 'react';
import type { LayoutChangeEvent } from 'react-native';
import { useKeyboardOpen } from '../host/above-keyboard';

/** If the conversation is lower than this, the bars around it fold away while the keyboard is open. */
const roomy = 560;
/** The height of the parts that never fold away: the title, and the frame around the text field. */
const title_height = 56;
const composer_frame = 64;

/**
 * The maximum height of the text field while the keyboard is open and the bars have folded away. Half of the
 * remaining height belongs to the messages. Undefined if nothing has to fold.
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
