import { VirtualizedListContextResetter } from '@react-native/virtualized-lists/Lists/VirtualizedListContext';
import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { Animated, type ModalProps, StyleSheet, View } from 'react-native';
import { FullWindowOverlay } from 'react-native-screens';
import { is_system_sheet_open } from '../host/system-sheet';
import { useClosedKeyboard } from './open-windows';
import { WindowBars } from './safe-area';

const appearing = 150;

/**
 * A window above the app and all earlier windows. React Native's `Modal` has two faults on iOS: a modal doesn't open
 * while another one closes, and one that closes together with a modal above it stays, invisible, and takes all touches.
 */
export const Window = ({ visible = true, ...props }: ModalProps) => (visible ? <Layer {...props} /> : null);

const Layer = observer(({ animationType = 'none', children }: ModalProps) => {
  useClosedKeyboard(true);
  const [opacity] = useState(() => new Animated.Value(animationType === 'none' ? 1 : 0));
  useEffect(() => {
    Animated.timing(opacity, { toValue: 1, duration: appearing, useNativeDriver: false }).start();
  }, [opacity]);
  // iOS puts these windows back in front whenever a view is added, also over its own sheets. So hide them.
  const makes_way = is_system_sheet_open();
  return (
    <FullWindowOverlay unstable_accessibilityContainerViewIsModal={!makes_way}>
      <View
        accessibilityViewIsModal={!makes_way}
        accessibilityElementsHidden={makes_way}
        pointerEvents={makes_way ? 'none' : 'auto'}
        // Claims touches, so that they don't also press the control that opened the window.
        onStartShouldSetResponder={() => true}
        style={[StyleSheet.absoluteFill, makes_way && styles.unseen]}
      >
        <Animated.View style={[StyleSheet.absoluteFill, { opacity }]}>
          {/* A list in this window isn't nested in the list that opened the window. */}
          <VirtualizedListContextResetter>
            <WindowBars>{children}</WindowBars>
          </VirtualizedListContextResetter>
        </Animated.View>
      </View>
    </FullWindowOverlay>
  );
});

const styles = StyleSheet.create({
  // Only invisible, not removed: lists keep their scroll position.
  unseen: { opacity: 0 },
});
