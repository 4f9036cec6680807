import type { NotificationTarget } from './notification-target';

type Navigator = (path: string) => unknown;

/**
 * Set by the mounted notification centre. A click on a desktop notification arrives outside of React, so it can't use
 * hooks.
 */
let navigator: Navigator | undefined;

export function setDesktopNotificationNavigator(navigate?: unknown) {
  navigator = typeof navigate === 'function' ? (navigate as Navigator) : undefined;
}

/** Returns whether the target was opened. */
export function navigateTo(target: NotificationTarget | null | undefined): boolean {
  if (!target) return false;
  try {
    if ('path' in target) {
      if (!navigator) return false;
      navigator(target.path);
      return true;
    }
    if (typeof globalThis.open !== 'function') return false;
    globalThis.open(target.href, '_blank', 'noopener,noreferrer');
    return true;
  } catch {
    return false;
  }
}
