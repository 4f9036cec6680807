import { type Ref, useState } from 'react';
import type { PressableProps, View } from 'react-native';

/** Where a button lies: in a list, in another scroll view, or on what doesn't scroll. */
export type Place = 'list' | 'page' | undefined;

/**
 * Props that say when a button changes to its pressed look. On what scrolls it waits, or a card would flash whenever a
 * finger starts to scroll. With `onPressIn`, they also draw this look.
 */
export const press_timing = (place: Place): Pick<PressableProps, 'onPressIn' | 'unstable_pressDelay'> => ({
  unstable_pressDelay: place ? 100 : 0,
});

/**
 * The pressed look of a whole row of a list. `row` is the ref of its view, and `presses` are props of the buttons in it
 * that press it. While `is_pressed`, it needs another colour. In the browser, this hook changes its look itself.
 */
export function usePressedRow() {
  const [is_pressed, set_pressed] = useState(false);
  return {
    row: undefined as Ref<View> | undefined,
    is_pressed,
    presses: { onPressIn: () => set_pressed(true), onPressOut: () => set_pressed(false) },
  };
}
