import { TextInput } from 'react-native';
import { KeyboardEvents } from 'react-native-keyboard-controller';

/** The focused text input. React Native's views have the DOM methods that callers use, so the type is the browser's. */
export const focused_input = () => TextInput.State.currentlyFocusedInput() as unknown as Element | null;

/** Reports when the keyboard opens and closes, also for windows over the app. */
export function watch_keyboard(report: (open: boolean) => void): () => void {
  const shown = KeyboardEvents.addListener('keyboardDidShow', () => report(true));
  const hidden = KeyboardEvents.addListener('keyboardDidHide', () => report(false));
  return () => {
    shown.remove();
    hidden.remove();
  };
}
