import { VirtualizedListContextResetter } from '@react-native/virtualized-lists/Lists/VirtualizedListContext';
import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { Animated, type ModalProps, StyleSheet, View } from 'react-native';
import { FullWindowOverlay } from 'react-native-screens';
import { is_system_sheet_open } from '../host/system-sheet';
import { WindowBars } from './safe-area';

const appearing = 150;

/**
 * A layer above the app and the layers before it. The system's own modals are no use here: none comes while another
 * one leaves, and one that leaves together with another above it stays, unseen, and takes every touch.
 */
export const Window = ({ visible = true, ...props }: ModalProps) => (visible ? <Layer {...props} /> : null);

const Layer = observer(({ animationType = 'none', children }: ModalProps) => {
  const [opacity] = useState(() => new Animated.Value(animationType === 'none' ? 1 : 0));
  useEffect(() => {
    Animated.timing(opacity, { toValue: 1, duration: appearing, useNativeDriver: false }).start();
  }, [opacity]);
  // These layers come back to the front whenever something is added to the window, also over the system's sheets.
  const makes_way = is_system_sheet_open();
  return (
    <FullWindowOverlay unstable_accessibilityContainerViewIsModal={!makes_way}>
      <View
        accessibilityViewIsModal={!makes_way}
        accessibilityElementsHidden={makes_way}
        pointerEvents={makes_way ? 'none' : 'auto'}
        // What is pressed here is no press on what the window was opened from.
        onStartShouldSetResponder={() => true}
        style={[StyleSheet.absoluteFill, makes_way && styles.unseen]}
      >
        <Animated.View style={[StyleSheet.absoluteFill, { opacity }]}>
          {/* A list in here is none of the list that the window was opened from. */}
          <VirtualizedListContextResetter>
            <WindowBars>{children}</WindowBars>
          </VirtualizedListContextResetter>
        </Animated.View>
      </View>
    </FullWindowOverlay>
  );
});

const styles = StyleSheet.create({
  // Still laid out: lists keep their place.
  unseen: { opacity: 0 },
});
