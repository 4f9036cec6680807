/*
 * Draws a check box that keeps no state of its own: the tick follows `value`, and a press only
 * hands the opposite value to `onChange`, so the box changes once its owner passes the new value
 * back.
 */
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { Icon } from './icon';
import { Pressable } from './pressable';
import { radii, spacing, typography, useTokens } from './tokens';

interface CheckBoxProps {
  value: boolean;
  /**
   * Without it the box still accepts presses, but they have no effect.
   */
  onChange?: (value: boolean) => void;
  disabled?: boolean;
  /** Read by screen readers, and shown beside the box unless `hide_label` is set. */
  label: string;
  /**
   * The label still reaches screen readers, as it is set on the pressable row and not taken from
   * the visible text.
   */
  hide_label?: boolean;
  style?: StyleProp<ViewStyle>;
}

export function CheckBox({ value, onChange, disabled = false, label, hide_label, style }: CheckBoxProps) {
  const { colors } = useTokens();
  // The whole row is the touch target, label included, and it is at least 44 high although the box
  // measures 22.
  return (
    <Pressable
      role="checkbox"
      aria-label={label}
      aria-checked={value}
      aria-disabled={disabled}
      disabled={disabled}
      onPress={disabled ? undefined : () => onChange?.(!value)}
      style={[styles.row, { opacity: disabled ? 0.5 : 1 }, style]}
    >
      <View
        style={[
          styles.box,
          value
            ? { backgroundColor: colors.primary, borderColor: colors.primary }
            : { borderColor: colors.border.strong },
        ]}
      >
        {value ? <Icon name="check" size={18} color={colors.text.inverse} /> : null}
      </View>
      {hide_label ? null : (
        <Text style={[typography.body, styles.label, { color: colors.text.primary }]}>{label}</Text>
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', minHeight: 44 },
  box: {
    width: 22,
    height: 22,
    borderWidth: 2,
    borderRadius: radii.sm,
    alignItems: 'center',
    justifyContent: 'center',
  },
  label: { marginLeft: spacing.md, flexShrink: 1 },
});
