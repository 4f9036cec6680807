/*
 * Draws the iOS window to static markup with its native parts mocked, and compares what its outer
 * view receives before, during and after a system sheet.
 */
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test, vi } from 'vitest';
import { with_system_sheet } from '../host/system-sheet';

/**
 * Vitest moves `vi.mock` calls above the imports, so what their factories use must be hoisted too.
 */
const layers = vi.hoisted(() => ({
  drawn: [] as { children: unknown; pointerEvents?: string; style?: unknown }[],
}));
vi.mock('react-native', () => ({
  Animated: { Value: class {}, View: 'div' },
  StyleSheet: { absoluteFill: {}, create: (styles: object) => styles },
  View(layer: (typeof layers.drawn)[number]) {
    // `Animated.View` is a plain 'div' here and isn't recorded, so the last entry is the window's
    // outer view.
    layers.drawn.push(layer);
    return layer.children;
  },
}));
vi.mock('react-native-screens', () => ({
  FullWindowOverlay: ({ children }: { children: unknown }) => children,
}));
vi.mock('@react-native/virtualized-lists/Lists/VirtualizedListContext', () => ({
  VirtualizedListContextResetter: ({ children }: { children: unknown }) => children,
}));
vi.mock('./safe-area', () => ({ WindowBars: ({ children }: { children: unknown }) => children }));

test('on iPhones a window is hidden and ignores touches while a system sheet is open', async () => {
  const { Window } = await import('./window.ios');
  const draw = () => {
    renderToStaticMarkup(createElement(Window, { children: 'A dialog' }));
    const { pointerEvents, style } = layers.drawn.at(-1)!;
    // `Object.assign` skips the `false` of an unused style, and `absoluteFill` is empty here, so
    // only `opacity` can show up.
    return { pointerEvents, ...Object.assign({}, ...[style].flat()) };
  };
  expect(draw()).toEqual({ pointerEvents: 'auto' });
  expect(await with_system_sheet(async () => draw())).toEqual({ pointerEvents: 'none', opacity: 0 });
  expect(draw()).toEqual({ pointerEvents: 'auto' });
});
