import { useIsFocused } from '@react-navigation/native';
import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import type { SentFilter } from '../../../core/screens/filters';
import type { Screen } from '../../../core/screens/screen/screen';
import { search_here } from '../../../core/screens/screen/search';
import { in_background } from '../../../core/session/requests/background';
import { useTranslate } from '../../hooks/translate';
import { chip_room, radii, ScrollView, spacing, typography, useNoToastsOver, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { TabDomains } from '../filter-modal/tab-domains';

interface ChipProps {
  label: string;
  /** Names the filter that the button removes. Undefined if the button applies the filter. */
  name?: string;
  onPress(): void;
}

function Chip({ label, name, onPress }: ChipProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const look = name
    ? { borderColor: colors.primary, backgroundColor: colors.lightSelected }
    : { borderColor: colors.border.subtle, backgroundColor: colors.surface.muted };
  const color = name ? colors.primary : colors.text.secondary;
  return (
    <Pressable
      role="button"
      aria-label={name ? `${translate('Remove filter')} ${name}` : label}
      repeats={name && 'remove filter'}
      onPress={onPress}
      style={chip_room}
    >
      <View style={[styles.chip, look]}>
        <Text numberOfLines={1} style={[styles.text, { color }]}>
          {label}
        </Text>
        {name ? <Text style={[styles.cross, { color }]}>×</Text> : null}
      </View>
    </Pressable>
  );
}

/** The filter with which the view opens, once the user has removed it. Tabs are shown in any case. */
function removed_filter({ active_smart_filter, field_instance, smart_filters }: Screen) {
  const own = !field_instance && smart_filters.find(filter => filter.default);
  return own && !own.tab_domain && own !== active_smart_filter ? own : undefined;
}

/** The text between the name and the value of a filter, by operator. */
const comparisons = new Map([
  ['=', ': '],
  ['in', ': '],
  ['!=', ' ≠ '],
  ['not in', ' ≠ '],
]);

/**
 * The active filters of a list. A tap on one removes it and searches again. The view's own filter stays, so that another
 * tap applies it again.
 */
export const ActiveFilterChips = observer(({ screen }: { screen: Screen }) => {
  const translate = useTranslate();
  const { filters, active_smart_filter: linked } = screen;
  const removed = removed_filter(screen);
  const show_all = () =>
    in_background(search_here(screen, { ...screen.search_state, action_params: [], action_id: false }));
  const label_of = ({ label, clause: [, operator] }: SentFilter, value: string) => {
    const words = operator === 'ilike' ? ` ${translate('contains')} ` : ` ${operator} `;
    return value ? label + (comparisons.get(operator) ?? words) + value : label;
  };
  return (
    <ScrollView horizontal showsHorizontalScrollIndicator={false} contentContainerStyle={styles.chips}>
      {screen.is_linked ? <Chip label={screen.title} name={screen.title} onPress={show_all} /> : null}
      {/* A link, an agent or the view can set this filter. The chip tells the user that records are missing. */}
      {linked ? (
        <Chip label={linked.name} name={linked.name} onPress={() => screen.apply_smart_filter()} />
      ) : null}
      {removed ? <Chip label={removed.name} onPress={() => screen.apply_smart_filter(removed)} /> : null}
      {filters
        ? filters.sent.map(part => (
            <Chip
              key={part.row.id}
              label={label_of(part, filters.sent_text(part))}
              name={part.label}
              onPress={() => filters.remove_sent(part)}
            />
          ))
        : null}
    </ScrollView>
  );
});

/** Whether `ActiveFilterChips` has anything to show. */
export function is_filtered(screen: Screen): boolean {
  const { filters, active_smart_filter } = screen;
  const has_filter = (!!filters && filters.sent.length > 0) || !!active_smart_filter;
  return has_filter || !!removed_filter(screen) || screen.is_linked;
}

/** The active filters and the tabs, above the scrolling rows. */
export const ListHeader = observer(({ screen }: { screen: Screen }) => {
  const { colors } = useTokens();
  const clear = useNoToastsOver(useIsFocused() && !screen.is_childed);
  const filtered = is_filtered(screen);
  if (!filtered && !screen.tab_domains.length) return null;
  return (
    <View
      {...clear}
      style={[styles.panel, { borderColor: colors.border.subtle, backgroundColor: colors.surface.default }]}
    >
      {filtered ? <ActiveFilterChips screen={screen} /> : null}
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
