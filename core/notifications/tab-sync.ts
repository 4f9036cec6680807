/*
 * Lets the open tabs of one user and company share a single poller. Each tab waits for the same
 * browser lock, and the holder polls the server, updates its own store and broadcasts the raw
 * answers for the other stores. In the other direction, tabs report whether their panel is open,
 * which decides if the list is polled, and whether they have the focus, which the desktop
 * coordinator asks about. A new leader requests these reports again, because it ignored earlier
 * ones about panels. The session's abort signal ends both the waiting and the leading.
 */
import { environment } from '../expr/environment';
import type { Connection } from '../session/connection/connection';
import { Failure } from '../session/requests/failures';
import { is_session_over, this_session } from '../session/session-owner';
import type { TabSync } from './browser-notifications';
import {
  DesktopNotificationCoordinator,
  EventPoller,
  NotificationUnreadHandler,
  type PollHandler,
} from './notification-poller';
import { ask_notifications, type NotificationStore } from './notification-store';

/**
 * Counts and lists go from the leader to the other tabs, needs and focus from each tab to the
 * others. The two requests ask every tab to repeat its report.
 */
export const UNREAD_COUNT = 'unread_count';
export const UNREAD_LIST = 'unread_list';
export const NEED_UNREAD_LIST = 'need_unread_list';
export const REQUEST_NEED_STATE = 'request_need_unread_list_state';
export const FOCUS_STATE = 'focus_state';
export const REQUEST_FOCUS_STATE = 'request_focus_state';

export type TabSyncMessage =
  | { type: typeof UNREAD_COUNT | typeof UNREAD_LIST; payload: unknown }
  | { type: typeof NEED_UNREAD_LIST; tabId: string; need: boolean }
  | { type: typeof FOCUS_STATE; tabId: string; focused: boolean }
  | { type: typeof REQUEST_NEED_STATE | typeof REQUEST_FOCUS_STATE };

interface Channel {
  postMessage(message: TabSyncMessage): void;
}

/**
 * Both browser features are needed: without locks no single leader could be chosen, and without
 * channels the others would learn nothing from it.
 */
export const supportsNotificationTabSync = (): boolean =>
  environment() === 'web' && typeof BroadcastChannel === 'function' && !!globalThis.navigator?.locks;

/**
 * A document that is hidden doesn't count as focused, and neither does an environment without a
 * document.
 */
export const documentHasFocus = (): boolean =>
  typeof document !== 'undefined' && !!document.hasFocus?.() && !document.hidden;

/** Polls the number of unread notifications, and tells the other tabs. */
export class NotificationUnreadBroadcastHandler extends NotificationUnreadHandler {
  constructor(
    readonly channel: Channel,
    store: NotificationStore,
    onCount?: (count: number) => unknown,
  ) {
    super(store, onCount);
  }
  override onData(payload: unknown) {
    // The payload goes out as the server sent it, and each tab's store reads it for itself.
    this.channel.postMessage({ type: UNREAD_COUNT, payload });
    super.onData(payload);
  }
}

/** Polls the list of unread notifications while any tab has its panel open, and tells the other tabs. */
export class NotificationUnreadListBroadcastHandler implements PollHandler {
  constructor(
    readonly connection: Connection,
    readonly channel: Channel,
    readonly store: NotificationStore,
    readonly needed_by: ReadonlySet<string>,
    readonly limit = 20,
  ) {}

  async poll(connection = this.connection) {
    if (!this.needed_by.size) return;
    // The session is noted before the request, so that a change during the wait can be recognised
    // afterwards.
    const session = this_session(connection);
    const payload = await ask_notifications(connection, false, this.limit);
    // While the server answered, the last open panel may have closed, or the user may have switched company.
    if (payload instanceof Failure || !this.needed_by.size || is_session_over(session)) return;
    this.store.setFromUnreadListPayload(payload);
    this.channel.postMessage({ type: UNREAD_LIST, payload });
  }
}

/**
 * What the names of locks and channels begin with. All tabs of an origin share them, so the names hold the user and the
 * company: tabs of different users or companies must neither wait for each other nor exchange notifications.
 */
