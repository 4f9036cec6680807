/*
 * Draws a scrollable row of tabs above a nested grid of fields. The notebook model holds the
 * state: a press on a tab passes the page's id to `set_active_page`, and the tabs and the grid are
 * drawn from what the model then offers as `active_page` and `sub_screen`.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import type { NotebookField, NotebookPage } from '../../../core/fields/notebook';
import { Icon, radii, ScrollView, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import type { WidgetProps } from '../widgets/types';
import { SubGrid } from './form-grid';

const Tab = observer(({ notebook, page }: { notebook: NotebookField; page: NotebookPage }) => {
  const { colors } = useTokens();
  // Compares objects, not ids, so a copy of the active page would not be marked as selected. Each
  // tab makes this check in its own observer.
  const active = notebook.active_page === page;
  const color = active ? colors.primary : colors.text.secondary;
  // An inactive tab keeps a transparent border rather than none, so that its label doesn't shift
  // when it becomes active.
  return (
    <Pressable
      role="tab"
      aria-selected={active}
      onPress={() => notebook.set_active_page(page.id)}
      style={[styles.tab, { borderColor: active ? colors.primary : 'transparent' }]}
    >
      {page.icon ? <Icon name={page.icon} size={18} color={color} /> : null}
      <Text style={[typography.label, { color }]}>{page.label}</Text>
    </Pressable>
  );
});

type Props = Pick<WidgetProps, 'field' | 'openCamera' | 'remove_extra_height'>;

/** Pages of fields with tabs. One page is shown at a time. */
export const Notebook = observer(({ field, openCamera, remove_extra_height }: Props) => {
  const { colors } = useTokens();
  const notebook = field as NotebookField;
  const { sub_screen, pages } = notebook;
  // Without a sub-screen the tabs are left out too, not just the grid.
  if (!sub_screen) return null;
  return (
    <View style={[styles.box, { borderColor: colors.border.subtle }]}>
      <ScrollView
        horizontal
        role="tablist"
        aria-label={notebook.description}
        showsHorizontalScrollIndicator={false}
        style={[styles.tabs, { borderColor: colors.border.subtle }]}
      >
        {pages.map(page => (
          <Tab key={page.id} notebook={notebook} page={page} />
        ))}
      </ScrollView>
      <SubGrid sub_screen={sub_screen} openCamera={openCamera} remove_extra_height={remove_extra_height} />
    </View>
  );
});

/**
 * `flexGrow: 0` keeps the row of tabs from taking spare height from the grid below. The box clips
 * its content, or the tabs and fields would stick out of the rounded corners.
 */
const styles = StyleSheet.create({
  box: { borderWidth: 1, borderRadius: radii.md, overflow: 'hidden' },
  tabs: { flexGrow: 0, borderBottomWidth: 1 },
  tab: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.xs,
    minHeight: 44,
    paddingHorizontal: spacing.lg,
    borderBottomWidth: 2,
  },
});
