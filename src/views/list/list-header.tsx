import { useIsFocused } from '@react-navigation/native';
import { observer } from 'mobx-react-lite';
import { Pressable, ScrollView, StyleSheet, Text, View } from 'react-native';
import type { Filter } from '../../../core/screens/filter';
import type { Screen } from '../../../core/screens/screen/screen';
import { search_here } from '../../../core/screens/screen/search';
import { in_background } from '../../../core/session/background';
import { useTranslate } from '../../shell/translate';
import { chip_room, radii, spacing, typography, useKeptClear, useTokens } from '../../ui';
import { TabDomains } from '../filter-modal/tab-domains';

interface ChipProps {
  label: string;
  /** What the button takes away. */
  name: string;
  in_force: boolean;
  onPress(): void;
}

function Chip({ label, name, in_force, onPress }: ChipProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const color = in_force ? colors.primary : colors.text.muted;
  return (
    <Pressable
      role="button"
      aria-label={`${translate('Remove filter')} ${name}`}
      onPress={onPress}
      style={({ pressed }) => [chip_room, { opacity: pressed ? 0.6 : 1 }]}
    >
      <View
        style={[
          styles.chip,
          {
            borderColor: in_force ? colors.primary : colors.border.subtle,
            backgroundColor: in_force ? colors.lightSelected : colors.surface.default,
          },
        ]}
      >
        <Text numberOfLines={1} style={[styles.text, { color }]}>
          {label}
        </Text>
        <Text style={[styles.cross, { color }]}>×</Text>
      </View>
    </Pressable>
  );
}

/** Opened for some record of another view: "Sales of Almeida Bakery". */
export const is_linked = (screen: Screen) =>
  screen.action_params.length > 0 && !screen.is_childed && !screen.modal;

interface FiltersProps {
  screen: Screen;
  /** Leaves out the filters that the view suggests and nobody has used. */
  sent_only?: boolean;
}

/** What the list is narrowed by; a tap takes one away and searches again. */
export const ActiveFilterChips = observer(({ screen, sent_only }: FiltersProps) => {
  const { filters, active_smart_filter: linked } = screen;
  const show_all = () =>
    in_background(search_here(screen, { ...screen.search_state, action_params: [], action_id: false }));
  const sent = filters ? filters.sent : [];
  const unused = filters && !sent_only ? filters.active_filters : [];
  const remove = (filter: Filter) => {
    if (!filters) return;
    filters.removeFilter(filter);
    filters.search(false);
  };
  return (
    <ScrollView horizontal showsHorizontalScrollIndicator={false} contentContainerStyle={styles.chips}>
      {is_linked(screen) ? (
        <Chip label={screen.title} name={screen.title} in_force onPress={show_all} />
      ) : null}
      {/* Chosen by a link, an agent or the view: without a chip nobody would know that rows are missing. */}
      {linked ? (
        <Chip label={linked.name} name={linked.name} in_force onPress={() => screen.apply_smart_filter()} />
      ) : null}
      {sent.map(part => {
        const value = filters ? filters.sent_text(part) : '';
        return (
          <Chip
            key={part.row.id}
            label={value ? `${part.label}: ${value}` : part.label}
            name={part.label}
            in_force
            onPress={() => filters && filters.remove_sent(part)}
          />
        );
      })}
      {unused.map(filter =>
        // One that was added in the sheet may have no field yet.
        filter.label && !sent.some(({ row }) => row === filter) ? (
          <Chip
            key={filter.id}
            label={filter.label}
            name={filter.label}
            in_force={false}
            onPress={() => remove(filter)}
          />
        ) : null,
      )}
    </ScrollView>
  );
});

/** Whether there are any chips. */
export function is_filtered(screen: Screen, sent_only = false): boolean {
  const { filters, filterable, active_smart_filter } = screen;
  const rows = (filterable && filters && (sent_only ? filters.sent : filters.active_filters)) || [];
  return rows.length > 0 || !!active_smart_filter || is_linked(screen);
}

/** Stays above the rows: the filters in force and the tabs. */
export const ListHeader = observer(({ screen, sent_only }: FiltersProps) => {
  const { colors } = useTokens();
  const clear = useKeptClear(useIsFocused());
  const filtered = is_filtered(screen, sent_only);
  if (!filtered && !screen.tab_domains.length) return null;
  return (
    <View
      {...clear}
      style={[styles.panel, { borderColor: colors.border.subtle, backgroundColor: colors.surface.default }]}
    >
      {filtered ? <ActiveFilterChips screen={screen} sent_only={sent_only} /> : null}
      <TabDomains screen={screen} />
    </View>
  );
});

const styles = StyleSheet.create({
  panel: { borderBottomWidth: 1, paddingVertical: 2 },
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
