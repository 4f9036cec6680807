import { VirtualizedListContextResetter } from '@react-native/virtualized-lists/Lists/VirtualizedListContext';
import { useEffect, useState } from 'react';
import { Animated, type ModalProps, StyleSheet, View } from 'react-native';
import { FullWindowOverlay } from 'react-native-screens';

const appearing = 150;

/**
 * A layer above the app and the layers before it. The system's own modals are no use here: none comes while another
 * one leaves, and one that leaves together with another above it stays, unseen, and takes every touch.
 */
export const Window = ({ visible = true, ...props }: ModalProps) => (visible ? <Layer {...props} /> : null);

function Layer({ animationType = 'none', children }: ModalProps) {
  const [opacity] = useState(() => new Animated.Value(animationType === 'none' ? 1 : 0));
  useEffect(() => {
    Animated.timing(opacity, { toValue: 1, duration: appearing, useNativeDriver: false }).start();
  }, [opacity]);
  return (
    <FullWindowOverlay>
      <View
        accessibilityViewIsModal
        // What is pressed here is no press on what the window was opened from.
        onStartShouldSetResponder={() => true}
        style={StyleSheet.absoluteFill}
      >
        <Animated.View style={[StyleSheet.absoluteFill, { opacity }]}>
          {/* A list in here is none of the list that the window was opened from. */}
          <VirtualizedListContextResetter>{children}</VirtualizedListContextResetter>
        </Animated.View>
      </View>
    </FullWindowOverlay>
  );
}
