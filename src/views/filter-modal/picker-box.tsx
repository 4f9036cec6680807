/*
 * Draws a bordered box around a picker, with a small label above the picker if one is given.
 */
import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { radii, spacing, typography, useTokens } from '../../ui';

/** The frame of a picker in the search sheet. */
export function PickerBox({
  label,
  style,
  children,
}: {
  label?: string;
  /**
   * Comes last in the style array, so it overrides the box's own values, for example to set `flex`
   * or the width.
   */
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}) {
  const { colors } = useTokens();
  return (
    <View style={[styles.box, { borderColor: colors.border.subtle }, style]}>
      {label ? <Text style={[typography.labelSmall, { color: colors.text.muted }]}>{label}</Text> : null}
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  box: {
    minWidth: 0,
    minHeight: 44,
    justifyContent: 'center',
    paddingLeft: spacing.md,
    borderWidth: 1,
    borderRadius: radii.md,
  },
});
