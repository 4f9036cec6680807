import type { Ref } from 'react';
import {
  type GestureResponderEvent,
  Pressable as NativePressable,
  type PressableProps as NativeProps,
  Text,
  type TextProps,
  type View,
} from 'react-native';
import { counts } from './second-press';

export interface PressableProps extends NativeProps {
  ref?: Ref<View>;
  /**
   * What people press several times in a row, such as "step" for the way to the next record. Two quick touches both
   * count where both are for the same.
   */
  repeats?: string;
}

type Handler = ((event: GestureResponderEvent) => void) | null;

const once = (handler: Handler | undefined, repeats?: string) =>
  handler ? (event: GestureResponderEvent) => void (counts(event, repeats) && handler(event)) : undefined;

/**
 * What every button, card, option and backdrop is made of: a quick second touch doesn't press what the first one has
 * brought under the finger.
 */
export const Pressable = ({ repeats, onPress, ...props }: PressableProps) => (
  <NativePressable {...props} onPress={once(onPress, repeats)} />
);

/** A piece of a text that can be pressed. */
export const PressableText = ({ onPress, ...props }: TextProps) => (
  <Text {...props} onPress={once(onPress)} />
);
