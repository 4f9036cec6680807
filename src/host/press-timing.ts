/** Where a button lies: in a list, in another scroll view, or on what doesn't scroll. */
export type Place = 'list' | 'page' | undefined;

/**
 * Props that say when a button changes to its pressed look. On what scrolls it waits, or a card would flash whenever a
 * finger starts to scroll.
 */
export const press_timing = (place: Place): object => ({ unstable_pressDelay: place ? 100 : 0 });

/** Whether the finger on the screen seems to begin to scroll. On phones the wait above is long enough to know. */
export const is_finger_moving = () => false;

export const draw_at_once = (change: () => void) => change();
