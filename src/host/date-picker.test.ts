/*
 * Renders the picker to static markup with the native parts replaced, and answers it by calling
 * the captured handlers. The iPhone tests use the file-wide mocks, which keep the last button's
 * handler and the modes drawn. The Android tests load the module afresh through `android()`, which
 * collects the opened dialogs. Its mocks stay registered, so the iPhone tests have to run before
 * it.
 */
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test, vi } from 'vitest';

/**
 * Hoisted, because the mock factories below are moved above ordinary declarations and use this
 * object.
 */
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
    // Each drawn button overwrites the former one. "OK" is drawn last, so `press` is its handler.
    drawn.press = onPress;
    return null;
  },
  EdgeSheet: ({ children }: { children: unknown }) => children,
  Overlay: ({ children }: { children: unknown }) => children,
  ScrollView: ({ children }: { children: unknown }) => children,
  spacing: {},
  typography: {},
  useOpenWindow: () => undefined,
  useTokens: () => ({ colors: { surface: {}, text: {} } }),
}));

test.each([
  ['today', undefined, new Date(2030, 0, 1)],
  ['the earliest allowed day', new Date(2031, 4, 5), new Date(2031, 4, 5)],
])('an iPhone’s calendar opens at %s, and "OK" picks that day', async (_case, min, day) => {
  // Without fake timers this fixes only the date, so the dynamic import still works normally.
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
  // At half past ten, a picker that started from the current time would not give the expected
  // 0:00.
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
  // Earlier tests have drawn pickers too, and their modes would be counted here.
  drawn.modes = [];
  const props = { kind: 'datetime' as const, translate: String, onPick: vi.fn(), onClose: vi.fn() };
  renderToStaticMarkup(createElement(DatePicker, props));
  expect(drawn.modes).toEqual(['date', 'time']);
});

interface Dialog {
  mode: string;
  onValueChange(event: object, picked: Date): void;
  onDismiss(): void;
}

/** Android's picker, and the dialogs that it opens. */
async function android() {
  // The module chooses its component from the platform while loading, so it must be evaluated
  // again. That also forgets when "OK" was last pressed, which would otherwise carry over between
  // tests.
  vi.resetModules();
  const dialogs: Dialog[] = [];
  vi.doMock('react-native', () => ({ Platform: { OS: 'android' }, StyleSheet: { create: () => ({}) } }));
  vi.doMock('react', async original => ({
    ...(await original<object>()),
    // Rendering on the server skips effects, but the Android picker opens its dialog in one. So it
    // runs during rendering, and its cleanup is never called.
    useEffect: (run: () => void) => run(),
  }));
  vi.doMock('@react-native-community/datetimepicker', () => ({
    DateTimePickerAndroid: { open: (dialog: Dialog) => void dialogs.push(dialog) },
  }));
  return { ...(await import('./date-picker')), dialogs };
}

test.each([
  ['together with its time', (time: Dialog) => time.onValueChange({}, new Date(2030, 0, 1, 9)), 9, true],
  ['also if the user gives up the time', (time: Dialog) => time.onDismiss(), 14, false],
])('Android picks a day %s', async (_case, end, hour, is_last) => {
  const { DatePicker, dialogs } = await android();
  const onPick = vi.fn();
  const value = new Date(2030, 0, 1, 14);
  const props = { kind: 'datetime' as const, value, translate: String, onPick, onClose: vi.fn() };
  renderToStaticMarkup(createElement(DatePicker, props));
  // The picked day takes over the clock of `value`: 5 January at 14:00. The time dialog then
  // replaces only the hour and minutes, giving 9:00, or leaves 14:00 when it is dismissed.
  dialogs[0]!.onValueChange({}, new Date(2030, 0, 5));
  // The end of an appointment would follow a start that the user has not chosen.
  expect([dialogs[1]!.mode, onPick.mock.calls]).toEqual(['time', []]);
  end(dialogs[1]!);
  expect(onPick.mock.calls).toEqual([[new Date(2030, 0, 5, hour), is_last]]);
});

test('a quick second touch on Android\'s "OK" does not answer the dialog of the next date, which opens below it', async () => {
  // Only the clock that the picker measures touches with is faked, as real timers may be needed
  // while modules load.
  vi.useFakeTimers({ toFake: ['performance'] });
  const { DatePicker, dialogs } = await android();
  const picks: string[] = [];
  const open = (name: string) => {
    const props = { kind: 'date' as const, translate: String, onClose: vi.fn() };
    renderToStaticMarkup(createElement(DatePicker, { ...props, onPick: () => void picks.push(name) }));
  };
  // Always answers the newest dialog, as a user's touch would.
  const press_ok = () => dialogs.at(-1)!.onValueChange({}, new Date(2030, 0, 1));
  open('first');
  press_ok();
  open('second');
  // 200 ms is below the picker's limit of 700, so this press is dropped and opens the same date
  // again: the third dialog.
  vi.advanceTimersByTime(200);
  press_ok();
  expect(picks).toEqual(['first']);
  // The dialog is there again.
  expect(dialogs).toHaveLength(3);
  // Now 1200 ms after the first "OK", as the dropped press did not restart the wait.
  vi.advanceTimersByTime(1000);
  press_ok();
  expect(picks).toEqual(['first', 'second']);
  vi.useRealTimers();
});
