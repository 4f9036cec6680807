/*
 * Draws one group row of a grouped list as a pressable header with a title and a summary of the
 * row's other values. The number of groups above the record sets both its indent and the field
 * that names it. The open state is read from the record, and a press asks the record to change it,
 * so the component keeps no state of its own.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import { groups_above } from '../../../core/records/record/group-row';
import type { Record } from '../../../core/records/record/record';
import type { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import { Icon, radii, spacing, typography, useLines, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { is_text } from './card-layout';
import { label_of, value_of } from './field-value';

interface GroupHeaderItemProps {
  /** The row that stands for a group. */
  record: Record;
  screen: SpreadsheetScreen;
  visible_fields: readonly Field[];
}

/** The header of a group in a grouped list. A tap opens and closes the group. */
export const GroupHeaderItem = observer(({ record, screen, visible_fields }: GroupHeaderItemProps) => {
  const { colors } = useTokens();
  const lines = useLines(1);
  // Depth counts from 0 and doubles as the index into `group_by`. With `group_by` of ['party',
  // 'state'], a row with one group above it has depth 1, is named by 'state' and is indented by
  // one `spacing.md`. An index past the end gives undefined, and the title then comes from the
  // record.
  const depth = groups_above(record).length;
  const grouping = screen.group_by[depth];
  const field = grouping ? screen.get_field_by_name(grouping) : undefined;
  // The group of the records without a value needs a name, too, and so does a value that the view doesn't offer.
  const title = field
    ? field.get_string_value(record) || `${field.description}: ${record.get_value(field.name) || '–'}`
    : record.mobile_record_title;
  const open = record.groupby_expanded;
  // Leaves out fields that a card draws by a widget, and the grouping field, which the title
  // already shows. An empty value is dropped with its label, while the text "0" stays.
  const summary = visible_fields.flatMap(shown => {
    if (!is_text(shown) || shown.name === grouping) return [];
    const value = value_of(shown, record);
    return value === '' ? [] : [{ shown, value }];
  });
  return (
    <Pressable
      role="button"
      aria-expanded={open}
      aria-label={title ?? undefined}
      onPress={() => record.set_groupby_expanded()}
      android_ripple={{ color: colors.lightSelected }}
      style={({ pressed }) => [
        styles.card,
        {
          marginLeft: depth * spacing.md,
          borderColor: colors.border.subtle,
          backgroundColor: pressed ? colors.lightSelected : colors.surface.muted,
        },
      ]}
    >
      <Icon name={open ? 'expand-more' : 'chevron-right'} size={24} color={colors.text.secondary} />
      <View style={styles.words}>
        <Text numberOfLines={lines} style={[styles.title, { color: colors.text.primary }]}>
          {title}
        </Text>
        {summary.length ? (
          <View style={styles.summary}>
            {summary.map(({ shown, value }) => (
              <Text key={String(shown.id)} style={[typography.bodySmall, { color: colors.text.secondary }]}>
                <Text style={{ color: colors.text.muted }}>{label_of(shown)}</Text>
                {value}
              </Text>
            ))}
          </View>
        ) : null}
      </View>
    </Pressable>
  );
});

/**
 * `flex: 1` on `words` limits the text to the width beside the icon, so that a long title is cut
 * off and the summary wraps.
 */
const styles = StyleSheet.create({
  card: {
    flexDirection: 'row',
    alignItems: 'flex-start',
    gap: spacing.sm,
    padding: spacing.md,
    borderWidth: 1,
    borderRadius: radii.md,
  },
  words: { flex: 1, gap: spacing.xs },
  title: { ...typography.titleSmall, fontWeight: '700', lineHeight: 24 },
  summary: { flexDirection: 'row', flexWrap: 'wrap', columnGap: spacing.md, rowGap: 2 },
});
