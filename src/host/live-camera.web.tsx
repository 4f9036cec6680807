import { CameraView } from 'expo-camera';
import { useState } from 'react';
import { runOnJS, useAnimatedReaction } from 'react-native-reanimated';
import type { LiveCameraProps } from './live-camera';

/** What the camera sees. A browser's picture takes its zoom as a property; only this component is drawn for it. */
export function LiveCamera({ zoom, ...props }: LiveCameraProps) {
  const [value, set_value] = useState(() => zoom.value);
  useAnimatedReaction(
    () => zoom.value,
    now => runOnJS(set_value)(now),
  );
  return <CameraView {...props} zoom={value} />;
}
