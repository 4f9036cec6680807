import { CameraView } from 'expo-camera';
import { useState } from 'react';
import { runOnJS, useAnimatedReaction } from 'react-native-reanimated';
import type { LiveCameraProps } from './live-camera';

/** The live picture of the camera. In a browser the zoom is a plain property, so each change redraws this component. */
export function LiveCamera({ zoom, ...props }: LiveCameraProps) {
  const [value, set_value] = useState(() => zoom.value);
  useAnimatedReaction(
    () => zoom.value,
    now => runOnJS(set_value)(now),
  );
  return <CameraView {...props} zoom={value} />;
}
