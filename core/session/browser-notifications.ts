import type { ComponentType } from 'react';
import type { Connection } from './connection/connection';
import type { NotificationStore, ServerNotification } from './notification-store';
import type { DialogProps } from './snacks';

export interface TabSync {
  close(): void;
  reportNeedUnreadList(): void;
}

/** What a browser host adds to the notifications: one polling tab for all, and desktop notifications. */
interface BrowserNotifications {
  /** Draw the queues where the host has no components of its own. */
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

/** A host without a browser page has none of it. `core/notifications` assigns its own functions here. */
export const browser_notifications: BrowserNotifications = {
  supportsNotificationTabSync: () => false,
  startNotificationTabSync: () => null,
  documentHasFocus: () => false,
  desktopNotificationsActive: () => false,
  showDesktopNotification: () => null,
  showDesktopNotificationSummary: () => null,
};
