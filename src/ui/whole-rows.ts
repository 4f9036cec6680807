import { useWindowDimensions } from 'react-native';

/** In points at normal text size: narrower windows show one value per row. The smallest phones have 320. */
const least_for_two = 300;

/** True when two values don't fit side by side, because the text is large or the browser is zoomed. */
export function useWholeRows(): boolean {
  const { width, fontScale } = useWindowDimensions();
  return width / fontScale < least_for_two;
}
