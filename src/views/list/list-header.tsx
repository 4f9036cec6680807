import { observer } from 'mobx-react-lite';
import { Pressable, ScrollView, StyleSheet, Text, View } from 'react-native';
import type { Filter } from '../../../core/screens/filter';
import type { Screen } from '../../../core/screens/screen/screen';
import { useTranslate } from '../../shell/translate';
import { radii, spacing, typography, useTokens } from '../../ui';
import { TabDomains } from '../filter-modal/tab-domains';

const chip_label = ({ description, field }: Filter) =>
  description || (field && (field.description || field.name)) || '';

/** What the list is narrowed by; a tap takes one away and searches again. */
export const ActiveFilterChips = observer(({ screen }: { screen: Screen }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const { filters } = screen;
  if (!filters) return null;
  const searched = new Set(screen.current_search.map(([name]) => name));
  const remove = (filter: Filter) => {
    filters.removeFilter(filter);
    filters.search(false);
  };
  return (
    <ScrollView horizontal showsHorizontalScrollIndicator={false} contentContainerStyle={styles.chips}>
      {filters.active_filters.map((filter, place) => {
        const label = chip_label(filter);
        // Added in the sheet, and its field not chosen yet.
        if (!label) return null;
        // A value typed in the sheet narrows nothing before "Search".
        const in_force = searched.has(filter.field_name) && filter.has_value;
        const value = in_force && filter.field ? filter.field.get_string_value(filters.record) : '';
        const color = in_force ? colors.primary : colors.text.muted;
        return (
          <Pressable
            key={filter.id || place}
            role="button"
            aria-label={`${translate('Remove filter')} ${label}`}
            onPress={() => remove(filter)}
            style={({ pressed }) => [
              styles.chip,
              {
                borderColor: in_force ? colors.primary : colors.border.subtle,
                backgroundColor: in_force || pressed ? colors.lightSelected : colors.surface.default,
              },
            ]}
          >
            <Text numberOfLines={1} style={[styles.text, { color }]}>
              {label}
              {value ? `: ${value}` : ''}
            </Text>
            <Text style={[styles.cross, { color }]}>×</Text>
          </Pressable>
        );
      })}
    </ScrollView>
  );
});

/** Stays above the rows: the filters in force and the tabs. */
export const ListHeader = observer(({ screen }: { screen: Screen }) => {
  const { colors } = useTokens();
  const filtered = !!screen.filterable && !!screen.filters && screen.filters.active_filters.length > 0;
  if (!filtered && !screen.tab_domains.length) return null;
  return (
    <View
      style={[styles.panel, { borderColor: colors.border.subtle, backgroundColor: colors.surface.default }]}
    >
      {filtered ? <ActiveFilterChips screen={screen} /> : null}
      <TabDomains screen={screen} />
    </View>
  );
});

const styles = StyleSheet.create({
  panel: { borderBottomWidth: 1, paddingVertical: spacing.sm, gap: spacing.sm },
  chips: { gap: spacing.sm, paddingHorizontal: spacing.sm },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.xs,
    minHeight: 32,
    maxWidth: 260,
    paddingHorizontal: spacing.md,
    borderWidth: 1,
    borderRadius: radii.pill,
  },
  text: { ...typography.bodySmall, flexShrink: 1 },
  cross: typography.titleSmall,
});
