/*
 * Creates the React contexts that hand shared objects, such as the connection and the theme, to
 * the components below a provider. What a component gets without a provider differs: the contexts
 * with a cast give undefined, so the first use of a member throws, the notification store gives
 * null, and the extensions and the navigation fall back to defaults that do nothing.
 */
import { createContext, type ReactNode, useContext } from 'react';
import type { PollHandler } from '../notifications/notification-poller';
import type { NotificationStore } from '../notifications/notification-store';
import type {
  AttachmentCaptureHandler,
  ContextMenuHandler,
  NoteCaptureHandler,
} from '../providers/ui-handlers';
import type { Connection } from './connection/connection';
import type { NotificationManager } from './notices/snacks';
import type { ScreenGroup } from './open-screens/screen-group';
import type { Theme } from './theme/theme';

/** What a host may add to the notification features. */
export interface NotificationExtensions {
  /** More handlers for the notification poller. */
  getExtraHandlers(connection: Connection): PollHandler[];
  getDesktopRoutes(...given: unknown[]): unknown[];
  renderUserMenuFooter(...given: unknown[]): ReactNode;
  renderLoginFooter(...given: unknown[]): ReactNode;
}

/**
 * Each member returns an empty list or null, so callers can use the result without first asking
 * whether a host has added something.
 */
export const default_extensions: NotificationExtensions = {
  getExtraHandlers: () => [],
  getDesktopRoutes: () => [],
  renderUserMenuFooter: () => null,
  renderLoginFooter: () => null,
};

// Components read these only below their providers, so the types don't include undefined.
export const SessionContext = createContext<Connection>(undefined as unknown as Connection);
export const NotificationContext = createContext<NotificationManager>(
  undefined as unknown as NotificationManager,
);
export const AppContext = createContext<ScreenGroup>(undefined as unknown as ScreenGroup);
export const ContextMenuContext = createContext<ContextMenuHandler>(
  undefined as unknown as ContextMenuHandler,
);
export const AttachmentCaptureContext = createContext<AttachmentCaptureHandler>(
  undefined as unknown as AttachmentCaptureHandler,
);
export const NoteCaptureContext = createContext<NoteCaptureHandler>(
  undefined as unknown as NoteCaptureHandler,
);
export const ThemeContext = createContext<Theme>(undefined as unknown as Theme);

/**
 * Null is part of the type here, so components must handle a missing store.
 */
export const NotificationStoreContext = createContext<NotificationStore | null>(null);
export const DesktopNotificationExtensionsContext = createContext(default_extensions);

export interface Navigation {
  push(path: string, ...rest: unknown[]): unknown;
}
/**
 * Without a provider, `push` accepts any path and does nothing, so a component that navigates
 * still renders but stays where it is.
 */
export const NavigationContext = createContext<Navigation>({ push: () => undefined });
export const useNavigation = () => useContext(NavigationContext);
