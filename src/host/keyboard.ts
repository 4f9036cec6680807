import { KeyboardEvents } from 'react-native-keyboard-controller';

/** Reports when the keyboard comes and goes, also in a window over the app. */
export function watch_keyboard(report: (open: boolean) => void): () => void {
  const shown = KeyboardEvents.addListener('keyboardDidShow', () => report(true));
  const hidden = KeyboardEvents.addListener('keyboardDidHide', () => report(false));
  return () => {
    shown.remove();
    hidden.remove();
  };
}
