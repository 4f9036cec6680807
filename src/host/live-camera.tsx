import { CameraView } from 'expo-camera';
import type { ComponentProps, Ref } from 'react';
import Animated, { type SharedValue, useAnimatedProps } from 'react-native-reanimated';

export type LiveCameraRef = CameraView;

export interface LiveCameraProps extends Omit<ComponentProps<typeof CameraView>, 'zoom'> {
  ref?: Ref<LiveCameraRef>;
  /** From 0 to 1. Changes reach the camera without a redraw. */
  zoom: SharedValue<number>;
}

const Animatable = Animated.createAnimatedComponent(CameraView);

/** The live picture of the camera. */
export function LiveCamera({ zoom, ref, ...props }: LiveCameraProps) {
  const animated = useAnimatedProps(() => ({ zoom: zoom.value }));
  return <Animatable {...props} ref={ref} animatedProps={animated} />;
}
