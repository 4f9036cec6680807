/*
 * Ties notification polling to the React lifecycle of a session. Once the user is signed in and
 * initialized, it starts either the tab synchronisation, where the browser supports it, or a local
 * poller, plus a second poller for handlers from extensions. A change of store, connection, token,
 * company or extensions tears all of this down and starts it again. Other effects empty the store
 * when the company changes or the token goes away.
 */
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useRef, useState } from 'react';
import {
  DesktopNotificationExtensionsContext,
  NotificationStoreContext,
  SessionContext,
} from '../session/contexts';
import { in_background } from '../session/requests/background';
import { session_services } from '../session/services';
import { browser_notifications, type TabSync } from './browser-notifications';
import { EventPoller, startNotificationPollerLocal } from './notification-poller';

const new_tab_id = () => `brimora-notify-tab-${Math.random().toString(36).slice(2)}`;

/** Polls for notifications while a session is open. Draws nothing. */
export const NotificationPollingBridge = observer(() => {
  const connection = useContext(SessionContext);
  const store = useContext(NotificationStoreContext);
  const extensions = useContext(DesktopNotificationExtensionsContext);
  // The initializer runs once, so the tab keeps its id when polling restarts.
  const [tab_id] = useState(new_tab_id);
  const last_company = useRef<unknown>(null);
  const tab_sync = useRef<TabSync | null>(null);

  const { token } = connection;
  const user_context = connection.user_context || undefined;
  const signed_in = !!token && !!user_context?.initialized;
  const company = user_context?.portal_company ?? null;
  const company_key = company !== null && typeof company === 'object' ? company.id : company;
  const panel_open = store?.is_panel_open;

  useEffect(() => store?.attachConnection(connection), [store, connection]);

  useEffect(() => {
    const last = last_company.current;
    // A previous key of null means a first run or a company that wasn't known yet, so the store
    // isn't emptied then. Going from company 1 to company 2 does empty it.
    if (last !== null && last !== company_key) store?.clearForCompanyChange();
    last_company.current = company_key;
  }, [store, company_key]);

  // The notification that has asked for a workflow step is done with its answer.
  useEffect(() => {
    session_services.step_answered = token => in_background(store?.markStepAsRead(token));
    return () => {
      session_services.step_answered = undefined;
    };
  }, [store]);

  // The next user must not see the notifications of this one, even where there are no companies.
  useEffect(() => {
    if (!token) store?.clearForCompanyChange();
  }, [store, token]);

  useEffect(() => {
    if (!store || !signed_in) return;
    const abort = new AbortController();
    let poller: EventPoller | undefined;
    let extra_poller: EventPoller | undefined;

    if (browser_notifications.supportsNotificationTabSync()) {
      tab_sync.current = browser_notifications.startNotificationTabSync({
        connection,
        store,
        abortSignal: abort.signal,
        tabId: tab_id,
        getIsPanelOpen: () => store.is_panel_open,
      });
    } else poller = startNotificationPollerLocal(connection, store);

    const extra_handlers = extensions.getExtraHandlers?.(connection) ?? [];
    if (extra_handlers.length) {
      // These handlers run every 2 seconds and also while the page is hidden, unlike those of the
      // local poller.
      extra_poller = new EventPoller(connection, { polling_interval: 2000, pause_when_hidden: false });
      for (const [index, handler] of extra_handlers.entries()) {
        // The index keeps the names distinct; handlers with the same name would replace each other
        // in the poller.
        extra_poller.registerHandler(`desktop_extra_${index}`, handler);
      }
      extra_poller.start();
    }

    return () => {
      abort.abort();
      const sync = tab_sync.current;
      // Emptied before the delayed `close`, so the effect below can't report to a synchronisation
      // that is ending.
      tab_sync.current = null;
      if (sync) setTimeout(() => sync.close(), 0);
      poller?.destroy();
      extra_poller?.destroy();
    };
  }, [store, connection, token, company_key, signed_in, extensions, tab_id]);

  // Must stay below the effect that fills `tab_sync`, because effects run in order and the first
  // report would otherwise find it empty.
  useEffect(() => tab_sync.current?.reportNeedUnreadList(), [panel_open]);

  return null;
});
