/*
 * Draws a pressable button from an optional icon and title. The variant picks colours from a table
 * built out of the tokens that `useTokens` returns, and the size picks padding, height and font
 * size from a fixed table. `disabled` and `loading` both block presses and dim the button, while
 * `busy` leaves it pressable and changes only its look, through `useBusyLook`. The variant's text
 * colour also goes to an icon function and to the spinners, so they match the default title.
 */
import type { ReactNode } from 'react';
import {
  ActivityIndicator,
  type StyleProp,
  StyleSheet,
  Text,
  type TextStyle,
  View,
  type ViewStyle,
} from 'react-native';
import { type Busy, BusyMark, behind_mark, faded, useBusyLook } from './busy-mark';
import { Pressable, type PressableProps } from './pressable';
import { type Colors, radii, spacing, typography, useTokens } from './tokens';

/**
 * A variant chooses colours only: "disabled" and "off" still take presses unless the `disabled` or
 * `loading` property is set.
 */
type ButtonVariant =
  | 'primary'
  | 'secondary'
  | 'danger'
  | 'disabled'
  | 'transparent'
  | 'transparent_secondary'
  | 'transparent_border'
  | 'transparent_border_secondary'
  | 'warning'
  | 'warning_border'
  | 'off';

type ButtonSize = 'sm' | 'md' | 'lg';

export interface ButtonProps extends Pick<PressableProps, 'is_known'> {
  title?: string;
  onPress?: () => void;
  /** The server can name a variant, too. An unknown one is drawn as "primary". */
  variant?: ButtonVariant | (string & {});
  /**
   * A name that `sizes` lacks does not become "md": the box gets no padding or minimum height from
   * the table, and the title keeps the font size of `typography.body`.
   */
  size?: ButtonSize | (string & {});
  loading?: boolean;
  /** The button's work is running, or it waits for that of another one. It can still be pressed, unlike with `loading`. */
  busy?: Busy;
  disabled?: boolean;
  /** A function is given the colour of the title. */
  icon?: ReactNode | ((color: string) => ReactNode);
  /** Replaces the default style of the title. */
  button_style?: StyleProp<TextStyle>;
  style?: StyleProp<ViewStyle>;
  /** For screen readers, where the title alone doesn't say what the button does. */
  label?: string;
  testID?: string;
}

const clear = 'transparent';

/**
 * The third colour decides whether there is a border: "primary" has none, so its border width is
 * 0, while "transparent_border" gets a width of 1 in the primary colour.
 */
function looks(colors: Colors): Map<string, [background: string, text: string, border?: string]> {
  const { text, state, surface, primary, secondary } = colors;
  return new Map([
    ['primary', [primary, text.inverse]],
    ['secondary', [secondary, text.inverse]],
    ['danger', [state.error.border, text.inverse]],
    ['disabled', [surface.readonly, text.muted]],
    ['transparent', [clear, primary]],
    ['transparent_secondary', [clear, secondary]],
    ['transparent_border', [clear, primary, primary]],
    ['transparent_border_secondary', [clear, secondary, secondary]],
    ['warning', [clear, state.error.fg]],
    ['warning_border', [clear, state.error.fg, state.error.fg]],
    ['off', [clear, text.muted]],
  ]);
}

const sizes = new Map<string, { box: ViewStyle; text: TextStyle }>([
  ['sm', metrics(spacing.xs, spacing.md, typography.bodySmall.fontSize, 44)],
  ['md', metrics(spacing.sm, spacing.lg, typography.body.fontSize, 44)],
  ['lg', metrics(spacing.md, spacing.xl, typography.title.fontSize, 48)],
]);

/**
 * Must stay a function declaration: `sizes` above calls it while the module loads, when a `const`
 * down here would not be initialised yet.
 */
function metrics(paddingVertical: number, paddingHorizontal: number, fontSize: number, minHeight: number) {
  return { box: { paddingVertical, paddingHorizontal, minHeight }, text: { fontSize } };
}

export function Button({
  title,
  onPress,
  variant = 'primary',
  size = 'md',
  loading = false,
  busy,
  disabled = false,
  icon,
  button_style,
  style,
  label,
  is_known,
  testID,
}: ButtonProps) {
  const { colors } = useTokens();
  const variants = looks(colors);
  const [background, color, border] = variants.get(variant) ?? variants.get('primary')!;
  const metric = sizes.get(size);
  const off = disabled || loading;
  // Stands outside any condition, as hooks must run in the same order on each render. For work
  // begun 50 ms ago it returns undefined, then redraws the button about 150 ms later.
  const look = useBusyLook(busy);
  // While loading, the spinner takes the icon's place and the title stays.
  const lead = loading ? (
    <ActivityIndicator size="small" color={color} />
  ) : typeof icon === 'function' ? (
    icon(color)
  ) : (
    icon
  );
  // When the button is off, its opacity is 0.5 even if `look` is "faded". The caller's `style`
  // comes last, so it can override the size, colours and opacity set before it.
  return (
    <Pressable
      role="button"
      aria-label={label ?? title}
      aria-disabled={off}
      aria-busy={loading || !!busy}
      testID={testID}
      disabled={off}
      is_known={is_known}
      onPress={off ? undefined : onPress}
      android_ripple={off ? undefined : { color: colors.lightSelected, foreground: true }}
      style={[
        styles.box,
        metric?.box,
        {
          backgroundColor: background,
          borderColor: border ?? clear,
          borderWidth: border ? 1 : 0,
          opacity: off ? 0.5 : look === 'faded' ? faded.opacity : 1,
        },
        style,
      ]}
    >
      {lead ? <View style={[title && styles.lead, look === 'mark' && behind_mark]}>{lead}</View> : null}
      {title ? (
        <Text
          style={[
            button_style ?? [typography.body, metric?.text, styles.title, { color }],
            look === 'mark' && behind_mark,
          ]}
        >
          {title}
        </Text>
      ) : null}
      {look === 'mark' ? <BusyMark color={color} /> : null}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  box: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radii.md,
    overflow: 'hidden',
  },
  lead: { marginRight: spacing.sm },
  title: { textAlign: 'center', fontWeight: '500', flexShrink: 1 },
});
