import { createContext, type Ref, useContext } from 'react';
import {
  type GestureResponderEvent,
  Pressable as NativePressable,
  type PressableProps as NativeProps,
  StyleSheet,
  Text,
  type TextProps,
  type View,
} from 'react-native';
import { space_presses } from '../host/keys';
import { type Place, press_timing } from '../host/press-timing';
import { MovedAt } from './moved-rows';
import { after_pressed_look, note_pressed_look } from './pressed-look';
import { is_aimed, is_intended } from './second-press';
import { finish_typed_edit } from './typed-edit';

export interface PressableProps extends NativeProps {
  ref?: Ref<View>;
  /** By default, a button is dimmed while it is pressed. A function replaces this look by its own. */
  style?: NativeProps['style'];
  /**
   * Names an action that users repeat quickly, such as "step" for the next record. A quick second touch counts if it
   * has the same name as the first. Controls with a visible state, such as checkboxes, have a name by default. A
   * function is called at each press.
   */
  repeats?: string | (() => string | undefined);
  /** Set for a button that users expect here and press without reading it. A quick touch on it counts sooner. */
  is_known?: boolean;
}

type Handler = ((event: GestureResponderEvent) => void) | null;

/**
 * The default for `repeats`. Checkboxes, radio buttons, tabs and expandable buttons show their new state at once. So a
 * quick second press corrects the first one, or is meant for the control beside it.
 */
const state_of = ({ role, 'aria-expanded': expanded }: PressableProps) =>
  role === 'checkbox' || role === 'radio' || role === 'tab'
    ? role
    : role === 'button' && expanded !== undefined
      ? 'part'
      : undefined;

/** Roles of controls that the Space key presses, too. */
const controls = new Set<unknown>(['checkbox', 'radio', 'tab', 'option', 'menuitem']);

const once = (
  handler: Handler | undefined,
  { repeats, is_known }: Pick<PressableProps, 'repeats' | 'is_known'> = {},
  moved_at = () => Number.NEGATIVE_INFINITY,
) =>
  handler
    ? (event: GestureResponderEvent) => {
        if (!is_aimed(event, moved_at())) return;
        const name = typeof repeats === 'function' ? repeats() : repeats;
        if (!is_intended(event, name, is_known)) return;
        after_pressed_look(() => {
          finish_typed_edit();
          handler(event);
        });
      }
    : undefined;

/** Set by the scroll views and lists. */
export const PressPlace = createContext<Place>(undefined);

/** The base of every button, card and option. A quick second touch doesn't press what has only just appeared. */
export function Pressable({ repeats, is_known, style, onPress, onPressIn, ...props }: PressableProps) {
  const timing = press_timing(useContext(PressPlace));
  const moved_at = useContext(MovedAt);
  return (
    <NativePressable
      {...(controls.has(props.role) && space_presses)}
      {...timing}
      {...props}
      style={state => {
        const pressed = state.pressed && !timing.onPressIn;
        return typeof style === 'function'
          ? style({ ...state, pressed })
          : [style, pressed && styles.pressed];
      }}
      onPressIn={event => {
        note_pressed_look();
        (onPressIn ?? timing.onPressIn)?.(event);
      }}
      onPress={once(onPress, { repeats: repeats ?? state_of(props), is_known }, moved_at)}
    />
  );
}

/** A part of a text that can be pressed. */
export const PressableText = ({ onPress, ...props }: TextProps) => (
  <Text {...props} onPress={once(onPress)} />
);

const styles = StyleSheet.create({ pressed: { opacity: 0.6 } });
