import { useRef } from 'react';
import type { GestureResponderEvent } from 'react-native';
import type { Place } from './press-timing';

/** In points: a finger that only presses moves less. The browser scrolls from 15 points on. */
const still = 5;
let start = { x: 0, y: 0 };
let frame = 0;
let look: Animation | undefined;

function end_look() {
  cancelAnimationFrame(frame);
  look?.cancel();
}

addEventListener('pointerdown', ({ x, y }) => {
  start = { x, y };
});
addEventListener('pointermove', ({ x, y }) => {
  if (Math.hypot(x - start.x, y - start.y) > still) end_look();
});

/**
 * Dims a button or a whole row softly, until the press ends or the finger moves. The browser draws an animation of
 * opacity even while the press keeps the app busy. A timer would come too late then, and so would an animated colour.
 */
function begin_look(element: Element | null, { timeStamp }: GestureResponderEvent) {
  end_look();
  // The browser reports the moves of a finger just before each frame.
  frame = requestAnimationFrame(() => {
    // From 1 on, Chromium could keep the element slightly dimmed after the end, as it would see no change.
    look = element?.animate({ opacity: [0.99, 0.6] }, { delay: 40, duration: 80, fill: 'both' });
    // Counts from the touch itself: a busy app gets the event later.
    if (look) look.startTime = timeStamp;
  });
}

/**
 * The same for the browser, where these props have other names. The pressed look also outlasts a short touch, which
 * phones see to by themselves: so it stays until the work of the press is done.
 */
export const press_timing = (place: Place) => ({
  delayPressIn: 0,
  delayPressOut: 100,
  ...(place === 'list' && {
    onPressIn: (event: GestureResponderEvent) => begin_look(event.currentTarget as unknown as Element, event),
    onPressOut: end_look,
  }),
});

export function usePressedRow() {
  const row = useRef<Element>(null);
  return {
    row,
    is_pressed: false,
    presses: {
      onPressIn: (event: GestureResponderEvent) => begin_look(row.current, event),
      onPressOut: end_look,
    },
  };
}
