/*
 * Raises system notifications through the browser's Notification API and remembers in localStorage
 * whether the user wants them. Both the browser's permission and that stored choice must allow a
 * notification, and `raise` checks them anew each time. A single notification and the summary both
 * pass through `raise`, which also handles the click: it focuses the window, follows the target if
 * there is one, then closes the notification.
 */
import { environment } from '../expr/environment';
import { navigateTo } from './navigate';
import type { ServerNotification } from './notification-store';
import { resolveNotificationPath } from './notification-target';

type DesktopPermission = NotificationPermission | 'unsupported';

const switch_key = 'brimora-desktop-notifications-enabled';

/** Returns `otherwise` when the browser throws: privacy settings can block storage and notifications. */
function attempt<T>(work: () => T, otherwise: T): T {
  try {
    return work();
  } catch {
    return otherwise;
  }
}

export const desktopNotificationsSupported = (): boolean =>
  environment() === 'web' && typeof window !== 'undefined' && 'Notification' in window;

export const getDesktopNotificationPermission = (): DesktopPermission =>
  desktopNotificationsSupported() ? attempt(() => Notification.permission, 'unsupported') : 'unsupported';

export const isDesktopNotificationsEnabled = (): boolean =>
  attempt(() => localStorage.getItem(switch_key) === '1', false);

export function setDesktopNotificationsEnabled(enabled: boolean) {
  attempt(() => {
    // Off is stored as a missing key, so a user who has never chosen reads as off.
    if (enabled) localStorage.setItem(switch_key, '1');
    else localStorage.removeItem(switch_key);
  }, undefined);
}

export const desktopNotificationsActive = (): boolean =>
  getDesktopNotificationPermission() === 'granted' && isDesktopNotificationsEnabled();

export async function requestDesktopNotificationPermission(): Promise<DesktopPermission> {
  if (!desktopNotificationsSupported()) return 'unsupported';
  try {
    return await Notification.requestPermission();
  } catch {
    // A request that throws falls back to the permission as it stands, so the caller gets a value
    // instead of a rejection.
    return getDesktopNotificationPermission();
  }
}

export function focusWindow() {
  attempt(() => window.focus(), undefined);
}

export const defaultNotificationIcon = (): string =>
  attempt(() => document.querySelector<HTMLLinkElement>('link[rel~="icon"]')?.href, undefined) ||
  '/favicon.png';

function raise(title: string, options: NotificationOptions, follow?: () => unknown): Notification | null {
  if (!desktopNotificationsActive()) return null;
  return attempt(() => {
    // `options` is spread last, so a caller's own icon would win over the default one.
    const shown = new Notification(title, { icon: defaultNotificationIcon(), ...options });
    shown.onclick = () => {
      focusWindow();
      follow?.();
      attempt(() => shown.close(), undefined);
    };
    return shown;
  }, null);
}

export function showDesktopNotification(notification?: ServerNotification | null): Notification | null {
  if (!notification) return null;
  const { id, title, body } = notification;
  // Worked out before the click. Without a target, the click still focuses the window and closes
  // the notification, because `navigateTo` then just returns false.
  const target = resolveNotificationPath(notification);
  // The browser replaces an earlier notification that has the same tag.
  const tag = id ? { tag: String(id) } : {};
  return raise(title || 'Notification', { body: body || '', ...tag }, () => navigateTo(target));
}

export const showDesktopNotificationSummary = (count: number): Notification | null =>
  raise('New notifications', {
    body: `You have ${count} new notifications`,
    tag: 'brimora-notifications-summary',
  });
