/*
 * Checks the life of snacks and dialogs in `NotificationManager`: how equal messages merge, when a
 * snack counts down, pauses and leaves, and when a button closes its dialog. Time is faked, so the
 * tests step through it exactly. A snack leaves in two stages: `leaving` turns true when its time
 * is up, and 150 ms later it drops out of the queue, which lets the timers of the others be set
 * again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Connection } from '../connection/connection';
import { Locale } from '../language/locale';
import { NotificationManager, normalizeSnackLevel } from './snacks';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// `constructor` is among the cases because a lookup in a plain object would find an inherited
// member under that name; the `Map` finds nothing, and the level falls back to `info`.
test.each([
  [undefined, 'success'],
  ['ok', 'success'],
  ['sucessfull', 'success'],
  ['WARN', 'warning'],
  ['danger', 'error'],
  ['constructor', 'info'],
])('reads the level %s as %s', (given, level) => {
  expect(normalizeSnackLevel(given)).toBe(level);
});

test("shows a message in the user's language, and keeps the name by which scripts know it", () => {
  const manager = new NotificationManager();
  manager.locale = new Locale({} as Connection, { lang: 'fr' });
  const snack = manager.addSnack({ message: 'Descarga Completa' });
  expect([snack.text, manager.current_snack_messages]).toEqual(['Download complete', ['Descarga Completa']]);
});

test('an equal message counts up and starts its time again', () => {
  const manager = new NotificationManager();
  const snack = manager.addSnack({ message: 'Saved', level: 'ok' });
  vi.advanceTimersByTime(2000);
  // A missing level and "ok" both mean `success`, so this is the same message. The 3000 ms start
  // again here, at 2000, so the snack leaves 3000 ms from now and not after 1000.
  expect(manager.addSnack({ message: 'Saved' })).toBe(snack);
  expect(manager.addSnack({ message: 'Saved', level: 'info' })).not.toBe(snack);
  expect(snack.count).toBe(2);
  vi.advanceTimersByTime(2900);
  expect(snack.leaving).toBe(false);
  vi.advanceTimersByTime(100);
  expect(snack.leaving).toBe(true);
  // A snack that is already leaving can't count up any more, so the same message gets a new one.
  expect(manager.addSnack({ message: 'Saved' })).not.toBe(snack);
});

test('equal messages about two records are two messages, which name them', () => {
  const manager = new NotificationManager();
  const snacks = ['S-0001', 'S-0002'].map(about => manager.addSnack({ message: 'Delivered', about }));
  expect(snacks.map(({ text }) => text)).toEqual(['S-0001: Delivered', 'S-0002: Delivered']);
  expect(manager.current_snack_messages).toEqual(['Delivered', 'Delivered']);
});

test('a long refusal stays as long as it takes to read, also if it asks for less', () => {
  const manager = new NotificationManager();
  // 31 characters, twelve times, make 372. At 60 ms each that is 22,320 ms, which outweighs the
  // 5000 asked for and falls between the two checks below.
  const message = 'The order cannot be confirmed. '.repeat(12);
  const snack = manager.addSnack({ message, level: 'error', timeout: 5000 });
  vi.advanceTimersByTime(20_000);
  expect(snack.leaving).toBe(false);
  vi.advanceTimersByTime(10_000);
  expect(snack.leaving).toBe(true);
});

test('only the newest three messages count down, and an older one continues where it stopped', () => {
  const manager = new NotificationManager();
  const oldest = manager.addSnack({ message: '1', timeout: 1000 });
  vi.advanceTimersByTime(400);
  for (const message of ['2', '3']) manager.addSnack({ message, persistant: true });
  // The fourth message pushes the oldest out of the visible three. It has used 400 of its 1000 ms
  // and keeps 600.
  const newest = manager.addSnack({ message: '4', persistant: true });
  vi.advanceTimersByTime(60_000);
  expect(manager.current_snack_messages).toEqual(['1', '2', '3', '4']);
  expect(manager.hidden_snack_count).toBe(1);

  newest.remove();
  // The removed snack holds its place until the leaving animation ends. Only then does the oldest
  // become visible again and start its remaining 600 ms.
  vi.advanceTimersByTime(150);
  vi.advanceTimersByTime(599);
  expect(oldest.leaving).toBe(false);
  vi.advanceTimersByTime(1);
  expect(oldest.leaving).toBe(true);
});

test('paused messages stay, and the pause ends with the last one', () => {
  const manager = new NotificationManager();
  manager.addSnack({ message: 'a' });
  manager.pauseSnacks();
  vi.advanceTimersByTime(60_000);
  expect(manager.snack_queue).toHaveLength(1);
  // Clearing works during a pause too, since it doesn't depend on the countdown. The pause ends
  // when the last snack has dropped out.
  manager.clearSnacks();
  vi.advanceTimersByTime(150);
  expect(manager.snacks_paused).toBe(false);
  manager.addSnack({ message: 'b' });
  // 3000 ms for the level and 150 ms for leaving.
  vi.advanceTimersByTime(3150);
  expect(manager.snack_queue).toHaveLength(0);
});

test('a dialog closes when its callback succeeds, and stays when it refuses or fails', async () => {
  const manager = new NotificationManager();
  manager.addDialog({ message: 'Delete?', actions: [{ name: 'Yes' }] }, true);
  const [dialog] = manager.dialog_queue;
  expect(dialog!.actions.map(({ name }) => name)).toEqual(['< Back', 'Yes']);
  await dialog!.callbackWrapper(async () => false);
  await expect(dialog!.callbackWrapper(() => Promise.reject(new Error('no')))).rejects.toThrow('no');
  expect(manager.dialog_queue).toHaveLength(1);
  // A second press during a slow save must not save twice.
  let times = 0;
  // Returns nothing, so the dialog stays open for the press on "< Back" below.
  const save = async () => {
    await Promise.resolve();
    times++;
  };
  // Running callbacks are found by the function itself, so both presses must pass the same one for
  // the second to join the first.
  await Promise.all([dialog!.callbackWrapper(save), dialog!.callbackWrapper(save)]);
  expect([times, dialog!.running.size]).toEqual([1, 0]);
  // The back button has no callback, and a press without one closes the dialog.
  await dialog!.callbackWrapper(dialog!.actions[0]!.callback);
  expect(manager.dialog_queue).toHaveLength(0);
});
