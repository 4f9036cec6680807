import { Fragment, useEffect, useState } from 'react';
import { View } from 'react-native';
import type { AboveKeyboardProps } from './above-keyboard';

/** Browsers shrink the page for the keyboard by themselves. */
export const KeyboardWatch = Fragment;

export const useIsAboveKeyboard = () => true;
export const KeptAboveKeyboard = Fragment;

export const AboveKeyboard = ({ children, style }: AboveKeyboardProps) => (
  <View style={style} pointerEvents="box-none">
    {children}
  </View>
);

const takes_text = (target: EventTarget | null) =>
  target instanceof HTMLTextAreaElement || (target instanceof HTMLInputElement && !target.readOnly);

/**
 * Browsers don't report the keyboard, so it counts as open while a text field has the focus. Pressing a button takes
 * the focus from the field. The 300 ms delay keeps the layout still until that press is over, or the button would move
 * from under the finger.
 */
export function useKeyboardOpen(): boolean {
  const [open, set_open] = useState(() => takes_text(document.activeElement));
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const look = () => {
      clearTimeout(timer);
      if (takes_text(document.activeElement)) set_open(true);
      else timer = setTimeout(() => set_open(takes_text(document.activeElement)), 300);
    };
    document.addEventListener('focusin', look);
    document.addEventListener('focusout', look);
    return () => {
      clearTimeout(timer);
      document.removeEventListener('focusin', look);
      document.removeEventListener('focusout', look);
    };
  }, []);
  return open;
}
