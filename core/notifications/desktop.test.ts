/*
 * Checks desktop notifications without a browser, by putting fakes in place of the globals that a
 * page would have. Each fake notification adds itself to `shown` and each call of the global
 * `open` is noted in `opened`, so the tests press `onclick` by hand and compare what was recorded.
 * `beforeEach` starts from a web environment with permission granted and the switch on, and a test
 * then changes the one condition it is about.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { declare_environment } from '../expr/environment';
import * as desktop from './desktop';
import { navigateTo, setDesktopNotificationNavigator } from './navigate';
import type { ServerNotification } from './notification-store';

let shown: any[];
let opened: unknown[][];

class Shown {
  static permission = 'granted';
  static requestPermission = async () => 'denied';
  onclick?: () => void;
  close = vi.fn();
  constructor(
    readonly title: string,
    readonly options: any,
  ) {
    shown.push(this);
  }
}

beforeEach(() => {
  [shown, opened] = [[], []];
  declare_environment('web');
  const entries = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => entries.set(key, value),
    removeItem: (key: string) => entries.delete(key),
  });
  vi.stubGlobal('Notification', Shown);
  // The same class stands on `window` and as a global, so a notification is recorded whichever of
  // the two the code reads.
  vi.stubGlobal('window', { Notification: Shown, focus: vi.fn() });
  vi.stubGlobal('open', (...args: unknown[]) => opened.push(args));
  Shown.permission = 'granted';
  desktop.setDesktopNotificationsEnabled(true);
});
afterEach(() => {
  // Without an argument this drops the navigator of a test, so `navigateTo` answers false again.
  setDesktopNotificationNavigator();
  declare_environment(undefined);
  vi.unstubAllGlobals();
});

const notice = (more: Partial<ServerNotification>) =>
  ({ id: 5, title: '', created_at: 0, is_read: false, ...more }) as ServerNotification;

test('a click on a desktop notification opens its target', () => {
  const session = notice({ reference: 'agent_session:a b' });
  desktop.showDesktopNotification(session);
  expect(shown[0]).toMatchObject({
    title: 'Notification',
    options: { body: '', tag: '5', icon: '/favicon.png' },
  });
  expect(navigateTo({ path: '/rooms' })).toBe(false);

  const went: string[] = [];
  setDesktopNotificationNavigator((path: string) => went.push(path));
  shown[0].onclick();
  expect([went, shown[0].close.mock.calls.length]).toEqual([['/agent-sessions?open=a%20b'], 1]);

  desktop.showDesktopNotification(notice({ metadata: { link: 'https://example.com/x' } }));
  desktop.showDesktopNotificationSummary(4);
  // Two notifications are clicked but `opened` holds one entry: the summary opens no window.
  for (const each of shown.slice(1)) each.onclick();
  expect(opened).toEqual([['https://example.com/x', '_blank', 'noopener,noreferrer']]);
  expect(shown[2].options).toMatchObject({
    body: 'You have 4 new notifications',
    tag: 'brimora-notifications-summary',
  });
});

test.each<[string, () => void]>([
  ['the switch is off', () => desktop.setDesktopNotificationsEnabled(false)],
  ['the browser denies permission', () => (Shown.permission = 'denied')],
  ['the app runs on a phone', () => declare_environment('native')],
  ['the local storage is unavailable', () => vi.stubGlobal('localStorage', undefined)],
])('no desktop notification shows when %s', (_case, arrange) => {
  // The change must run here and not while the table is built, because `beforeEach` would undo it.
  arrange();
  expect([desktop.showDesktopNotification(notice({})), desktop.showDesktopNotificationSummary(2)]).toEqual([
    null,
    null,
  ]);
  expect(shown).toEqual([]);
});

test('the permission is requested in browsers only, and a failed request answers the current one', async () => {
  expect(await desktop.requestDesktopNotificationPermission()).toBe('denied');
  // This replacement outlasts the test, since `beforeEach` resets only `permission`.
  Shown.requestPermission = async () => {
    throw new Error('only after a press');
  };
  // The request throws, so the answer is the 'granted' of `Shown.permission`; above, the 'denied'
  // of the request won over it.
  expect(await desktop.requestDesktopNotificationPermission()).toBe('granted');
  declare_environment('native');
  expect(await desktop.requestDesktopNotificationPermission()).toBe('unsupported');
});
