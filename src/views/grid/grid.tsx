import { compareStructural, computed } from 'mobx';
import { observer } from 'mobx-react-lite';
import {
  Children,
  isValidElement,
  type ReactElement,
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { LayoutAnimation, StyleSheet, useWindowDimensions, View } from 'react-native';
import type { ScreenLayout } from '../../../core/screens/layout';
import type { LayoutItem } from '../../../core/screens/types';
import { useIsAboveKeyboard } from '../../host/above-keyboard';
import { ScrollView, spacing, useVisibleInput, useWholeRows } from '../../ui';
import { GridItem, useCellHeight } from './grid-item';
import { in_reading_order, place } from './placement';

/** A screen with a layout, or a part of one, such as a group. */
interface GridScreen {
  view_layout?: ScreenLayout;
  set_current_breakpoint(name: string): void;
}

/** Tells the screen whether the window is upright or in landscape, since some fields show only in one of them. */
export function useBreakpoint(screen: GridScreen): string {
  const { height, width } = useWindowDimensions();
  const breakpoint = height >= width ? 'mobile' : 'mobile_landscape';
  useEffect(() => screen.set_current_breakpoint(breakpoint), [screen, breakpoint]);
  return breakpoint;
}

export interface GridProps {
  screen: GridScreen;
  /** The cells. The key of each is that of its item in the layout. */
  children: ReactNode;
  /** Set for a grid inside another one. It is as high as its content, and doesn't scroll. */
  subgrid?: boolean;
  /** Stays visible below the scrolling grid. */
  footer?: ReactNode;
  remove_extra_height?: boolean;
  /** In points: the free room at the left and right of each cell. */
  side?: number;
  /** A reference to the scroll view. */
  scroller?: RefObject<ScrollView | null>;
  /** False to animate moving cells. */
  disableAnimation?: boolean;
}

/** Room below the last cell, so that floating buttons don't cover it. */
const extra_height = 100;

const ease = () => LayoutAnimation.configureNext(LayoutAnimation.Presets.easeInEaseOut);

/** The positions of the cells. They change whenever a cell reports another height. */
function usePlacement(items: readonly LayoutItem[], cols: number, is_animated: boolean) {
  const [heights, set_heights] = useState<ReadonlyMap<string, number>>(() => new Map());
  const placement = useMemo(() => place(items, key => heights.get(key) ?? 0, cols), [items, heights, cols]);
  const is_placed = useRef(false);
  useLayoutEffect(() => {
    is_placed.current = placement.height > 0;
  }, [placement]);
  const set_height = useCallback(
    (key: string, height: number) => {
      if (is_animated && is_placed.current) ease();
      set_heights(known => new Map(known).set(key, height));
    },
    [is_animated],
  );
  return { placement, set_height };
}

/**
 * Places its children in the columns of the screen's layout. It ignores the layout's row heights, which are made for a
 * desktop: each cell is as high as its content, and the cells below follow.
 */
export const GridHoc = observer((props: GridProps) => {
  const { screen, children, subgrid = false, footer, remove_extra_height } = props;
  const { disableAnimation = true, side = subgrid ? 10 : 7.5 } = props;
  const own_scroller = useRef<ScrollView>(null);
  const { scroller = own_scroller } = props;
  const keep_input_visible = useVisibleInput(scroller);
  const is_above_keyboard = useIsAboveKeyboard();
  const breakpoint = useBreakpoint(screen);

  // Items appear and disappear with the record's values. Redraw the grid only when they do.
  const items_now = useMemo(
    () =>
      computed(
        () => {
          const layouts = screen.view_layout?.current_layout.layouts;
          const items = layouts?.[breakpoint] ?? layouts?.['default'] ?? [];
          // The Tab key and screen readers follow this order, and so do the fields if each gets a row of its own.
          return in_reading_order(items, screen.view_layout?.current_cols ?? 1);
        },
        { equals: compareStructural },
      ),
    [screen, breakpoint],
  );
  const all_items = items_now.get();
  const whole_rows = useWholeRows();
  const cols = (whole_rows ? 1 : screen.view_layout?.current_cols) || 0;
  const elements = useMemo(() => by_key(children), [children]);
  const items = useMemo(() => all_items.filter(({ i }) => elements.has(i)), [all_items, elements]);

  const { placement, set_height } = usePlacement(items, cols, !disableAnimation);
  useCellHeight(placement);

  // The cells of a hidden page can't be measured, so they wait until it is shown.
  const [is_shown, set_shown] = useState(subgrid);
  const area = useRef<View>(null);
  const look = () => {
    if (area.current?.getBoundingClientRect().width) set_shown(true);
  };
  useLayoutEffect(look, [cols]);

  if (!cols) return null;
  const content = (
    <View
      ref={area}
      onLayout={look}
      style={{ height: placement.height + (subgrid || remove_extra_height ? 0 : extra_height) }}
    >
      {is_shown
        ? items.map(item => (
            <GridItem
              key={item.i}
              item={item}
              element={elements.get(item.i)!}
              top={placement.tops.get(item.i)!}
              cols_qty={cols}
              side={side}
              set_height={set_height}
            />
          ))
        : null}
    </View>
  );
  if (subgrid) return content;
  return (
    <View style={styles.fill}>
      <ScrollView
        ref={scroller}
        onLayout={keep_input_visible}
        style={styles.fill}
        automaticallyAdjustKeyboardInsets={!is_above_keyboard}
        contentContainerStyle={styles.content}
      >
        {content}
      </ScrollView>
      {footer}
    </View>
  );
});

function by_key(children: ReactNode): Map<string, ReactElement> {
  const elements = new Map<string, ReactElement>();
  // Read the array directly: `Children.toArray` changes the keys.
  const given = Array.isArray(children) ? children.flat() : Children.toArray(children);
  for (const child of given) {
    if (isValidElement(child) && child.key != null) elements.set(String(child.key), child);
  }
  return elements;
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  content: { paddingHorizontal: spacing.xs, paddingTop: spacing.xs },
});
