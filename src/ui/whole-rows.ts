import { useWindowDimensions } from 'react-native';

/** In points of the usual text size. The smallest phones have 320. */
const least_for_two = 300;

/**
 * True where two values side by side can't be read: the phone's text is large, or the browser is zoomed. Each takes a
 * whole row then.
 */
export function useWholeRows(): boolean {
  const { width, fontScale } = useWindowDimensions();
  return width / fontScale < least_for_two;
}
