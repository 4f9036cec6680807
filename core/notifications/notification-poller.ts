/*
 * Polls the server for notifications and turns a rising unread count into desktop notifications.
 * `EventPoller` runs its registered handlers in turn on a timer; one handler refreshes the unread
 * list while the panel is open, another stores the count and passes it to the coordinator. The
 * coordinator learns which notifications exist at the first count, then announces only ids it
 * hasn't seen, and only while the window lacks focus. `startNotificationPollerLocal` wires these
 * together and returns the running poller, which the caller must destroy.
 */
import type { Connection } from '../session/connection/connection';
import { is_object } from '../session/requests/answers';
import { Failure } from '../session/requests/failures';
import { is_number } from '../session/requests/reading';
import { is_session_over, type Owner, this_session } from '../session/session-owner';
import type { RequestArgs } from '../session/types';
import { browser_notifications } from './browser-notifications';
import { ask_notifications, type NotificationStore, type ServerNotification } from './notification-store';

/** A handler either sends its own requests in `poll`, or names the request to send. */
export interface PollHandler {
  poll?(connection: Connection): Promise<unknown>;
  getMethod?(): string;
  getEndpoint?(): string;
  getParams?(): RequestArgs;
  onData?(answer: unknown): unknown;
}

interface PollerOptions {
  polling_interval?: number;
  pause_when_hidden?: boolean;
}

const page = () => (typeof document === 'undefined' ? undefined : document);

/** Runs named handlers one after another, at regular intervals. */
export class EventPoller {
  readonly handlers = new Map<string, PollHandler>();
  readonly polling_interval: number;
  readonly pause_when_hidden: boolean;
  timer: ReturnType<typeof setInterval> | null = null;
  _running = false;
  private is_over = false;
  private is_asking = false;

  constructor(
    readonly connection: Connection,
    options: PollerOptions = {},
  ) {
    this.polling_interval = options.polling_interval || 5000;
    // Only an explicit false turns pausing off; leaving the option out means that polling pauses
    // in a hidden page.
    this.pause_when_hidden = options.pause_when_hidden !== false;
    page()?.addEventListener('visibilitychange', this._onVisibility);
  }

  registerHandler(name: string, handler: PollHandler) {
    this.handlers.set(name, handler);
  }

  unregisterHandler(name: string) {
    this.handlers.delete(name);
  }

  /**
   * An arrow function in a field keeps `this` when the page calls it, and gives `destroy` the same
   * reference to remove. While the page is hidden `_running` stays true, which is how the poller
   * knows to resume with an immediate run.
   */
  readonly _onVisibility = () => {
    if (!this.pause_when_hidden) return;
    if (page()?.hidden) this._stopTimer();
    else if (this._running) {
      this._startTimer();
      void this._pollAll();
    }
  };

  start() {
    this._running = true;
    this._startTimer();
    void this._pollAll();
  }

  stop() {
    this._running = false;
    this._stopTimer();
  }

  /** Stops for good. Answers that arrive later are ignored. */
  destroy() {
    this.is_over = true;
    this.stop();
    page()?.removeEventListener('visibilitychange', this._onVisibility);
  }

  _startTimer() {
    // Clearing first means that a repeated `start` replaces the timer instead of leaving a second
    // one running.
    this._stopTimer();
    if (this.pause_when_hidden && page()?.hidden) return;
    this.timer = setInterval(() => void this._pollAll(), this.polling_interval);
  }

  _stopTimer() {
    if (this.timer !== null) clearInterval(this.timer);
    this.timer = null;
  }

  /**
   * Runs all handlers once. It never fails, and stops early when its session has ended. While the previous run still
   * waits for a slow server, nothing is requested: only a few connections to a server are open at once, and the user's
   * own requests need them.
   */
  async _pollAll(): Promise<void> {
    if (!this.connection.token || this.is_asking) return;
    this.is_asking = true;
    // Errors of handlers are caught inside, so one failing handler can't leave `is_asking` set and
    // block later runs.
    await this.run_handlers(this_session(this.connection));
    this.is_asking = false;
  }

  private async run_handlers(session: Owner) {
    // Checked after each wait: the poller may have been destroyed, or the session may have ended,
    // while a request was on its way.
    const is_over = () => this.is_over || is_session_over(session);
    // Looping over a copy means that handlers added or removed during a run take effect from the
    // next one.
    for (const handler of [...this.handlers.values()]) {
      try {
        if (handler.poll) await handler.poll(this.connection);
        else {
          const answer = await this.connection.dispatch(
            handler.getMethod?.() ?? 'GET',
            handler.getEndpoint?.() ?? '',
            handler.getParams?.() ?? {},
          );
          if (!is_over()) handler.onData?.(answer);
        }
      } catch (error) {
        console.error('EventPoller handler error', error);
      }
      if (is_over()) return;
    }
  }
}

