import { observer } from 'mobx-react-lite';
import { createContext, type ReactNode, useContext } from 'react';
import { Platform, type StyleProp, View, type ViewStyle } from 'react-native';
import { KeyboardAvoidingView, KeyboardProvider, useKeyboardState } from 'react-native-keyboard-controller';
import { is_covered } from '../ui/toast';

/** Wraps the whole app, and tracks the keyboard for all its windows. */
export const KeyboardWatch = ({ children }: { children: ReactNode }) => (
  <KeyboardProvider preload={false}>{children}</KeyboardProvider>
);

/** Whether the keyboard covers part of the window. */
export const useKeyboardOpen = () => useKeyboardState(({ isVisible }) => isVisible);

const AvoidedContext = createContext(false);

/** True if something around the component already keeps its focused input above the keyboard. */
export const useIsAboveKeyboard = () => useContext(AvoidedContext);

/**
 * For the content of a scroll view that keeps the focused input above the keyboard. If a form inside did the same, both
 * would scroll, and move the input out of sight.
 */
export const KeptAboveKeyboard = ({ children }: { children: ReactNode }) => (
  <AvoidedContext value>{children}</AvoidedContext>
);

export interface AboveKeyboardProps {
  children: ReactNode;
  style?: StyleProp<ViewStyle>;
  /** Set on the outermost view of a window: it avoids the keyboard even if the window's opener does so, too. */
  in_window?: boolean;
  /** Set for scrolling content. iOS itself scrolls its focused input above the keyboard. */
  scrolls?: boolean;
  /** False for a screen in the background, which needs no new layout when the keyboard opens. */
  enabled?: boolean;
}

/**
 * A view that ends where the keyboard begins. Neither system shrinks the window for the keyboard: Android stopped doing
 * so when windows began to extend below the system bars.
 */
export const AboveKeyboard = observer((props: AboveKeyboardProps) => {
  const { children, style, in_window, scrolls, enabled = true } = props;
  const is_inside = useContext(AvoidedContext) && !in_window;
  if (is_inside || (scrolls && Platform.OS === 'ios')) return <View style={style}>{children}</View>;
  return (
    <KeyboardAvoidingView
      behavior="padding"
      automaticOffset
      // Don't resize the screen below an open window: a list could unmount the row that opened the window.
      enabled={enabled && (in_window || !is_covered())}
      style={style}
      pointerEvents="box-none"
    >
      <AvoidedContext value>{children}</AvoidedContext>
    </KeyboardAvoidingView>
  );
});
