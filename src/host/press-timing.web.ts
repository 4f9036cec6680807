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
