/*
 * Fades a grey bar in and out for as long as it is mounted, with an endless animation that stops
 * on unmount.
 */
import { useEffect, useState } from 'react';
import { Animated, type DimensionValue, Easing } from 'react-native';
import { palette, radii } from './tokens';

/** A pulsing grey bar, shown until a text has loaded. */
export function ShimmerBlock({ width, height }: { width: DimensionValue; height: number }) {
  const [opacity] = useState(() => new Animated.Value(0.4));
  useEffect(() => {
    const easing = Easing.inOut(Easing.ease);
    const to = (toValue: number) =>
      Animated.timing(opacity, { toValue, duration: 700, easing, useNativeDriver: true });
    // One round takes 1400 ms and ends at 0.4, the value it starts from, so the loop repeats
    // without a jump.
    const pulse = Animated.loop(Animated.sequence([to(0.8), to(0.4)]));
    pulse.start();
    return () => pulse.stop();
  }, [opacity]);
  return (
    <Animated.View
      style={{ width, height, opacity, borderRadius: radii.sm, backgroundColor: palette.gray300 }}
    />
  );
}
