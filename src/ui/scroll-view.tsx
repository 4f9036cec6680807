import type { Ref } from 'react';
import { ScrollView as NativeScrollView, type ScrollViewProps } from 'react-native';
import { PressPlace } from './pressable';

export type ScrollView = NativeScrollView;

/**
 * The base of everything that scrolls, except for long lists (`VirtualList`). React Native's own lets the first press
 * only close the keyboard, so that "Save" would do nothing.
 */
export const ScrollView = (props: ScrollViewProps & { ref?: Ref<NativeScrollView> }) => (
  <PressPlace value="page">
    <NativeScrollView keyboardShouldPersistTaps="handled" {...props} />
  </PressPlace>
);
