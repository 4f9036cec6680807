import type { RefObject } from 'react';
import type { TextInput } from 'react-native';

/** The phone's inputs grow with their text by themselves. */
export function useGrowingInput(
  _input: RefObject<TextInput | null>,
  _text: string,
  _placeholder: string,
): void {}
