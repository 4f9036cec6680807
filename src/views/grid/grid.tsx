import { compareStructural, computed } from 'mobx';
import { observer } from 'mobx-react-lite';
import {
  Children,
  isValidElement,
  type ReactElement,
  type ReactNode,
  type RefObject,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { LayoutAnimation, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import type { ScreenLayout } from '../../../core/screens/layout';
import { useIsAboveKeyboard } from '../../host/above-keyboard';
import { spacing, useTypedInSight, useWholeRows } from '../../ui';
import { GridItem } from './grid-item';
import { GridState } from './grid-state';

/** A screen with a layout, or a part of one. */
interface GridScreen {
  view_layout?: ScreenLayout;
  set_current_breakpoint(name: string): void;
}

/** Tells the screen how the phone is held: some of its fields show on an upright one only, or never there. */
export function useBreakpoint(screen: GridScreen): string {
  const { height, width } = useWindowDimensions();
  const breakpoint = height >= width ? 'mobile' : 'mobile_landscape';
  useEffect(() => screen.set_current_breakpoint(breakpoint), [screen, breakpoint]);
  return breakpoint;
}

export interface GridProps {
  screen: GridScreen;
  /** Each with the key of its item in the layout. */
  children: ReactNode;
  /** A grid inside another: it is as high as its content, and doesn't scroll. */
  subgrid?: boolean;
  /** Stays in view below the grid. */
  footer?: ReactNode;
  remove_extra_height?: boolean;
  item_sizing?: { width?: number };
  /** The scrolling part. */
  scroller?: RefObject<ScrollView | null>;
  /** Moves are animated when this is false. */
  disableAnimation?: boolean;
}

/** Room below the last cell, so that it can be scrolled clear of what floats over the form. */
const extra_height = 100;

const ease = () => LayoutAnimation.configureNext(LayoutAnimation.Presets.easeInEaseOut);

/**
 * Places its children on the columns of the screen's layout. The layout's row heights are those of a desk screen:
 * here each cell is as high as it turns out to be, and the ones below follow.
 */
export const GridHoc = observer((props: GridProps) => {
  const { screen, children, subgrid = false, footer, remove_extra_height, item_sizing } = props;
  const { disableAnimation = true } = props;
  const window = useWindowDimensions();
  const own_scroller = useRef<ScrollView>(null);
  const { scroller = own_scroller } = props;
  const keep_in_sight = useTypedInSight(scroller);
  const is_above_keyboard = useIsAboveKeyboard();
  const breakpoint = useBreakpoint(screen);
  const [state] = useState(() => new GridState(() => disableAnimation || ease()));

  // Follows the record's values; the grid draws again only when another list comes of it.
  const items_now = useMemo(
    () =>
      computed(
        () => {
          const layouts = screen.view_layout?.current_layout.layouts;
          const items = layouts?.[breakpoint] ?? layouts?.['default'] ?? [];
          // In the order of reading: the Tab key and screen readers follow it.
          return [...items].sort((one, other) => one.y - other.y || one.x - other.x);
        },
        { equals: compareStructural },
      ),
    [screen, breakpoint],
  );
  const items = items_now.get();
  const whole_rows = useWholeRows();
  const cols = whole_rows ? 1 : screen.view_layout?.current_cols;
  const elements = useMemo(() => by_key(children), [children]);

  useEffect(() => {
    if (cols) state.arrange(items, cols, key => elements.has(key));
  }, [state, items, cols, elements]);

  if (!cols) return null;
  const width = state.width || (subgrid ? 0 : window.width);
  const gap = subgrid ? 10 : 5;
  const content = (
    <View
      onLayout={event => state.set_width(event.nativeEvent.layout.width)}
      style={{ height: (state.placement?.height ?? 0) + (subgrid || remove_extra_height ? 0 : extra_height) }}
    >
      {width
        ? items.map(item =>
            elements.has(item.i) ? (
              <GridItem
                key={item.i}
                item={item}
                element={elements.get(item.i)!}
                column_width={width / cols}
                cols_qty={cols}
                gap_factor={gap}
                extra_width={item_sizing?.width ?? 0}
                state={state}
              />
            ) : null,
          )
        : null}
    </View>
  );
  if (subgrid) return content;
  return (
    <View style={styles.fill}>
      <ScrollView
        ref={scroller}
        onLayout={keep_in_sight}
        style={styles.fill}
        keyboardShouldPersistTaps="handled"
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
  // Read as given: React's own helper would rename the keys.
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
