import type { ComponentType } from 'react';
import type { Connection } from '../session/connection/connection';
import type { DialogProps } from '../session/notices/snacks';
import type { NotificationStore, ServerNotification } from './notification-store';

export interface TabSync {
  close(): void;
  reportNeedUnreadList(): void;
}

/** The notification features that only a browser has: one tab that polls for all, and desktop notifications. */
interface BrowserNotifications {
  /** Draw messages and dialogs for a host without components of its own. */
  SnackStack?: ComponentType<{ target: string }>;
  ConfirmationDialog?: ComponentType<DialogProps>;
  supportsNotificationTabSync(): boolean;
  startNotificationTabSync(options: {
    connection: Connection;
    store: NotificationStore;
    abortSignal: AbortSignal;
    tabId: string;
    getIsPanelOpen: () => boolean;
  }): TabSync | null;
  documentHasFocus(): boolean;
  desktopNotificationsActive(): boolean;
  showDesktopNotification(notification: ServerNotification): unknown;
  showDesktopNotificationSummary(count: number): unknown;
}

/** Without a browser page there are none of these features. `core/notifications` assigns its own functions here. */
export const browser_notifications: BrowserNotifications = {
  supportsNotificationTabSync: () => false,
  startNotificationTabSync: () => null,
  documentHasFocus: () => false,
  desktopNotificationsActive: () => false,
  showDesktopNotification: () => null,
  showDesktopNotificationSummary: () => null,
};
