import { TextInput } from 'react-native';
import { KeyboardEvents } from 'react-native-keyboard-controller';

/** The input that is typed in. Phones know their views by what browsers ask of elements. */
export const focused_input = () => TextInput.State.currentlyFocusedInput() as unknown as Element | null;

/** Reports when the keyboard comes and goes, also in a window over the app. */
export function watch_keyboard(report: (open: boolean) => void): () => void {
  const shown = KeyboardEvents.addListener('keyboardDidShow', () => report(true));
  const hidden = KeyboardEvents.addListener('keyboardDidHide', () => report(false));
  return () => {
    shown.remove();
    hidden.remove();
  };
}
