import type { ReactElement, Ref } from 'react';
import {
  FlatList,
  type FlatListProps,
  InteractionManager,
  Platform,
  type StyleProp,
  StyleSheet,
  type ViewStyle,
} from 'react-native';
import { MovingRow, useMoves } from './moved-rows';
import { PressPlace } from './pressable';
import { RefreshControl } from './refresh-control';
import { useTokens } from './tokens';

// Lists render further rows in idle time, which a busy browser may never have. The deadline makes them render.
if (Platform.OS === 'web') InteractionManager.setDeadline(50);

interface VirtualListProps<Row>
  extends Pick<
    FlatListProps<Row>,
    | 'ListHeaderComponent'
    | 'ListFooterComponent'
    | 'ItemSeparatorComponent'
    | 'automaticallyAdjustKeyboardInsets'
    | 'contentContainerStyle'
    | 'extraData'
    | 'getItemLayout'
    | 'horizontal'
    | 'initialNumToRender'
    | 'inverted'
    | 'maintainVisibleContentPosition'
    | 'maxToRenderPerBatch'
    | 'onContentSizeChange'
    | 'onEndReached'
    | 'onLayout'
    | 'onScroll'
    | 'onStartReached'
    | 'removeClippedSubviews'
    | 'scrollEnabled'
    | 'stickyHeaderIndices'
    | 'testID'
    | 'windowSize'
  > {
  rows: readonly Row[];
  /** Identifies the row, for example by its record's id. Rows keep their state when others are added or removed. */
  row_key: (row: Row, index: number) => string | number;
  render_row: (row: Row, index: number) => ReactElement | null;
  /** Shown in place of the rows when there are none. */
  empty?: ReactElement | null;
  /** Set if rows leave the list by themselves. A touch that is late by then must not press the next row. */
  moves?: boolean;
  onRefresh?: () => void;
  refreshing?: boolean;
  label?: string;
  style?: StyleProp<ViewStyle>;
  ref?: Ref<FlatList<Row>>;
}

const none: readonly never[] = [];

/** The instance that a `ref` of the list holds. */
export type VirtualList<Row> = FlatList<Row>;

/** The list for all long content: it renders only rows near the visible part. Use `inverted` for conversations. */
export function VirtualList<Row>({
  rows,
  row_key,
  render_row,
  empty,
  moves = false,
  onRefresh,
  refreshing = false,
  label,
  style,
  contentContainerStyle,
  scrollEnabled = true,
  ref,
  ...list
}: VirtualListProps<Row>) {
  const { colors } = useTokens();
  const move = useMoves(moves ? rows : none, row_key);
  return (
    <PressPlace value="list">
      <FlatList
        ref={ref}
        data={rows}
        // React Native stores row sizes by key in a plain object. The "#" makes a key such as "__proto__" harmless.
        keyExtractor={(row, index) => `#${row_key(row, index)}`}
        renderItem={({ item, index }) =>
          moves ? (
            <MovingRow index={index} move={move}>
              {render_row(item, index)}
            </MovingRow>
          ) : (
            render_row(item, index)
          )
        }
        ListEmptyComponent={empty}
        refreshControl={
          onRefresh && scrollEnabled ? (
            <RefreshControl
              refreshing={refreshing}
              onRefresh={onRefresh}
              colors={[colors.primary]}
              tintColor={colors.primary}
            />
          ) : undefined
        }
        keyboardShouldPersistTaps="handled"
        // For lists in a tile: the board around it scrolls, too.
        nestedScrollEnabled
        onEndReachedThreshold={0.5}
        aria-label={label}
        // In a browser, a list with `scrollEnabled={false}` would also stop touches from scrolling the page around it.
        scrollEnabled={scrollEnabled || Platform.OS === 'web'}
        style={[styles.list, !scrollEnabled && Platform.OS === 'web' && styles.through, style]}
        contentContainerStyle={[!rows.length && styles.grow, contentContainerStyle]}
        {...list}
      />
    </PressPlace>
  );
}

const styles = StyleSheet.create({
  // Not the shorthand `flex`, so that callers can override the parts, as for a list that is as high as its rows.
  list: { flexGrow: 1, flexShrink: 1, flexBasis: 0 },
  through: { overflowX: 'visible', overflowY: 'visible' } as ViewStyle,
  grow: { flexGrow: 1 },
});
