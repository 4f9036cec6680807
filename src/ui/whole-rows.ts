import { useWindowDimensions } from 'react-native';

/** In points at normal text size: narrower windows show one value per row. The smallest phones have 320. */
const least_for_two = 300;

/** True when two values don't fit side by side, because the text is large or the browser is zoomed. */
export function useWholeRows(): boolean {
  const { width, fontScale } = useWindowDimensions();
  return width / fontScale < least_for_two;
}

/** The most lines for a name that has this many at normal text size. Large text fits fewer words into each line. */
export function useLines(normal: number): number {
  return useWholeRows() ? 3 * normal : normal;
}
