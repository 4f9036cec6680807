import { Fragment } from 'react';
import { View } from 'react-native';
import type { AboveKeyboardProps } from './above-keyboard';

/** A browser makes room for the keyboard by itself. */
export const KeyboardWatch = Fragment;

export const AboveKeyboard = ({ children, style }: AboveKeyboardProps) => (
  <View style={style} pointerEvents="box-none">
    {children}
  </View>
);
