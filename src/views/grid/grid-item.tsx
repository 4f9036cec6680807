import { computed } from 'mobx';
import { observer } from 'mobx-react-lite';
import { type ReactElement, useMemo } from 'react';
import { StyleSheet, View } from 'react-native';
import type { LayoutItem } from '../../../core/screens/types';
import type { GridState } from './grid-state';
import { span_of } from './placement';

interface GridItemProps {
  item: LayoutItem;
  element: ReactElement;
  column_width: number;
  cols_qty: number;
  gap_factor: number;
  extra_width: number;
  state: GridState;
}

/** A cell of the grid, invisible until it was measured and placed. A move doesn't redraw its content. */
export const GridItem = observer((props: GridItemProps) => {
  const { item, element, column_width, cols_qty, gap_factor, extra_width, state } = props;
  const { i } = item;
  const place = useMemo(() => computed(() => state.placement?.tops.get(i)), [state, i]);
  const top = place.get();
  const { x, w } = span_of(item, cols_qty);
  return (
    <View
      onLayout={event => state.measured(i, event.nativeEvent.layout.height)}
      style={[
        styles.cell,
        {
          left: x * column_width + gap_factor / 2,
          width: column_width * w - gap_factor + extra_width,
          top: top ?? 0,
          opacity: top === undefined ? 0 : 1,
        },
      ]}
    >
      {element}
    </View>
  );
});

const styles = StyleSheet.create({ cell: { position: 'absolute', padding: 5 } });
