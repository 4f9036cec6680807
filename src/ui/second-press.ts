import type { GestureResponderEvent } from 'react-native';

/** In ms after a press: users need at least this long to read a new button. */
const soon = 700;
/** In ms after a press: the shorter time for a button that users expect there. */
const awaited = 450;
/** In ms: after an ignored press, the next one must wait this long. Rapid pressing is quicker, a new attempt slower. */
const hammering = 300;
/** In ms after something has moved: a finger may still be on its way to what was there before. */
export const on_its_way = 500;
/** The same for the click of a mouse. At 300 ms, clicks that users mean are ignored, too. */
const click_on_its_way = 250;
/** In points: touches closer than this are at the same place. */
const near = 40;

interface Place {
  x: number;
  y: number;
}

/** The last press that counted. Before the time `until`, a press at the same place needs the same `repeats`. */
let last: (Place & { until: number; repeats?: string }) | undefined;

/** The `repeats` of the last click that counted. */
let clicked: string | undefined;

/** The latest touch, whether or not it pressed something. `noted_at` is when the app got it. */
let touched: (Place & { time: number; noted_at: number }) | undefined;

/** Called by the app's root view for every touch. In browsers this event has its position only in `touches`. */
export function note_touch({ nativeEvent, timeStamp }: GestureResponderEvent) {
  const { pageX: x, pageY: y } = nativeEvent.pageX === undefined ? nativeEvent.touches[0]! : nativeEvent;
  touched = { x, y, time: nativeEvent.timestamp ?? timeStamp, noted_at: performance.now() };
}

/** Counts the latest touch as a press. For components without our `Pressable`, such as the menu's backdrop. */
export function note_foreign_press() {
  if (touched) last = { x: touched.x, y: touched.y, until: touched.time + soon };
}

/** In browsers, `detail` counts the clicks at one place, whatever they hit. There, a key has no `nativeEvent`. */
const details_of = ({
  nativeEvent,
}: GestureResponderEvent): Partial<typeof nativeEvent> & { pointerType?: string; detail?: number } =>
  nativeEvent ?? {};

/** Position and time of a touch. Undefined for a mouse, which is precise, and for keys and screen readers. */
function touch_of(event: GestureResponderEvent): (Place & { time: number }) | undefined {
  const { pageX, pageY, timestamp, pointerType } = details_of(event);
  if (pageX === undefined || pageY === undefined || pointerType === 'mouse' || pointerType === '') return;
  // The time of the touch itself: a busy app gets the event later.
  return { x: pageX, y: pageY, time: timestamp ?? event.timeStamp };
}

/** False if the press was meant for what was there before: what it has hit had just moved there, at `moved_at`. */
export function is_aimed(event: GestureResponderEvent, moved_at: number): boolean {
  const { pointerType, timestamp } = details_of(event);
  if (pointerType === 'mouse') return event.timeStamp - moved_at >= click_on_its_way;
  // Browsers may report no touch for a pen, so the latest touch may be an old one of a finger.
  if (pointerType === 'pen') return event.timeStamp - moved_at >= on_its_way;
  if (!touch_of(event) || !touched) return true;
  const since = touched.noted_at - moved_at;
  // A phone presses what the touch began on, wherever that is by now. A browser clicks what lies there at its end.
  const is_phone = timestamp !== undefined;
  return since >= on_its_way || (is_phone && since < 0);
}

/**
 * Whether a press is intended. A quick second touch often hits a button that has just appeared there, before the user
 * could read it. Such a touch counts only if both presses have the same name in `repeats`. With `is_known`, the user
 * expects the button there, such as the one for the next line after "Save", and the touch counts sooner. The second
 * click of a double click needs the same name, too.
 */
export function is_intended(event: GestureResponderEvent, repeats?: string, is_known = false): boolean {
  const touch = touch_of(event);
  if (!touch) {
    const { detail = 0 } = details_of(event);
    // Further clicks count: somebody presses "+1" again and again.
    if (detail === 2 && (!repeats || repeats !== clicked)) return false;
    clicked = repeats;
    return true;
  }
  const { x, y, time } = touch;
  const head_start = is_known ? soon - awaited : 0;
  if (last && time + head_start < last.until && Math.hypot(x - last.x, y - last.y) < near) {
    if (!repeats || repeats !== last.repeats) {
      last.until = Math.max(last.until, time + hammering);
      return false;
    }
  }
  last = { x, y, until: time + soon, repeats };
  return true;
}
