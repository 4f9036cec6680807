import { useWindowDimensions } from 'react-native';

/** Whether a phone is in landscape. With the keyboard open, the window then has room for little more than one row. */
export function useIsPhoneLandscape(): boolean {
  const { width, height } = useWindowDimensions();
  return height < 480 && width >= 560;
}