function own_name(connection: Connection): unknown[] {
  const name = 'brimora-portal-notifications';
  const { user_context, api_path } = connection;
  // Without a user context there is nothing to tell tabs apart by, so such tabs share the bare
  // name.
  if (!user_context) return [name];
  const { portal_company: company, base_values } = user_context;
  // The company may be given as an object with an id or as the bare id.
  const company_id = company !== null && typeof company === 'object' ? company.id : company;
  // With the API path "/app/v1", user 1 and company 2, the parts after the name are "/app/v1", 1
  // and 2. The e-mail address is used only when there is no user id.
  return [name, api_path, base_values.id ?? base_values.email, company_id];
}

interface TabSyncOptions {
  connection: Connection;
  store: NotificationStore;
  /**
   * Its abort ends the session: a waiting tab gives up its request for the lock, and a leading one
   * stops polling and frees it.
   */
  abortSignal: AbortSignal;
  /**
   * Must differ between tabs, because the leader counts needs and focus by this id.
   */
  tabId: string;
  getIsPanelOpen: () => boolean;
  onLeaderChange?: (leads: boolean) => unknown;
}

/**
 * One tab polls the server for all tabs: the one that holds a browser lock. When that tab closes, the browser gives the
 * lock to another.
 */
class NotificationTab implements TabSync {
  private readonly channel: BroadcastChannel;
  private readonly lock_name: string;
  private readonly listeners = new AbortController();
  private closed = false;
  private leads = false;
  private focused = documentHasFocus();
  /**
   * The tabs with an open panel, including this one. It is filled only while this tab leads.
   */
  private readonly needed_by = new Set<string>();
  /**
   * The other tabs that have the focus. This tab's own state is in `focused`.
   */
  private readonly focused_tabs = new Set<string>();

  constructor(private readonly options: TabSyncOptions) {
    const [name, ...whose] = own_name(options.connection);
    this.channel = new BroadcastChannel([name, ...whose].join(':'));
    // The lock is named after the same user and company as the channel, so exactly the tabs that
    // can hear each other compete for the lead.
    this.lock_name = [`${name}-poller`, ...whose].join(':');
  }

  start() {
    const { signal } = this.listeners;
    const read_focus = () => this.set_focus(documentHasFocus());
    window.addEventListener('focus', read_focus, { signal });
    window.addEventListener('blur', read_focus, { signal });
    document.addEventListener('visibilitychange', read_focus, { signal });
    // React unmounts nothing when the user leaves the page. The browser may also restore the page later ("pageshow").
    window.addEventListener('pagehide', () => this.leave(), { signal });
    window.addEventListener(
      'pageshow',
      event => {
        // An ordinary load also fires "pageshow". Only a page restored from the browser's cache
        // has said goodbye in "pagehide" and has to report again.
        if (!event.persisted) return;
        read_focus();
        this.reportNeedUnreadList();
      },
      { signal },
    );
    // The handler is set before the first reports and before the wait for the lock, so that
    // answers to this tab's messages find it in place.
    this.channel.onmessage = ({ data }) => this.receive(data);
    this.reportNeedUnreadList();
    this.report_focus();
    // Not awaited, because the wait lasts as long as another tab leads. Errors from the lock are
    // caught inside.
    void this.wait_for_lead();
  }

  readonly postMessage = (message: TabSyncMessage) => {
    // A closed channel throws when it is used, and a poll may still be answered after `close`.
    // Such messages are dropped here.
    if (!this.closed) this.channel.postMessage(message);
  };

  reportNeedUnreadList() {
    const need = this.options.getIsPanelOpen();
    // A channel doesn't deliver a tab's own messages to it, so the leader has to note its own need
    // directly. A tab that doesn't lead only tells the others.
    this.note(this.needed_by, this.options.tabId, need && this.leads);
    this.postMessage({ type: NEED_UNREAD_LIST, tabId: this.options.tabId, need });
  }

  close() {
    // Has to come first: once `closed` is set, the goodbye messages would be dropped.
    this.leave();
    this.listeners.abort();
    this.closed = true;
    this.channel.close();
  }

  private leave() {
    const { tabId, getIsPanelOpen } = this.options;
    // A tab whose panel is closed isn't in the leader's set, so it has nothing to take back.
    if (getIsPanelOpen()) this.postMessage({ type: NEED_UNREAD_LIST, tabId, need: false });
    this.set_focus(false);
  }

  private report_focus() {
    this.postMessage({ type: FOCUS_STATE, tabId: this.options.tabId, focused: this.focused });
  }

