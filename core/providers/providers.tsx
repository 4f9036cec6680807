import { reaction } from 'mobx';
import { type ReactNode, useContext, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { NotificationPollingBridge } from '../notifications/notification-polling-bridge';
import { NotificationStore } from '../notifications/notification-store';
import type { DocumentsLoader } from '../offline/documents';
import { CustomViewRegistry } from '../screens/custom-views';
import { Connection } from '../session/connection/connection';
import {
  AppContext,
  AttachmentCaptureContext,
  ContextMenuContext,
  DesktopNotificationExtensionsContext,
  default_extensions,
  NoteCaptureContext,
  NotificationContext,
  type NotificationExtensions,
  NotificationStoreContext,
  SessionContext,
} from '../session/contexts';
import { NotificationManager } from '../session/notices/snacks';
import { ScreenGroup, type WidgetsRegistry } from '../session/open-screens/screen-group';
import { SESSION_STORAGE_KEY } from '../session/storage';
import type { ConnectionInfo } from '../session/types';
import { holds_unsaved } from '../session/unsaved-work';
import { NotificationArea } from './notification-area';
import { ThemeContextProvider } from './theme-provider';
import { AttachmentCaptureHandler, ContextMenuHandler, NoteCaptureHandler } from './ui-handlers';

interface Children {
  children?: ReactNode;
}

export function NotificationProvider({
  desktopNotificationExtensions,
  children,
}: Children & { desktopNotificationExtensions?: Partial<NotificationExtensions> }) {
  const [manager] = useState(() => new NotificationManager());
  const [store] = useState(() => new NotificationStore());
  const extensions = useMemo(
    () => ({ ...default_extensions, ...desktopNotificationExtensions }),
    [desktopNotificationExtensions],
  );
  return (
    <DesktopNotificationExtensionsContext.Provider value={extensions}>
      <NotificationStoreContext.Provider value={store}>
        <NotificationContext.Provider value={manager}>
          <NotificationArea />
          {children}
        </NotificationContext.Provider>
      </NotificationStoreContext.Provider>
    </DesktopNotificationExtensionsContext.Provider>
  );
}

export function AttachmentCaptureProvider({ children }: Children) {
  const [handler] = useState(() => new AttachmentCaptureHandler());
  return <AttachmentCaptureContext.Provider value={handler}>{children}</AttachmentCaptureContext.Provider>;
}

export function NoteCaptureProvider({ children }: Children) {
  const [handler] = useState(() => new NoteCaptureHandler());
  return <NoteCaptureContext.Provider value={handler}>{children}</NoteCaptureContext.Provider>;
}

export function ContextMenuProvider({ children }: Children) {
  const [handler] = useState(() => new ContextMenuHandler());
  return <ContextMenuContext.Provider value={handler}>{children}</ContextMenuContext.Provider>;
}

interface ConnectionProps extends Children {
  /** Pass the same object as long as the server stays the same, because a new object makes a new connection. */
  connection_info?: ConnectionInfo;
  load_db_adapter?: DocumentsLoader;
}

export function ConnectionProvider({ connection_info, load_db_adapter, children }: ConnectionProps) {
  const notifications = useContext(NotificationContext);
  const connection = useMemo(() => {
    const made = new Connection(notifications, connection_info, load_db_adapter);
    // Started before anything below is drawn, or the sign-in form would show for a moment. No component observes the
    // new connection yet, and the device's storage answers later.
    made.start().catch(error => console.error('The connection could not start', error));
    return made;
  }, [notifications, connection_info, load_db_adapter]);
  return (
    <SessionContext.Provider value={connection}>
      <NotificationPollingBridge />
      {children}
    </SessionContext.Provider>
  );
}

/**
 * Holds the main screen group. A new and empty one is made when the connection's `status` changes, and at no other
 * time, because open screens and unsaved edits go with the old one.
 */
class MainGroup {
  current: ScreenGroup;
  private status: boolean | undefined;

  constructor(
    private readonly connection: Connection,
    private readonly make: () => ScreenGroup,
  ) {
    this.status = connection.status;
    this.current = make();
  }

  readonly subscribe = (changed: () => void) =>
    reaction(
      () => this.connection.status,
      status => {
        if (status === this.status) return;
        this.status = status;
        this.current = this.make();
        changed();
      },
      // The status may have changed since the first drawing.
      { fireImmediately: true },
    );
  readonly get = () => this.current;
}

export function AppContextProvider({
  widgets_registry,
  children,
}: Children & { widgets_registry?: WidgetsRegistry }) {
  const connection = useContext(SessionContext);
  const context_menu = useContext(ContextMenuContext);
  const attachments = useContext(AttachmentCaptureContext);
  const notes = useContext(NoteCaptureContext);
  const main = useMemo(
    () =>
      new MainGroup(connection, () => {
        const custom_views = new CustomViewRegistry(connection);
        return new ScreenGroup(
          connection,
          false,
          context_menu,
          widgets_registry,
          attachments,
          custom_views,
          notes,
        );
      }),
    [connection, context_menu, widgets_registry, attachments, notes],
  );
  const group = useSyncExternalStore(main.subscribe, main.get, main.get);
  useEffect(() => watch_page(connection), [connection]);
  return <AppContext.Provider value={group}>{children}</AppContext.Provider>;
}

/**
 * In a browser: asks before the page is left with unsaved changes, and signs this tab out when the user signs out in
 * another one. Unsaved text stays for the user's next sign-in.
 */
function watch_page(connection: Connection) {
  if (typeof window === 'undefined' || typeof window.addEventListener !== 'function') return;
  const guard = (event: BeforeUnloadEvent) => {
    if (!holds_unsaved(connection)) return;
    event.preventDefault();
    event.returnValue = '';
  };
  const follow = ({ key, newValue }: StorageEvent) => {
    const is_removed = newValue === null && key === connection.storageKey(SESSION_STORAGE_KEY);
    if (is_removed && connection.status) connection.logout(true);
  };
  window.addEventListener('beforeunload', guard);
  window.addEventListener('storage', follow);
  return () => {
    window.removeEventListener('beforeunload', guard);
    window.removeEventListener('storage', follow);
  };
}

interface AppRootProps extends ConnectionProps {
  widgets_registry?: WidgetsRegistry;
  use_default_theme?: boolean;
  desktopNotificationExtensions?: Partial<NotificationExtensions>;
}

/** The component that a host mounts to use the core in everything below it. Each provider needs those around it. */
export function AppRoot(props: AppRootProps) {
  return (
    <NotificationProvider desktopNotificationExtensions={props.desktopNotificationExtensions}>
      <AttachmentCaptureProvider>
        <NoteCaptureProvider>
          <ContextMenuProvider>
            <ConnectionProvider
              connection_info={props.connection_info}
              load_db_adapter={props.load_db_adapter}
            >
              <AppContextProvider widgets_registry={props.widgets_registry}>
                <ThemeContextProvider use_default_theme={props.use_default_theme}>
                  {props.children}
                </ThemeContextProvider>
              </AppContextProvider>
            </ConnectionProvider>
          </ContextMenuProvider>
        </NoteCaptureProvider>
      </AttachmentCaptureProvider>
    </NotificationProvider>
  );
}
