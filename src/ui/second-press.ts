import type { GestureResponderEvent } from 'react-native';

/** In ms: sooner nobody has read what appeared. */
const soon = 700;
/** In ms: who knows what comes there is ready for it by then. */
const awaited = 450;
/** In ms: fingers that hammer are no quicker to read. Who presses anew because nothing happened is slower. */
const hammering = 300;
/** In points. */
const near = 40;

interface Place {
  x: number;
  y: number;
}

/** The last touch that pressed something, and what it was for. */
let last: (Place & { until: number; repeats?: string }) | undefined;

/** The latest touch, whatever it has hit. */
let touched: (Place & { time: number }) | undefined;

/** For the root of the app, which hears of every touch. In browsers its event has no place of its own. */
export function note_touch({ nativeEvent, timeStamp }: GestureResponderEvent) {
  const { pageX: x, pageY: y } = nativeEvent.pageX === undefined ? nativeEvent.touches[0]! : nativeEvent;
  touched = { x, y, time: nativeEvent.timestamp ?? timeStamp };
}

/** The latest touch has pressed something that isn't made of our `Pressable`, such as the backdrop of the menu. */
export function note_foreign_press() {
  if (touched) last = { x: touched.x, y: touched.y, until: touched.time + soon };
}

/** Mice hit what they point at. Keys and screen readers press without a place. */
function touch_of({ nativeEvent, timeStamp }: GestureResponderEvent): (Place & { time: number }) | undefined {
  // In browsers a key's event comes as it is.
  const { pageX, pageY, timestamp, pointerType }: Partial<typeof nativeEvent> & { pointerType?: string } =
    nativeEvent ?? {};
  if (pageX === undefined || pageY === undefined || pointerType === 'mouse' || pointerType === '') return;
  // When the finger was there: a busy app hears of it later.
  return { x: pageX, y: pageY, time: timestamp ?? timeStamp };
}

/**
 * Whether a press is meant. A second touch at the same place often hits what has just appeared there, before it could
 * be read: it counts only where both are for the same thing that people do several times in a row. What `is_known` to
 * come there, such as the button for the next line after "Save", counts sooner.
 */
export function counts(event: GestureResponderEvent, repeats?: string, is_known = false): boolean {
  const touch = touch_of(event);
  if (!touch) return true;
  const { x, y, time } = touch;
  const ahead = is_known ? soon - awaited : 0;
  if (last && time + ahead < last.until && Math.hypot(x - last.x, y - last.y) < near) {
    if (!repeats || repeats !== last.repeats) {
      last.until = Math.max(last.until, time + hammering);
      return false;
    }
  }
  last = { x, y, until: time + soon, repeats };
  return true;
}
