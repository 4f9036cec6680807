import { flushSync } from 'react-dom';
import type { Place } from './press-timing';

/**
 * The same for the browser, where these props have other names. There only the rows of lists wait, and shorter, because
 * drawing takes longer than on phones. The pressed look also outlasts a short touch, which phones see to by themselves:
 * so it stays until the work of the press is done.
 */
export const press_timing = (place: Place): object => ({
  delayPressIn: place === 'list' ? 40 : 0,
  delayPressOut: 100,
});

/** In points: a finger that only presses moves less. The browser scrolls from 15 points on. */
const still = 5;
let start = { x: 0, y: 0 };
let is_moving = false;
addEventListener('pointerdown', ({ x, y }) => {
  start = { x, y };
  is_moving = false;
});
addEventListener('pointermove', ({ x, y }) => {
  is_moving ||= Math.hypot(x - start.x, y - start.y) > still;
});

export const is_finger_moving = () => is_moving;

/** Draws a pressed look that comes after a wait. React would put it behind the browser's other work. */
export const draw_at_once = (change: () => void) => flushSync(change);
