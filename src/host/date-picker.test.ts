import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test, vi } from 'vitest';

const drawn = vi.hoisted(() => ({ press: undefined as (() => void) | undefined, modes: [] as string[] }));
vi.mock('react-native', () => ({
  Platform: { OS: 'ios' },
  StyleSheet: { create: (styles: object) => styles },
  Text: 'p',
  View: 'div',
}));
vi.mock('@react-native-community/datetimepicker', () => ({
  default: ({ mode }: { mode: string }) => void drawn.modes.push(mode),
}));
vi.mock('../ui', () => ({
  Button({ onPress }: { onPress(): void }) {
    drawn.press = onPress;
    return null;
  },
  EdgeSheet: ({ children }: { children: unknown }) => children,
  Overlay: ({ children }: { children: unknown }) => children,
  ScrollView: ({ children }: { children: unknown }) => children,
  spacing: {},
  typography: {},
  useTokens: () => ({ colors: { surface: {}, text: {} } }),
}));

test.each([
  ['today', undefined, new Date(2030, 0, 1)],
  ['the earliest allowed day', new Date(2031, 4, 5), new Date(2031, 4, 5)],
])('an iPhone’s calendar opens at %s, and "OK" picks that day', async (_case, min, day) => {
  vi.setSystemTime(new Date(2030, 0, 1));
  const { DatePicker } = await import('./date-picker');
  const onPick = vi.fn();
  const props = { kind: 'date' as const, min, translate: String, onPick, onClose: vi.fn() };
  renderToStaticMarkup(createElement(DatePicker, props));
  drawn.press?.();
  expect(onPick).toHaveBeenCalledWith(day, true);
  vi.useRealTimers();
});

test('in a filter, an iPhone picks the whole day unless the user chooses a time', async () => {
  vi.setSystemTime(new Date(2030, 0, 1, 10, 30));
  const { DatePicker } = await import('./date-picker');
  const onPick = vi.fn();
  const props = { kind: 'datetime' as const, whole_days: true, translate: String, onPick, onClose: vi.fn() };
  renderToStaticMarkup(createElement(DatePicker, props));
  drawn.press?.();
  expect(onPick).toHaveBeenCalledWith(new Date(2030, 0, 1), true);
  vi.useRealTimers();
});

test('an iPhone shows the day and the time in two pickers, as a combined one would open its time below the app', async () => {
  const { DatePicker } = await import('./date-picker');
  drawn.modes = [];
  const props = { kind: 'datetime' as const, translate: String, onPick: vi.fn(), onClose: vi.fn() };
  renderToStaticMarkup(createElement(DatePicker, props));
  expect(drawn.modes).toEqual(['date', 'time']);
});
