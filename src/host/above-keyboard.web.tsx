import { Fragment, useEffect, useState } from 'react';
import { View } from 'react-native';
import type { AboveKeyboardProps } from './above-keyboard';

/** A browser makes room for the keyboard by itself. */
export const KeyboardWatch = Fragment;

export const useIsAboveKeyboard = () => true;

export const AboveKeyboard = ({ children, style }: AboveKeyboardProps) => (
  <View style={style} pointerEvents="box-none">
    {children}
  </View>
);

const takes_text = (target: EventTarget | null) =>
  target instanceof HTMLTextAreaElement || (target instanceof HTMLInputElement && !target.readOnly);

/**
 * Browsers don't tell: the keyboard is open while a field has the focus. Pressing a button takes that from the field;
 * what the keyboard had pushed away comes back a little later, or it would move the button from under the finger.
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