  private set_focus(focused: boolean) {
    // Several events can report the same change, such as "blur" and "visibilitychange" when the
    // user switches tabs. Only a real change is sent.
    if (focused === this.focused) return;
    this.focused = focused;
    this.report_focus();
  }

  private note(tabs: Set<string>, tab: string, is_in: boolean) {
    if (is_in) tabs.add(tab);
    else tabs.delete(tab);
  }

  private receive(message?: TabSyncMessage) {
    const { store, abortSignal, tabId } = this.options;
    if (abortSignal.aborted) return;
    // Null, a bare string or an unknown type matches no case and is ignored.
    switch (message?.type) {
      case UNREAD_COUNT:
        return store.setUnreadCountPayload(message.payload);
      case UNREAD_LIST:
        return store.setFromUnreadListPayload(message.payload);
      case NEED_UNREAD_LIST:
        // Only a leader keeps track of needs. The others can ignore them, because a tab asks for
        // all needs anew when it takes the lead.
        return this.leads && this.note(this.needed_by, message.tabId, message.need);
      case FOCUS_STATE:
        return message.tabId !== tabId && this.note(this.focused_tabs, message.tabId, message.focused);
      case REQUEST_NEED_STATE:
        return this.reportNeedUnreadList();
      case REQUEST_FOCUS_STATE:
        return this.report_focus();
    }
  }

  private async wait_for_lead() {
    const { abortSignal: signal } = this.options;
    if (signal.aborted) return;
    try {
      await navigator.locks.request(this.lock_name, { mode: 'exclusive', signal }, () => this.lead());
    } catch (error) {
      // Aborting the wait also rejects the request. That is the normal end of a session and isn't
      // logged.
      if (!signal.aborted) console.error('notificationTabSync lock error', error);
    }
  }

  /** Polls for all tabs until the session ends. The browser holds the lock until this promise settles. */
  private async lead() {
    const { abortSignal: signal, onLeaderChange } = this.options;
    // A signal that is already aborted fires no further event, so the promise below would never
    // settle and the lock would stay held.
    if (signal.aborted) return;
    let poller: EventPoller | undefined;
    // Set before the leader session starts, because `receive` notes the needs that it asks for
    // only while `leads` is true.
    this.leads = true;
    onLeaderChange?.(true);
    try {
      poller = this.runLeaderSession();
      await new Promise<void>(resolve => signal.addEventListener('abort', () => resolve(), { once: true }));
    } finally {
      // The poller stops before the lock is freed, so that it doesn't run alongside the next
      // leader's. It is undefined if the start itself failed.
      poller?.destroy();
      this.needed_by.clear();
      this.leads = false;
      onLeaderChange?.(false);
    }
  }

  private runLeaderSession(): EventPoller {
    const { connection, store, abortSignal, tabId, getIsPanelOpen } = this.options;
    this.note(this.needed_by, tabId, getIsPanelOpen());
    this.postMessage({ type: REQUEST_NEED_STATE });
    // A tab may have vanished without reporting the loss of its focus. The set starts empty, and
    // the tabs that still exist fill it with their answers.
    this.focused_tabs.clear();
    this.postMessage({ type: REQUEST_FOCUS_STATE });
    const coordinator = new DesktopNotificationCoordinator({
      connection,
      // Focus in any of the tabs counts, not only in the leader, since the user may be looking at
      // another one.
      isFocused: () => abortSignal.aborted || this.focused || this.focused_tabs.size > 0,
      listLimit: 10,
    });
    // Polling goes on while the leader is hidden, because a visible tab may depend on its answers.
    const poller = new EventPoller(connection, { polling_interval: 5000, pause_when_hidden: false });
    // The tab passes itself as the channel, so the handlers post through its check for `closed`.
    // Each new count also goes to the coordinator, which decides about desktop notifications.
    poller.registerHandler(
      'unread',
      new NotificationUnreadBroadcastHandler(this, store, count => coordinator.observeCount(count)),
    );
    poller.registerHandler(
      'notifications_unread_list',
      new NotificationUnreadListBroadcastHandler(connection, this, store, this.needed_by),
    );
    poller.start();
    return poller;
  }
}

export function startNotificationTabSync(options: TabSyncOptions): TabSync {
  const tab = new NotificationTab(options);
  tab.start();
  return tab;
}
