import { type StyleProp, StyleSheet, type TextStyle, type ViewStyle } from 'react-native';
import { type Busy, BusyMark, behind_mark, faded, useBusyLook } from './busy-mark';
import { Icon, type IconProps } from './icon';
import { Pressable, type PressableProps } from './pressable';
import { type Colors, palette, radii, useTokens } from './tokens';

export interface IconButtonProps extends Pick<PressableProps, 'repeats' | 'is_known'> {
  name: IconProps['name'];
  size?: number;
  /** A colour key ("primary", "secondary", "warning", "danger", "muted") or a colour. */
  color?: string;
  onPress?: () => void;
  disabled?: boolean;
  /** The button's work is running, or it waits for that of another one. It can still be pressed. */
  busy?: Busy;
  style?: StyleProp<TextStyle>;
  /** Style of the pressable area around the icon. It can replace the minimum size. */
  containerStyle?: StyleProp<ViewStyle>;
  /** Says what the button does, for screen readers and tests: an icon has no text. */
  label: string;
  testID?: string;
}

function glyph_color(colors: Colors, color?: string): string {
  const keys = new Map([
    ['primary', colors.primary],
    ['secondary', colors.secondary],
    ['warning', palette.amber600],
    ['danger', colors.state.error.border],
    ['muted', colors.text.muted],
  ]);
  return color ? (keys.get(color) ?? color) : colors.text.primary;
}

export function IconButton({
  name,
  size = 24,
  color,
  onPress,
  disabled = false,
  busy,
  containerStyle,
  style,
  label,
  repeats,
  is_known,
  testID,
}: IconButtonProps) {
  const { colors } = useTokens();
  const look = useBusyLook(busy);
  return (
    <Pressable
      role="button"
      aria-label={label}
      aria-disabled={disabled}
      aria-busy={!!busy}
      testID={testID}
      disabled={disabled}
      repeats={repeats}
      is_known={is_known}
      onPress={disabled ? undefined : onPress}
      android_ripple={disabled ? undefined : { color: colors.lightSelected, radius: 64, foreground: true }}
      style={[styles.circle, disabled && styles.off, look === 'faded' && faded, styles.reach, containerStyle]}
    >
      <Icon
        name={name}
        size={size}
        color={glyph_color(colors, color)}
        style={[style, look === 'mark' && behind_mark]}
      />
      {look === 'mark' ? <BusyMark color={glyph_color(colors, color)} /> : null}
    </Pressable>
  );
}

/** Minimum size of a touch target, however small the icon. */
const smallest_target = 44;

/** A negative margin that moves an icon of this size to the edge. The touch target around it would keep it away. */
export const to_edge = (size: number) => -Math.max(0, (smallest_target - size) / 2);

const styles = StyleSheet.create({
  off: { opacity: 0.4 },
  reach: { minWidth: smallest_target, minHeight: smallest_target },
  circle: { borderRadius: radii.pill, overflow: 'hidden', alignItems: 'center', justifyContent: 'center' },
});
