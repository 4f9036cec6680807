import { computed } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useMemo } from 'react';
import { StyleSheet, Text, type TextStyle } from 'react-native';
import type { Divider } from '../../../core/fields/containers';
import type { Record } from '../../../core/records/record/record';
import { fills_row, Icon, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { text_part } from './native-style';

interface SectionHeaderProps {
  field: Divider;
  record: Record;
  style: TextStyle;
  /** Colour of the arrow, if it differs from the text. */
  arrow_color?: string;
  lines?: number;
  onPress(): void;
}

/** The heading of a part of a form. If that part is collapsible, a tap anywhere on the heading opens or closes it. */
export const SectionHeader = observer((props: SectionHeaderProps) => {
  const { field, record, style, arrow_color, lines, onPress } = props;
  const { colors } = useTokens();
  // Both depend on many fields but rarely change, so redraw the heading only for another text.
  const percentage = useMemo(() => computed(() => field.completion_percentage), [field]);
  const title = useMemo(() => computed(() => field.get_content(record)), [field, record]);
  const { collapsible, collapsed } = field;
  const content = title.get();
  const text = [typography.titleSmall, { color: colors.text.primary }, text_part(style)];
  return (
    <Pressable
      role={collapsible ? 'button' : undefined}
      aria-label={collapsible ? content : undefined}
      aria-expanded={collapsible ? !collapsed : undefined}
      disabled={!collapsible}
      onPress={onPress}
      android_ripple={{ color: colors.lightSelected }}
      style={[styles.row, { backgroundColor: colors.lightSelected }, style]}
    >
      <Text role={collapsible ? undefined : 'heading'} numberOfLines={lines} style={[text, styles.text]}>
        {content}
      </Text>
      {field.show_completion_percentage ? (
        <Text style={[text, typography.bodySmall, { color: colors.text.muted }]}>{percentage.get()}</Text>
      ) : null}
      {collapsible ? (
        <Icon
          name={collapsed ? 'arrow-drop-down' : 'arrow-drop-up'}
          size={30}
          color={arrow_color ?? (style.color as string) ?? colors.text.secondary}
        />
      ) : null}
    </Pressable>
  );
});

const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    minHeight: 50,
    paddingVertical: spacing.xs,
    paddingHorizontal: spacing.md,
    borderRadius: radii.md,
  },
  text: fills_row,
});
