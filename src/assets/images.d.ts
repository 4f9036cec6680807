/**
 * Lets a '.png' import type-check as a React Native image source.
 */
declare module '*.png' {
  import type { ImageSourcePropType } from 'react-native';

  const image: ImageSourcePropType;
  export default image;
}
