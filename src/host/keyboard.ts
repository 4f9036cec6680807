import { Keyboard } from 'react-native';

/** Reports when the keyboard comes and goes. */
export function watch_keyboard(report: (open: boolean) => void): () => void {
  const shown = Keyboard.addListener('keyboardDidShow', () => report(true));
  const hidden = Keyboard.addListener('keyboardDidHide', () => report(false));
  return () => {
    shown.remove();
    hidden.remove();
  };
}
