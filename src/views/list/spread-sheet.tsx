import { computed } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import type { Record } from '../../../core/records/record/record';
import { form_of_rows, read_form_ahead } from '../../../core/screens/screen/form-ahead';
import { record_actions } from '../../../core/screens/screen/view-group';
import type { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import { spacing, VirtualList } from '../../ui';
import { GroupHeaderItem } from './group-header-item';
import { card_height, Item } from './item';
import { ListHeader } from './list-header';
import { ListPages } from './list-pages';
import { EmptyState, FailedState, NoResultsState, refresh, SkeletonList, StaleNotice } from './placeholders';
import { SelectionActionBar } from './selection-action-bar';
import { useCardLayout } from './use-card-layout';

interface SpreadSheetProps {
  screen: SpreadsheetScreen;
  show_header?: boolean;
  /** False if the bar is drawn elsewhere, as in the title of a tile. */
  show_bar?: boolean;
  /** False if the section around the list already says that it is empty. */
  says_empty?: boolean;
  /** False when the list doesn't scroll by itself, as inside a form or tile. */
  scrollEnabled?: boolean;
}

interface PlaceholderProps extends Pick<SpreadSheetProps, 'screen' | 'says_empty'> {
  scrolls: boolean;
}

const Placeholder = observer(({ screen, scrolls, says_empty }: PlaceholderProps) => {
  const { data, filterable, filters } = screen;
  if (data.loading) return <SkeletonList />;
  if (data.load_failure) return <FailedState screen={screen} />;
  if (filterable && filters && filters.active_filters.length) return <NoResultsState screen={screen} />;
  return says_empty === false ? null : <EmptyState scrolls={scrolls} />;
});

/** The number of rows for the first render: only as many as fit the window, so that they appear soon. */
function useFirstRows(screen: SpreadsheetScreen): number {
  const { height } = useWindowDimensions();
  const { rows } = useCardLayout(screen, screen.visible_fields);
  return screen.group_by.length ? 15 : Math.min(15, Math.ceil(height / card_height(rows.length)));
}

const Gap = () => <View style={styles.gap} />;

/** A list of records as cards. */
export const SpreadSheet = observer((props: SpreadSheetProps) => {
  const { screen, show_header, show_bar, says_empty, scrollEnabled = true } = props;
  // Set before the first paint, because the breakpoint decides which fields a card shows.
  useLayoutEffect(() => {
    if (screen.current_breakpoint !== 'mobile') screen.set_current_breakpoint('mobile');
  }, [screen]);

  const { data, visible_fields } = screen;
  const { records } = data;
  const first_rows = useFirstRows(screen);
  const list = useRef<VirtualList<Record>>(null);
  // Scroll to the top after another search, or on another page.
  const shown = useRef('');
  useEffect(() => {
    const asked = JSON.stringify([screen.get_search_args(), data.current_page]);
    if (shown.current !== asked) list.current?.scrollToOffset({ offset: 0, animated: false });
    shown.current = asked;
  }, [screen, data, records]);
  // Runs after the rows are drawn. The link to their form may arrive later.
  const form = form_of_rows(screen);
  useEffect(() => {
    if (records.length) read_form_ahead(screen);
  }, [screen, records, form]);
  const menu = useMemo(
    () => computed(() => [...record_actions(screen), ...screen.visible_button_actions]),
    [screen],
  );
  const menu_actions = menu.get();
  const draw = useCallback(
    (record: Record) =>
      record.groupby_childs_domain ? (
        <GroupHeaderItem record={record} screen={screen} visible_fields={visible_fields} />
      ) : (
        <Item record={record} screen={screen} visible_fields={visible_fields} menu_actions={menu_actions} />
      ),
    [screen, visible_fields, menu_actions],
  );
  return (
    <View style={scrollEnabled && styles.fill}>
      {show_bar === false ? null : <SelectionActionBar screen={screen} />}
      {show_header === false ? null : <ListHeader screen={screen} />}
      {data.load_failure && records.length ? <StaleNotice screen={screen} /> : null}
      <VirtualList
        ref={list}
        rows={records}
        row_key={record => record.id}
        render_row={draw}
        moves
        empty={<Placeholder screen={screen} scrolls={scrollEnabled} says_empty={says_empty} />}
        initialNumToRender={first_rows}
        ItemSeparatorComponent={Gap}
        ListFooterComponent={<ListPages screen={screen} />}
        onRefresh={() => refresh(screen)}
        // A list inside a form has no pull-to-refresh, and each change of this would redraw all its rows.
        refreshing={scrollEnabled && data.loading && records.length > 0}
        scrollEnabled={scrollEnabled}
        style={scrollEnabled ? undefined : styles.whole}
        label={screen.title}
        contentContainerStyle={[
          styles.inset,
          records.length > 0 && [styles.content, !scrollEnabled && styles.embedded],
        ]}
      />
    </View>
  );
});

const styles = StyleSheet.create({
  fill: { flex: 1 },
  // Inside a form the list is as high as its rows, and the form scrolls.
  whole: { flexGrow: 0, flexShrink: 0, flexBasis: 'auto' },
  gap: { height: spacing.sm },
  inset: { paddingHorizontal: spacing.sm },
  content: { paddingTop: spacing.sm, paddingBottom: spacing.xxxl },
  embedded: { paddingBottom: spacing.sm },
});
