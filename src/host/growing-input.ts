import type { RefObject } from 'react';
import type { TextInput } from 'react-native';

/** Does nothing here: a phone's text inputs grow with their text. */
export function useGrowingInput(
  _input: RefObject<TextInput | null>,
  _text: string,
  _placeholder: string,
): void {}
