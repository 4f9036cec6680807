/** The public names for a host in a browser: those of every host, and those that need a page. */
import { ConfirmationDialog } from './notifications/confirmation-dialog';
import * as desktop from './notifications/desktop';
import { SnackStack } from './notifications/snack-stack';
import {
  documentHasFocus,
  startNotificationTabSync,
  supportsNotificationTabSync,
} from './notifications/tab-sync';
import { browser_notifications } from './session/browser-notifications';
import { module_loader } from './session/custom-views';

Object.assign(browser_notifications, {
  SnackStack,
  ConfirmationDialog,
  documentHasFocus,
  startNotificationTabSync,
  supportsNotificationTabSync,
  desktopNotificationsActive: desktop.desktopNotificationsActive,
  showDesktopNotification: desktop.showDesktopNotification,
  showDesktopNotificationSummary: desktop.showDesktopNotificationSummary,
});
module_loader.load = address => import(/* @vite-ignore */ address);

export { AgentPickerModal } from './agents/dashboard/agent-picker';
export { AgentSessionsDashboard } from './agents/dashboard/dashboard';
export { AgentSessionsCenter, ChatRoomsCenter } from './agents/dashboard/header-buttons';
export { useSessionHeartbeat } from './agents/dashboard/heartbeat';
export { DashboardSessionColumn } from './agents/dashboard/session-column';
export { SessionStatusBadge } from './agents/dashboard/status-badge';
export * from './design';
export * from './index';
export { IconButton } from './notifications/buttons';
export { DefaultBody, FormButton, Modal } from './notifications/dialog-kit';
export { pushEscapeHandler, useEscapeKey } from './notifications/escape-key';
export { NotificationCenter } from './notifications/notification-center';
export { Portal } from './notifications/portal';
export { InjectContext } from './session/inject-context';
export { registerWebComponents, type WebComponents } from './session/web-components';
