import { useWindowDimensions } from 'react-native';

/** A phone on its side: beside the keyboard, little more than one row is left of the window. */
export function useOnItsSide(): boolean {
  const { width, height } = useWindowDimensions();
  return height < 480 && width >= 560;
}
