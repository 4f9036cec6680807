import { type StyleProp, StyleSheet, Text, type ViewStyle } from 'react-native';
import { useTranslate } from '../hooks/translate';
import { Icon, radii, spacing, typography, useTokens } from '../ui';
import { Pressable } from '../ui/pressable';

interface NotUpToDateProps {
  /** True if nothing has been loaded so far. */
  missing?: boolean;
  onPress: () => void;
  style?: StyleProp<ViewStyle>;
}

/** Tells the user that a reload failed, so that the shown data may be old. A press tries again. */
export function NotUpToDate({ missing, onPress, style }: NotUpToDateProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const { bg, fg, border } = colors.state.warning;
  return (
    <Pressable
      role="button"
      onPress={onPress}
      hitSlop={8}
      style={[styles.note, { backgroundColor: bg, borderColor: border }, style]}
    >
      <Icon name="cloud-off" size={14} color={fg} />
      <Text style={[typography.labelSmall, { color: fg }]}>
        {translate(missing ? 'Not loaded. Press to try again.' : 'Not up to date. Press to try again.')}
      </Text>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  note: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'center',
    gap: spacing.xs,
    margin: spacing.sm,
    borderWidth: 1,
    borderRadius: radii.pill,
    paddingVertical: spacing.xs,
    paddingHorizontal: spacing.md,
  },
});
