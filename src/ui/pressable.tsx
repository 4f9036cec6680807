import type { Ref } from 'react';
import { Pressable as NativePressable, type PressableProps, type View } from 'react-native';

/** What every button, card, option and backdrop is made of. */
export const Pressable = (props: PressableProps & { ref?: Ref<View> }) => <NativePressable {...props} />;
