import { observer } from 'mobx-react-lite';
import { createContext, type ReactNode, useContext } from 'react';
import { Platform, type StyleProp, View, type ViewStyle } from 'react-native';
import { KeyboardAvoidingView, KeyboardProvider, useKeyboardState } from 'react-native-keyboard-controller';
import { is_covered } from '../ui/toast';

/** Around the whole app: follows the keyboard in all its windows. */
export const KeyboardWatch = ({ children }: { children: ReactNode }) => (
  <KeyboardProvider preload={false}>{children}</KeyboardProvider>
);

/** Whether the keyboard takes part of the window. */
export const useKeyboardOpen = () => useKeyboardState(({ isVisible }) => isVisible);

const AvoidedContext = createContext(false);

/** Whether this part of a window ends at the keyboard already. */
export const useIsAboveKeyboard = () => useContext(AvoidedContext);

export interface AboveKeyboardProps {
  children: ReactNode;
  style?: StyleProp<ViewStyle>;
  /** For the outermost part of a window, whatever that was opened from. */
  in_window?: boolean;
  /** For content that iOS scrolls clear of the keyboard by itself. */
  scrolls?: boolean;
  /** False for what is not in front: it would be laid out anew for nothing. */
  enabled?: boolean;
}

/**
 * Ends where the keyboard begins. Neither system makes that room: Android's windows reach below the keyboard since
 * they reach below the bars.
 */
export const AboveKeyboard = observer((props: AboveKeyboardProps) => {
  const { children, style, in_window, scrolls, enabled = true } = props;
  const is_inside = useContext(AvoidedContext) && !in_window;
  if (is_inside || (scrolls && Platform.OS === 'ios')) return <View style={style}>{children}</View>;
  return (
    <KeyboardAvoidingView
      behavior="padding"
      automaticOffset
      // Below a window it would be laid out anew for nothing, and a list drop the row that opened the window.
      enabled={enabled && (in_window || !is_covered())}
      style={style}
      pointerEvents="box-none"
    >
      <AvoidedContext value>{children}</AvoidedContext>
    </KeyboardAvoidingView>
  );
});
