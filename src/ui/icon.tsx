import MaterialIcons from '@expo/vector-icons/MaterialIcons';
import type { ComponentProps } from 'react';
import type { StyleProp, TextStyle } from 'react-native';
import { useTokens } from './tokens';

export type IconName = ComponentProps<typeof MaterialIcons>['name'];

export interface IconProps {
  /** Name of an icon in the Material font. The server can send any text; an unknown name shows a question mark. */
  name: IconName | (string & {});
  size?: number;
  color?: string;
  style?: StyleProp<TextStyle>;
}

/** Hidden from screen readers: the control around the icon carries the label. */
export function Icon({ name, size = 24, color, style }: IconProps) {
  const { colors } = useTokens();
  const known = name in MaterialIcons.glyphMap ? (name as IconName) : 'help-outline';
  return (
    <MaterialIcons
      name={known}
      size={size}
      color={color ?? colors.text.primary}
      style={style}
      aria-hidden
      selectable={false}
    />
  );
}
