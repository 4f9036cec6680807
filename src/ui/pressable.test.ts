/*
 * Tests when the work of a press runs, without drawing a real button. A mock stands in for React
 * Native's `Pressable` and stores the handlers it is given, so that each test can call touch and
 * press in the order it needs. Fake timers then play the frames.
 */
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test, vi } from 'vitest';

/**
 * Vitest moves `vi.mock` above the imports, so an object used in its factory must be hoisted as
 * well.
 */
const button = vi.hoisted(() => ({ touch: (_event: object) => {}, press: (_event: object) => {} }));
vi.mock('react-native', () => ({
  Pressable({ onPressIn, onPress }: { onPressIn: typeof button.touch; onPress: typeof button.press }) {
    Object.assign(button, { touch: onPressIn, press: onPress });
    return null;
  },
  StyleSheet: { create: (styles: object) => styles },
}));

test('a press by Android’s screen reader, which sends no touch, finishes the typed number first', async () => {
  const { Pressable } = await import('./pressable');
  const { hold_typed_edit } = await import('./typed-edit');
  const done: string[] = [];
  hold_typed_edit(() => done.push('the number goes to the record'));
  renderToStaticMarkup(createElement(Pressable, { onPress: () => done.push('"Save" saves the record') }));
  // No touch came before, so no pressed look is awaited and the work runs within this call.
  button.press({ nativeEvent: {} });
  expect(done).toEqual(['the number goes to the record', '"Save" saves the record']);
});

test('a touch of less than a frame does its work after that frame, which shows the press', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw, 16));
  const { Pressable } = await import('./pressable');
  const work = vi.fn();
  renderToStaticMarkup(createElement(Pressable, { onPress: work }));
  const drawn = vi.fn();
  // The press comes before any frame, so its work waits. The frame at 16 ms only sets a timer for
  // it; `drawn` runs in that same frame and still counts 0 calls.
  button.touch({});
  button.press({ nativeEvent: {} });
  // The browser draws after the callbacks of a frame, and before the next timer.
  requestAnimationFrame(() => drawn(work.mock.calls.length));
  vi.runAllTimers();
  expect(drawn).toHaveBeenCalledWith(0);
  expect(work).toHaveBeenCalledTimes(1);

  // Here both frames pass before the press, so the work runs at once.
  button.touch({});
  vi.runAllTimers();
  button.press({ nativeEvent: {} });
  expect(work, 'after a longer touch').toHaveBeenCalledTimes(2);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('two presses within one frame do their work at once, so that the second finds what the first began', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw, 16));
  const { Pressable } = await import('./pressable');
  const save = vi.fn();
  renderToStaticMarkup(createElement(Pressable, { onPress: save }));
  const counts = [button.touch, button.press, button.touch, button.press].map(step => {
    step({ nativeEvent: {} });
    return save.mock.calls.length;
  });
  // The first press waits (0), the second touch runs its work (1), and the second press runs
  // directly (2).
  expect(counts).toEqual([0, 0, 1, 2]);
  // The frame left over from the first press finds its work already done and must not repeat it.
  vi.runAllTimers();
  expect(save).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
