import { useContext } from 'react';
import { Modal, StyleSheet, View } from 'react-native';
import { FullWindowOverlay } from 'react-native-screens';
import type { WindowProps } from './window';
import { OverWindowsContext } from './window-place';

/**
 * The system shows one modal at a time for each part of the tree: a question asked from the root would stay unseen
 * while a form is open in a modal. It gets a layer above all of them.
 */
export function Window({ root, ...modal }: WindowProps) {
  const over_windows = useContext(OverWindowsContext);
  if (!root && !over_windows) return <Modal {...modal} />;
  return (
    <FullWindowOverlay>
      <View accessibilityViewIsModal style={StyleSheet.absoluteFill}>
        {modal.children}
      </View>
    </FullWindowOverlay>
  );
}
