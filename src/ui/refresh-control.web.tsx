/*
 * Follows a finger that drags down from the top of a list, shows a disc that moves with it, and
 * asks for a refresh if the pull was long enough on release. The touch handlers share the starting
 * height and the length of the pull.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import {
  ActivityIndicator,
  type GestureResponderEvent,
  type RefreshControlProps,
  StyleSheet,
  View,
} from 'react-native';
import { elevation, palette } from './tokens';

/** In pixels: how far the user must pull before the list is loaded again. */
const enough = 72;

/** Pull-to-refresh, which React Native for Web lacks. The scroll view passes itself as the child. */
export function RefreshControl({
  refreshing,
  onRefresh,
  tintColor,
  style,
  children,
}: RefreshControlProps & { children?: ReactNode }) {
  const [pull, set_pull] = useState(0);
  const box = useRef<View>(null);
  // Undefined while the touch doesn't count as a pull.
  const start = useRef<number | undefined>(undefined);

  const y_of = ({ nativeEvent }: GestureResponderEvent) => nativeEvent.touches[0]?.pageY ?? 0;
  // The scroll view must stay the first child of the box, which is why the disc is rendered after
  // it.
  const scroller = () => (box.current as unknown as HTMLElement).firstElementChild as HTMLElement;
  useLayoutEffect(() => {
    // Turns off the browser's own pull-to-refresh, which would reload the whole page.
    scroller().style.overscrollBehaviorY = 'contain';
  });
  const begin = (event: GestureResponderEvent) => {
    // A touch that begins further down the list is ordinary scrolling.
    start.current = scroller().scrollTop <= 0 ? y_of(event) : undefined;
  };
  const move = (event: GestureResponderEvent) => {
    if (start.current !== undefined)
      set_pull(Math.max(0, Math.min(y_of(event) - start.current, 1.5 * enough)));
  };
  const end = () => {
    if (pull >= enough && !refreshing) onRefresh?.();
    start.current = undefined;
    set_pull(0);
  };
  // While loading, the disc rests where a pull of 72 puts it: fully opaque, 72 / 2 - 20 = 16
  // pixels from the top.
  const shown = refreshing ? enough : pull;
  return (
    <View
      ref={box}
      style={style}
      onTouchStart={begin}
      onTouchMove={move}
      onTouchEnd={end}
      onTouchCancel={() => set_pull(0)}
    >
      {children}
      {shown > 8 ? (
        <View
          pointerEvents="none"
          style={[styles.disc, { opacity: Math.min(1, shown / enough), top: shown / 2 - 20 }]}
        >
          <ActivityIndicator
            size="small"
            color={tintColor as string}
            animating={refreshing || shown >= enough}
          />
        </View>
      ) : null}
    </View>
  );
}

const styles = StyleSheet.create({
  disc: {
    position: 'absolute',
    alignSelf: 'center',
    width: 40,
    height: 40,
    borderRadius: 20,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: palette.white,
    ...elevation.medium,
  },
});
