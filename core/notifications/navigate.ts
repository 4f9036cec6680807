import type { NotificationTarget } from '../session/notification-target';

type Navigator = (path: string) => unknown;

/** Of the notification centre that is shown: desktop notifications are pressed outside of any component. */
let navigator: Navigator | undefined;

export function setDesktopNotificationNavigator(navigate?: unknown) {
  navigator = typeof navigate === 'function' ? (navigate as Navigator) : undefined;
}

/** Whether the target was followed. */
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
