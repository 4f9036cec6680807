import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test, vi } from 'vitest';

const drawn = vi.hoisted(() => ({ press: undefined as (() => void) | undefined }));
vi.mock('react-native', () => ({
  Platform: { OS: 'ios' },
  StyleSheet: { create: (styles: object) => styles },
  Text: 'p',
  View: 'div',
}));
vi.mock('@react-native-community/datetimepicker', () => ({ default: () => null }));
vi.mock('../ui', () => ({
  Button({ onPress }: { onPress(): void }) {
    drawn.press = onPress;
    return null;
  },
  Overlay: ({ children }: { children: unknown }) => children,
  radii: {},
  spacing: {},
  typography: {},
  useTokens: () => ({ colors: { surface: {}, text: {} } }),
}));

test.each([
  ['today', undefined, new Date(2030, 0, 1)],
  ['the first day there is', new Date(2031, 4, 5), new Date(2031, 4, 5)],
])('an iPhone’s calendar begins at %s, which can be picked as it stands', async (_case, min, day) => {
  vi.setSystemTime(new Date(2030, 0, 1));
  const { DatePicker } = await import('./date-picker');
  const onPick = vi.fn();
  const props = { kind: 'date' as const, min, translate: String, onPick, onClose: vi.fn() };
  renderToStaticMarkup(createElement(DatePicker, props));
  drawn.press?.();
  expect(onPick).toHaveBeenCalledWith(day, true);
  vi.useRealTimers();
});
