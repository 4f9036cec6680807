/*
 * Draws a button that floats over its parent at one of five fixed places, either as a circle with
 * an icon or, when `extended`, as a pill that can also show the title. `look` turns the variant
 * into a content colour and a box style, and `places` supplies the offsets. While loading, a
 * spinner replaces both icon and title, and presses are blocked just as with `disabled`.
 */
import {
  ActivityIndicator,
  type StyleProp,
  StyleSheet,
  Text,
  type TextStyle,
  type ViewStyle,
} from 'react-native';
import { Icon, type IconProps } from './icon';
import { Pressable } from './pressable';
import { type Colors, elevation, radii, spacing, useTokens } from './tokens';

type FloatingPosition = 'bottom_right' | 'bottom_left' | 'top_right' | 'top_left' | 'bottom_center';

interface FloatingButtonProps {
  onPress?: () => void;
  /**
   * Its name is also what screen readers get if both `label` and `title` are missing.
   */
  icon?: IconProps['name'];
  /** Shown only when `extended`, but always read by screen readers. */
  title?: string;
  variant?: 'primary' | 'secondary' | 'transparent' | (string & {});
  position?: FloatingPosition;
  extended?: boolean;
  loading?: boolean;
  disabled?: boolean;
  /**
   * Defaults to 22 in a pill and 28 in a circle. That default reads `extended`, which therefore
   * has to come before it in the parameter list.
   */
  iconSize?: number;
  /**
   * Applied to the icon, not to the title or the box.
   */
  button_style?: StyleProp<TextStyle>;
  style?: StyleProp<ViewStyle>;
  label?: string;
}

/**
 * These offsets count from the parent's edges, since `styles.base` is positioned absolutely.
 * "bottom_right" sits higher than the other bottom places by `spacing.lg`.
 */
const places: { [name in FloatingPosition]: ViewStyle } = {
  bottom_right: { right: spacing.md, bottom: spacing.xxl + spacing.lg },
  bottom_left: { left: spacing.md, bottom: spacing.xxl },
  top_right: { right: spacing.md, top: spacing.xxl },
  top_left: { left: spacing.md, top: spacing.xxl },
  bottom_center: { alignSelf: 'center', bottom: spacing.xxl },
};

/**
 * Any other variant name ends at the last return: a plain surface with the primary text colour,
 * not the look of "primary".
 */
function look(variant: string, colors: Colors): { color: string; box: ViewStyle } {
  const { primary, secondary, surface, text } = colors;
  if (variant === 'primary' || variant === 'secondary')
    return {
      color: text.inverse,
      box: { backgroundColor: variant === 'primary' ? primary : secondary, ...elevation.high },
    };
  if (variant === 'transparent')
    return {
      color: primary,
      box: { backgroundColor: surface.default, borderWidth: 1, borderColor: primary, ...elevation.low },
    };
  return { color: text.primary, box: { backgroundColor: surface.default, ...elevation.high } };
}

export function FloatingButton({
  onPress,
  icon,
  title,
  variant = 'primary',
  position = 'bottom_right',
  extended = false,
  loading = false,
  disabled = false,
  iconSize = extended ? 22 : 28,
  button_style,
  style,
  label,
}: FloatingButtonProps) {
  const { colors } = useTokens();
  const off = disabled || loading;
  const { color, box } = look(variant, colors);
  // The order of the styles matters: `style` follows the place and the box, so a caller can shift
  // the button, for example with its own `bottom`, or recolour it.
  return (
    <Pressable
      role="button"
      aria-label={label ?? title ?? icon}
      aria-disabled={off}
      aria-busy={loading}
      disabled={off}
      onPress={off ? undefined : onPress}
      android_ripple={off ? undefined : { color: colors.lightSelected }}
      style={[
        styles.base,
        extended ? styles.pill : styles.circle,
        box,
        places[position],
        { opacity: off ? 0.55 : 1 },
        style,
      ]}
    >
      {loading ? (
        <ActivityIndicator size="small" color={color} />
      ) : (
        <>
          {icon ? <Icon name={icon} size={iconSize} color={color} style={button_style} /> : null}
          {extended && title ? (
            <Text style={[styles.title, { color }, !!icon && { marginLeft: spacing.sm }]}>{title}</Text>
          ) : null}
        </>
      )}
    </Pressable>
  );
}

/**
 * The circle's radius is half its width of 56. The pill has no fixed width, so it grows with its
 * title.
 */
const styles = StyleSheet.create({
  base: { position: 'absolute', flexDirection: 'row', alignItems: 'center', justifyContent: 'center' },
  circle: { width: 56, height: 56, borderRadius: 28 },
  pill: {
    minHeight: 48,
    borderRadius: radii.pill,
    paddingVertical: spacing.sm,
    paddingHorizontal: spacing.lg,
  },
  title: { fontWeight: '600', fontSize: 15 },
});
