import MaterialIcons from '@expo/vector-icons/MaterialIcons';
import type { ComponentProps } from 'react';
import type { StyleProp, TextStyle } from 'react-native';
import { useTokens } from './tokens';

export type IconName = ComponentProps<typeof MaterialIcons>['name'];

export interface IconProps {
  /** A glyph name of the Material icon font; names also come from the server, so any text is taken. */
  name: IconName | (string & {});
  size?: number;
  color?: string;
  style?: StyleProp<TextStyle>;
}

/** A glyph is decoration: the control around it carries the label. */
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
