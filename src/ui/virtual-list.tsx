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
import { RefreshControl } from './refresh-control';
import { useTokens } from './tokens';

// The rows below the first ones wait for idle time, which a busy browser may never grant. With a deadline they come.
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
  /** The row's identity, such as its record id: rows keep their state when others come and go. */
  row_key: (row: Row, index: number) => string | number;
  render_row: (row: Row, index: number) => ReactElement | null;
  /** Shown in place of the rows when there are none. */
  empty?: ReactElement | null;
  onRefresh?: () => void;
  refreshing?: boolean;
  label?: string;
  style?: StyleProp<ViewStyle>;
  ref?: Ref<FlatList<Row>>;
}

/** The one list for long content: only the rows near the window exist. `inverted` is for conversations. */
export function VirtualList<Row>({
  rows,
  row_key,
  render_row,
  empty,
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
  return (
    <FlatList
      ref={ref}
      data={rows}
      // The list keeps its measures in plain objects: an id such as "__proto__" would undo them.
      keyExtractor={(row, index) => `#${row_key(row, index)}`}
      renderItem={({ item, index }) => render_row(item, index)}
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
      // In the tile of a board, which scrolls too.
      nestedScrollEnabled
      onEndReachedThreshold={0.5}
      aria-label={label}
      // In a browser, a list that may not scroll also keeps the page around it from scrolling under a finger.
      scrollEnabled={scrollEnabled || Platform.OS === 'web'}
      style={[styles.list, !scrollEnabled && Platform.OS === 'web' && styles.through, style]}
      contentContainerStyle={[!rows.length && styles.grow, contentContainerStyle]}
      {...list}
    />
  );
}

const styles = StyleSheet.create({
  // In parts, not as `flex`: a caller whose list is as tall as its rows replaces them one by one.
  list: { flexGrow: 1, flexShrink: 1, flexBasis: 0 },
  through: { overflowX: 'visible', overflowY: 'visible' } as ViewStyle,
  grow: { flexGrow: 1 },
});
