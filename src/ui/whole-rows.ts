import { useWindowDimensions } from 'react-native';

/** In points at normal text size. The smallest phones are 320 wide. */
const least_for_two = 300;

/**
 * True when the window is too narrow for two values side by side, because the phone's text is large or the browser is
 * zoomed. Each value then gets a row of its own.
 */
export function useWholeRows(): boolean {
  const { width, fontScale } = useWindowDimensions();
  return width / fontScale < least_for_two;
}