/** Updates the list of unread notifications while its panel is open. */
export class NotificationUnreadListPollHandler implements PollHandler {
  constructor(readonly store: NotificationStore) {}

  async poll(connection: Connection) {
    const { store } = this;
    // Read before the request. If the store is emptied meanwhile, the numbers differ and the list
    // of the former user or company is dropped.
    const { generation } = store;
    if (!store.is_panel_open) return;
    const answer = await ask_notifications(connection, false);
    if (store.is_panel_open && generation === store.generation) store.setFromUnreadListPayload(answer);
  }
}

export class NotificationUnreadHandler implements PollHandler {
  constructor(
    readonly store: NotificationStore,
    readonly onCount?: (count: number) => unknown,
  ) {}

  getEndpoint() {
    return '/notifications/unread-count';
  }

  getParams() {
    return {};
  }

  onData(answer: unknown) {
    this.store.setUnreadCountPayload(answer);
    // Not awaited, so the requests that the coordinator may send don't hold up the handlers after
    // this one.
    if (is_object(answer) && is_number(answer.count)) void this.onCount?.(answer.count);
  }
}

interface CoordinatorOptions {
  connection: Connection;
  isFocused?: () => boolean;
  listLimit?: number;
}

const most_single_notices = 3;

/** Shows desktop notifications when the unread count rises. On the phone it only keeps the count. */
export class DesktopNotificationCoordinator {
  connection: Connection;
  readonly isFocused: () => boolean;
  readonly listLimit: number;
  prevCount: number | null = null;
  readonly seenIds = new Set<number | string>();
  _baselining = false;

  constructor({ connection, isFocused, listLimit }: CoordinatorOptions) {
    this.connection = connection;
    // Without a focus check the window counts as unfocused, so notifications are shown.
    this.isFocused = typeof isFocused === 'function' ? isFocused : () => false;
    this.listLimit = listLimit || 10;
  }

  setConnection(connection: Connection) {
    this.connection = connection;
  }

  async _fetchUnread(): Promise<ServerNotification[]> {
    if (!this.connection.token) return [];
    const answer = await ask_notifications(this.connection, false, this.listLimit);
    return answer instanceof Failure ? [] : answer.notifications;
  }

  async observeCount(count: number | null | undefined): Promise<void> {
    if (count == null) return;
    // The first count announces nothing, or old unread notifications would pop up at each start.
    // If it is 4, the listed ids are remembered; a later 5 is a rise, and only an unseen id is
    // announced.
    if (this.prevCount === null) return this.take_baseline(count);
    const rose = count > this.prevCount;
    // Stored before any wait and also when the count falls, so 5, 3, 4 ends in a rise from 3 to 4.
    this.prevCount = count;
    if (!rose || !this.wanted()) return;

    const fresh = (await this._fetchUnread()).filter(({ id }) => id && !this.seenIds.has(id));
    // Remembered before the second check, so notifications that arrive just as the user returns to
    // the window aren't announced later.
    for (const { id } of fresh) this.seenIds.add(id);
    // The request took time, in which the user may have focused the window or switched
    // notifications off.
    if (!fresh.length || !this.wanted()) return;
    // Three new notifications appear one by one; four become a single summary.
    if (fresh.length > most_single_notices) {
      browser_notifications.showDesktopNotificationSummary(fresh.length);
    } else for (const notification of fresh) browser_notifications.showDesktopNotification(notification);
  }

  private wanted() {
    return browser_notifications.desktopNotificationsActive() && !this.isFocused();
  }

  private async take_baseline(count: number) {
    // `prevCount` stays null until the baseline is done, so counts that come in meanwhile end here
    // and don't start a second one.
    if (this._baselining) return;
    this._baselining = true;
    try {
      for (const { id } of await this._fetchUnread()) this.seenIds.add(id);
    } finally {
      // Set even if the request throws; otherwise the next count would be taken as the first
      // again.
      this.prevCount = count;
      this._baselining = false;
    }
  }
}

/** Polls for a client that doesn't share this work with other tabs. */
export function startNotificationPollerLocal(connection: Connection, store: NotificationStore): EventPoller {
  const poller = new EventPoller(connection, { polling_interval: 5000 });
  const coordinator = new DesktopNotificationCoordinator({
    connection,
    isFocused: () => browser_notifications.documentHasFocus(),
  });
  poller.registerHandler('notifications_unread_list', new NotificationUnreadListPollHandler(store));
  poller.registerHandler(
    'unread',
    new NotificationUnreadHandler(store, count => coordinator.observeCount(count)),
  );
  poller.start();
  return poller;
}
