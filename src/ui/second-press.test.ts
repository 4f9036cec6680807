/*
 * Feeds hand-made press events to the second-press functions and checks which ones count. Times
 * and positions in the events are chosen to fall just inside or outside the limits. The functions
 * remember earlier presses, clicks and touches between calls, so the order of calls within a test
 * matters, and each test starts with a newly loaded module.
 */
import type { GestureResponderEvent } from 'react-native';
import { beforeEach, expect, test, vi } from 'vitest';

/**
 * Has `timestamp` in its native event, which `is_aimed` takes as the sign of a phone. With `pageY`
 * fixed, the distance between two touches is the difference of their `pageX`.
 */
const touch = (timestamp: number, pageX = 100) =>
  ({ nativeEvent: { timestamp, pageX, pageY: 100 } }) as unknown as GestureResponderEvent;

/** A click of a mouse in a browser. `detail` counts the clicks at the same place. */
const click = (timeStamp: number, detail = 1) =>
  ({
    nativeEvent: { pageX: 100, pageY: 100, pointerType: 'mouse', detail },
    timeStamp,
  }) as unknown as GestureResponderEvent;

let is_aimed: typeof import('./second-press').is_aimed;
let is_intended: typeof import('./second-press').is_intended;
let note_touch: typeof import('./second-press').note_touch;
beforeEach(async () => {
  // Clears the module cache, so that the import runs the module again with nothing remembered.
  // Otherwise the first press of a case could be refused because of the case before.
  vi.resetModules();
  ({ is_aimed, is_intended, note_touch } = await import('./second-press'));
});

// The first press, at 0 ms and x = 100, blocks its place until 700 ms. At 699 ms and 39 points
// away a touch is still refused; 40 points or 700 ms is enough. Screen readers and keys give no
// position, so neither limit applies to them.
test.each<[string, GestureResponderEvent, string | undefined, string | undefined, boolean]>([
  ['at once, at the same place', touch(200), undefined, undefined, false],
  ['39 points beside it', touch(699, 139), undefined, undefined, false],
  ['40 points beside it', touch(200, 140), undefined, undefined, true],
  ['700 ms later', touch(700), undefined, undefined, true],
  ['for the same step again', touch(200), 'step', 'step', true],
  ['for a step that has just come into sight', touch(200), undefined, 'step', false],
  ['on a button that the first press has brought there', touch(200), 'step', undefined, false],
  ['of a screen reader', { nativeEvent: {}, timeStamp: 200 } as never, undefined, undefined, true],
  ['of a key', { key: 'Enter', timeStamp: 200 } as never, undefined, undefined, true],
])('whether a second press counts: %s', (_case, second, first_repeats, repeats, expected) => {
  expect(is_intended(touch(0), first_repeats)).toBe(true);
  expect(is_intended(second, repeats)).toBe(expected);
});

// Mouse clicks are judged by `detail` and the name in `repeats`, not by time or distance.
test.each<[string, string | undefined, string | undefined, boolean]>([
  ['"Invoice"', undefined, undefined, false],
  ['"Next page"', 'step', 'step', true],
  ['a button that brings "Next page" there', undefined, 'step', false],
])('whether both clicks of a double click on %s count', (_case, first, second, expected) => {
  expect(is_intended(click(0), first)).toBe(true);
  expect(is_intended(click(150, 2), second)).toBe(expected);
  // Browsers go on counting while the clicks come quickly.
  expect(is_intended(click(400, 3), second)).toBe(true);
});

// An expected button gets a head start of 700 - 450 = 250 ms: 449 + 250 = 699 is still before 700,
// 450 + 250 is not.
test.each([
  [449, false],
  [450, true],
])('a press on an expected button counts %i ms later: %s', (time, expected) => {
  expect([is_intended(touch(0)), is_intended(touch(time), undefined, true)]).toEqual([true, expected]);
});

test('rapid presses count once, and a slower new attempt counts again', () => {
  // Ignored presses can extend the wait. Those at 600 and 800 move its end to 900 and 1100, so
  // 1000 is refused, too. In the second row, 5500 moves it from 5700 to 5800, and 5900 counts.
  const pressed = (times: number[]) => times.filter(time => is_intended(touch(time)));
  expect(pressed([0, 200, 400, 600, 800, 1000])).toEqual([0]);
  expect(pressed([5000, 5500, 5900])).toEqual([5000, 5900]);
});

const moved_at = 10_000;
const browser_touch = { nativeEvent: { pageX: 100, pageY: 100, pointerType: 'touch' } } as never;
const pen = (timeStamp: number) =>
  ({ nativeEvent: { pageX: 100, pageY: 100, pointerType: 'pen' }, timeStamp }) as never;

// The number is when the latest touch was noted, relative to `moved_at`. Only touches depend on
// it; clicks and pens go by their own `timeStamp`.
test.each<[string, number, GestureResponderEvent, boolean]>([
  ['a touch just after it has moved there', 20, touch(0), false],
  ['a touch half a second later', 500, touch(0), true],
  ['a touch that began before it has moved away', -20, touch(0), true],
  // The browser clicks what has moved there in the meantime.
  ['a touch in a browser that began before', -20, browser_touch, false],
  ['a click 200 ms later', 0, click(moved_at + 200), false],
  ['a click 300 ms later', 0, click(moved_at + 300), true],
  ['a pen 400 ms later', 0, pen(moved_at + 400), false],
  ['a pen, long after a finger has last touched the screen', -1000, pen(moved_at + 9000), true],
])('whether a row counts %s', (_case, later, press, expected) => {
  // `note_touch` reads this clock for `noted_at`. `is_aimed` doesn't read it, so the real one can
  // be back before that call.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(moved_at + later);
  note_touch(touch(0));
  clock.mockRestore();
  expect(is_aimed(press, moved_at)).toBe(expected);
});
