import { useEffect, useReducer } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';

/** Why a control takes no press at the moment. */
export interface Busy {
  /** When its work began, in `performance.now()`. */
  readonly since: number;
  /** True if it only waits for the work of another control. */
  readonly by_other?: boolean;
}

/** In ms. What is done sooner changes nothing on the screen: it would only flicker. */
const unnoticed = 200;

/** How a busy control looks: a `BusyMark` lies over it if its own work is running, otherwise it is `faded`. */
export function useBusyLook(busy: Busy | undefined): 'mark' | 'faded' | undefined {
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const left = busy ? busy.since + unnoticed - performance.now() : 0;
  useEffect(() => {
    if (left <= 0) return;
    const timer = setTimeout(redraw, left);
    return () => clearTimeout(timer);
  });
  if (!busy || left > 0) return undefined;
  return busy.by_other ? 'faded' : 'mark';
}

/** A spinner over a control whose work is running. The control's text stays in its place below, so nothing moves. */
export const BusyMark = ({ color }: { color: string }) => (
  <View style={[StyleSheet.absoluteFill, styles.over]}>
    <ActivityIndicator size="small" color={color} />
  </View>
);

/** For the control's content while a `BusyMark` lies over it. */
export const behind_mark = { opacity: 0.3 };
/** For a control that waits for another one. Its text can still be read. */
export const faded = { opacity: 0.75 };

const styles = StyleSheet.create({
  over: {
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'none',
  },
});
