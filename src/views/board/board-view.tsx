/*
 * Draws a dashboard either as rows of tiles that scroll together or as a grid that follows the
 * view's layout. Both hand their tiles to one shared frame, which puts the filter bar on top and
 * chooses between a skeleton, an empty state and the tiles. If the screen waits for its filters,
 * an effect in the frame starts the search with their defaults. The components observe the screen,
 * so they draw again when its widgets or filters change.
 */
import { observer } from 'mobx-react-lite';
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { in_background } from '../../../core/session/requests/background';
import type { BoardScreen } from '../../../core/views/board/board';
import { useTranslate } from '../../hooks/translate';
import { useIsAboveKeyboard } from '../../host/above-keyboard';
import {
  EmptyState,
  IconButton,
  RefreshControl,
  ScrollView,
  spacing,
  useTokens,
  useVisibleInput,
} from '../../ui';
import { FilterScreen } from '../filter-modal/filter-screen';
import { TabDomains } from '../filter-modal/tab-domains';
import { GridHoc } from '../grid/grid';
import { ActiveFilterChips, is_filtered } from '../list/list-header';
import { SkeletonList } from '../list/placeholders';
import { pack_rows } from './rows';
import { Tile, type TileView } from './tiles';

interface BoardViewProps {
  screen: BoardScreen;
  /**
   * Handed on unchanged to the tiles, which draw the screen of a view with it.
   */
  ScreenView: TileView;
}

/** The active filters of a dashboard, with a button that opens the sheet to change them. */
const FilterBar = observer(({ screen }: { screen: BoardScreen }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  // The default counts only at the first render. A later change of `default_filters_open` neither
  // opens nor closes the sheet.
  const [open, set_open] = useState(!!screen.default_filters_open);
  const { filters, tab_domains } = screen;
  // Any one of the three is enough to show the bar. This return must stay below the hooks, because
  // React needs the same hooks in each render.
  if (!filters && !tab_domains.length && !is_filtered(screen)) return null;
  const toggle = () => set_open(!open);
  return (
    <View style={[styles.bar, { borderColor: colors.border.subtle }]}>
      <View style={styles.row_of_filters}>
        <View style={styles.fill}>
          <ActiveFilterChips screen={screen} />
        </View>
        {filters ? (
          <>
            <IconButton
              name="filter-list"
              size={24}
              color={filters.sent.length ? 'warning' : 'primary'}
              label={translate('Filters')}
              onPress={toggle}
            />
            <FilterScreen open={open} toogleFilters={toggle} screen={screen} />
          </>
        ) : null}
      </View>
      <TabDomains screen={screen} />
    </View>
  );
});

/**
 * `children` are elements that the caller has already created, but they mount only once the
 * widgets are loaded and there is at least one.
 */
const Board = observer(({ screen, children }: { screen: BoardScreen; children: ReactNode }) => {
  const translate = useTranslate();
  const { filters, awaits_filters, widgets, widgets_loaded } = screen;
  // Filters can have initial values, so apply them before the tiles load.
  useEffect(() => {
    // `awaits_filters` can be true before `filters` exists. Nothing happens then, and the effect
    // runs again when `filters` arrives.
    if (awaits_filters && filters) filters.search_defaults();
  }, [awaits_filters, filters]);
  // `widgets_loaded` is tested before the number of widgets. Otherwise a board that is still
  // loading would say that it has no records.
  return (
    <View style={styles.fill}>
      <FilterBar screen={screen} />
      {!widgets_loaded ? (
        <SkeletonList count={4} />
      ) : widgets.length ? (
        children
      ) : (
        <EmptyState icon="dashboard" title={translate('No records to show')} />
      )}
    </View>
  );
});

/** A dashboard without a layout: its tiles fill rows. */
export const BoardView = observer(({ screen, ScreenView }: BoardViewProps) => {
  const { colors } = useTokens();
  const { widgets, default_columns } = screen;
  // Empty until the frame mounts the ScrollView, so the hook below gets the ref and not its
  // current value.
  const scroller = useRef<ScrollView>(null);
  const keep_input_visible = useVisibleInput(scroller);
  const is_above_keyboard = useIsAboveKeyboard();
  // With 4 columns, colspans of 2, 2 and 3 give two rows: [2, 2] and [3]. A colspan of false
  // counts as 0, so that tile joins the current row. Colspans only decide where a row breaks:
  // within a row, `styles.tile` gives the tiles equal widths. A row can be empty, for example when
  // there are no widgets, so its key falls back to its place.
  const rows = useMemo(() => pack_rows(widgets, default_columns), [widgets, default_columns]);
  return (
    <Board screen={screen}>
      {/* A ScrollView, not a list: a list inside another list can't scroll by itself. */}
      <ScrollView
        ref={scroller}
        onLayout={keep_input_visible}
        automaticallyAdjustKeyboardInsets={!is_above_keyboard}
        refreshControl={
          <RefreshControl
            refreshing={false}
            tintColor={colors.primary}
            colors={[colors.primary]}
            onRefresh={() => in_background(screen.do_search(screen.search_state))}
          />
        }
        contentContainerStyle={styles.rows}
      >
        {rows.map((row, place) => (
          <View key={row[0]?.original_name ?? place} style={styles.row}>
            {row.map(widget => (
              <View key={widget.original_name} style={styles.tile}>
                <Tile widget={widget} ScreenView={ScreenView} />
              </View>
            ))}
          </View>
        ))}
      </ScrollView>
    </Board>
  );
});

/** A dashboard whose tiles follow the view's layout. */
export const GridBoardView = observer(({ screen, ScreenView }: BoardViewProps) => {
  const { widgets } = screen;
  // Layouts name a tile by its id or by its key. The grid draws only the elements that its layout names.
  const tiles = useMemo(
    () =>
      widgets.flatMap(widget =>
        [String(widget.id), widget.original_name].map(name => (
          <Tile key={name} whole widget={widget} ScreenView={ScreenView} />
        )),
      ),
    [widgets, ScreenView],
  );
  // A widget with id 7 and name "sales" comes as two elements, with the keys "7" and "sales", and
  // the layout picks by key.
  return (
    <Board screen={screen}>
      <GridHoc screen={screen} disableAnimation={false} side={spacing.xs}>
        {tiles}
      </GridHoc>
    </Board>
  );
});

const styles = StyleSheet.create({
  fill: { flex: 1 },
  bar: { borderBottomWidth: 1 },
  row_of_filters: { flexDirection: 'row', alignItems: 'center', minHeight: 48, paddingRight: spacing.xs },
  rows: { paddingVertical: spacing.sm, gap: spacing.sm },
  row: { flexDirection: 'row', gap: spacing.sm, paddingHorizontal: spacing.sm },
  tile: { flex: 1 },
});
