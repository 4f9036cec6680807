import { type DimensionValue, StyleSheet, View } from 'react-native';
import { palette, radii } from './tokens';

/** A pulsing grey bar, shown until a text has loaded. The animation is CSS, as JavaScript is busy with the rows. */
export const ShimmerBlock = ({ width, height }: { width: DimensionValue; height: number }) => (
  <View style={[styles.block, { width, height }]} />
);

const styles = StyleSheet.create({
  block: {
    borderRadius: radii.sm,
    backgroundColor: palette.gray300,
    animationKeyframes: { from: { opacity: 0.4 }, to: { opacity: 0.8 } },
    animationDuration: '700ms',
    animationTimingFunction: 'ease-in-out',
    animationDirection: 'alternate',
    animationIterationCount: 'infinite',
  } as object,
});
