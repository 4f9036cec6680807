import {
  createContext,
  memo,
  type ReactElement,
  useCallback,
  useContext,
  useLayoutEffect,
  useRef,
} from 'react';
import { StyleSheet, View } from 'react-native';
import type { LayoutItem } from '../../../core/screens/types';
import { span_of } from './placement';

const CellContext = createContext(() => {});

/**
 * For components that change their height by themselves: measures the cell around them whenever one of `causes` changes.
 * So the cells below move in the same frame, before the user sees or touches them in their old places.
 */
export function useCellHeight(...causes: unknown[]) {
  const measure = useContext(CellContext);
  useLayoutEffect(measure, [measure, ...causes]);
}

interface GridItemProps {
  item: LayoutItem;
  element: ReactElement;
  top: number;
  cols_qty: number;
  /** In points: the free room at the left and right. */
  side: number;
  set_height(key: string, height: number): void;
}

/** A cell of the grid. A move doesn't redraw its content. */
export const GridItem = memo((props: GridItemProps) => {
  const { item, element, top, cols_qty, side, set_height } = props;
  const { i } = item;
  const { x, w } = span_of(item, cols_qty);
  const cell = useRef<View>(null);
  const known = useRef(0);
  const measure = useCallback(() => {
    // A grid in the cell is mounted before the cell itself, which is then measured by the effect below.
    const { width, height } = cell.current?.getBoundingClientRect() ?? {};
    // The cells of a hidden page have no size. They keep their places for when it is shown again.
    if (!width || !height || height === known.current) return;
    known.current = height;
    set_height(i, height);
  }, [i, set_height]);
  // The browser or phone draws only what is there after this effect. `onLayout` alone would come some frames later.
  useLayoutEffect(measure, [measure]);
  return (
    <View
      ref={cell}
      onLayout={measure}
      style={[
        styles.cell,
        {
          left: `${(100 * x) / cols_qty}%`,
          width: `${(100 * w) / cols_qty}%`,
          paddingHorizontal: side,
          top,
        },
      ]}
    >
      <CellContext value={measure}>{element}</CellContext>
    </View>
  );
});

const styles = StyleSheet.create({ cell: { position: 'absolute', paddingVertical: 5 } });
