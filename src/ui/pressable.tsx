import type { Ref } from 'react';
import {
  type GestureResponderEvent,
  Pressable as NativePressable,
  type PressableProps as NativeProps,
  Text,
  type TextProps,
  type View,
} from 'react-native';
import { space_presses } from '../host/keys';
import { counts } from './second-press';

export interface PressableProps extends NativeProps {
  ref?: Ref<View>;
  /**
   * What people press several times in a row, such as "step" for the way to the next record. Two quick touches both
   * count where both are for the same. What shows a state needs no name. Asked when it is pressed.
   */
  repeats?: string | (() => string | undefined);
  /** People know that it comes here, and press it before they could read it. */
  is_known?: boolean;
}

type Handler = ((event: GestureResponderEvent) => void) | null;

/** By what a control tells screen readers: who sees its new state may correct it, or go on with the one beside it. */
const state_of = ({ role, 'aria-expanded': expanded }: PressableProps) =>
  role === 'checkbox' || role === 'radio' || role === 'tab'
    ? role
    : role === 'button' && expanded !== undefined
      ? 'part'
      : undefined;

/** Keyboards press these by Space, too. */
const controls = new Set<unknown>(['checkbox', 'radio', 'tab', 'option', 'menuitem']);

const once = (handler: Handler | undefined, repeats?: PressableProps['repeats'], is_known?: boolean) =>
  handler
    ? (event: GestureResponderEvent) => {
        const name = typeof repeats === 'function' ? repeats() : repeats;
        if (counts(event, name, is_known)) handler(event);
      }
    : undefined;

/**
 * What every button, card, option and backdrop is made of: a quick second touch doesn't press what the first one has
 * brought under the finger.
 */
export const Pressable = ({ repeats, is_known, onPress, ...props }: PressableProps) => (
  <NativePressable
    {...(controls.has(props.role) && space_presses)}
    {...props}
    onPress={once(onPress, repeats ?? state_of(props), is_known)}
  />
);

/** A piece of a text that can be pressed. */
export const PressableText = ({ onPress, ...props }: TextProps) => (
  <Text {...props} onPress={once(onPress)} />
);
