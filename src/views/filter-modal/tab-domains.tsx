/*
 * Draws the tabs of a screen as pills in a row that scrolls sideways. The screen holds which tab
 * is active: a press hands the tab to `apply_tab_domain`, and the observer redraws when
 * `active_tab_domain` changes.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import type { Screen } from '../../../core/screens/screen/screen';
import { chip_room, radii, ScrollView, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { transformToNativeStyle } from '../form/native-style';

/** The tabs of a view, each with a filter. A second tap on the active tab removes its filter. */
export const TabDomains = observer(({ screen }: { screen: Screen }) => {
  const { colors } = useTokens();
  const { tab_domains, active_tab_domain } = screen;
  // Without tabs the bar takes no room.
  if (!tab_domains.length) return null;
  return (
    <ScrollView
      horizontal
      role="tablist"
      showsHorizontalScrollIndicator={false}
      style={styles.bar}
      contentContainerStyle={styles.tabs}
    >
      {tab_domains.map((tab, place) => {
        // Compared by identity, so `active_tab_domain` has to be one of the objects in
        // `tab_domains`. An equal copy would leave no tab marked.
        const active = tab === active_tab_domain;
        // Comes last in the pill's style, so it can replace the border and background even of the
        // active tab. For the text, its colour counts only while the tab is inactive; the active
        // one keeps the primary colour.
        const own_style = transformToNativeStyle(tab.style);
        return (
          <Pressable
            key={tab.id ?? place}
            role="tab"
            aria-selected={active}
            onPress={() => screen.apply_tab_domain(tab)}
            style={chip_room}
          >
            <View
              style={[
                styles.tab,
                {
                  borderColor: active ? colors.primary : colors.border.subtle,
                  backgroundColor: active ? colors.lightSelected : colors.surface.muted,
                },
                own_style,
              ]}
            >
              <Text
                style={[
                  typography.bodySmall,
                  active
                    ? { color: colors.primary, fontWeight: '600' }
                    : { color: own_style.color ?? colors.text.secondary, fontWeight: '400' },
                ]}
              >
                {tab.name}
              </Text>
            </View>
          </Pressable>
        );
      })}
    </ScrollView>
  );
});

/**
 * `flexGrow: 0` keeps the bar as high as its tabs, as a scroll view would otherwise grow into the
 * free height of a column.
 */
const styles = StyleSheet.create({
  bar: { flexGrow: 0 },
  tabs: { gap: spacing.sm, paddingHorizontal: spacing.sm },
  tab: {
    minHeight: 32,
    justifyContent: 'center',
    paddingHorizontal: spacing.md,
    borderWidth: 1,
    borderRadius: radii.pill,
  },
});
