/*
 * Keeps the unread and read lists of the inbox, their counts and the state of the panel as MobX
 * observables. Lists from the server pass through `read_list` before they are stored, while the
 * unread count is handed in by a caller. Marking as read changes the local copy first and then
 * posts to the server. Every method that loads a list remembers `generation` before it waits, and
 * drops the answer if `clearForCompanyChange` has raised it meanwhile.
 */
import { action, observable, observableRef, runInAction } from 'mobx';
import { isRecord } from './answers';
import type { Connection } from './connection/connection';
import { Failure } from './failures';
import { room_of } from './notification-target';
import { ask, is_done, is_number, object_with } from './reading';
import { sound_rows } from './rows';
import { this_session } from './session-owner';
import { write } from './writing';

export interface ServerNotification {
  id: number | string;
  title: string;
  /** A backslash followed by "n" stands for a line break. */
  body?: string;
  /** Epoch milliseconds, as a number or as digits. */
  created_at: number | string;
  is_read: boolean;
  reference?: string;
  metadata?: {
    link?: string;
    url?: string;
    route?: string;
    record_id?: number | string;
    chat_session_uuid?: string;
    [key: string]: unknown;
  };
}

interface NotificationListAnswer {
  notifications?: ServerNotification[];
  total?: number | null;
}

export const is_list = object_with<NotificationListAnswer>({ notifications: Array.isArray });
/** Also what another tab hands on. */
const read_list = ({ notifications }: NotificationListAnswer) =>
  sound_rows<ServerNotification>(notifications, ['title', 'body', 'reference']);

/** Those that the user has read, or has not, newest first. */
export async function ask_notifications(connection: Connection, is_read: boolean, limit = 20) {
  const answer = await ask(connection, '/notifications', { limit, offset: 0, is_read }, is_list);
  return answer instanceof Failure ? answer : { ...answer, notifications: read_list(answer) };
}

/** The client's copy of the user's inbox on the server. */
export class NotificationStore {
  @observableRef accessor unread_notifications: ServerNotification[] = [];
  @observable accessor unread_total = 0;
  @observableRef accessor read_notifications: ServerNotification[] = [];
  @observable accessor read_notifications_loaded = false;
  /**
   * Set from an answer of its own, apart from `unread_total`, which comes with the unread list.
   */
  @observable accessor unread_count = 0;
  @observable accessor is_panel_open = false;
  @observable accessor unread_refreshing = false;
  @observable accessor read_refreshing = false;
  @observableRef accessor connection: Connection | null;
  /** Answers to requests from before the last emptying belong to another user or company. */
  generation = 0;

  constructor(connection: Connection | null = null) {
    this.connection = connection;
  }

  @action attachConnection(connection: Connection) {
    this.connection = connection;
  }

  /**
   * An answer that isn't a list changes nothing, so the former rows stay on screen.
   */
  @action setFromUnreadListPayload(answer: unknown) {
    if (!is_list(answer)) return;
    this.unread_notifications = read_list(answer);
    // The total can be larger than the number of rows, because a request asks for a limited number
    // of them. If it is missing or null, the rows are counted.
    this.unread_total = answer.total ?? this.unread_notifications.length;
  }

  @action setFromReadListPayload(answer: unknown) {
    if (is_list(answer)) this.read_notifications = read_list(answer);
  }

  @action setUnreadCountPayload(answer: unknown) {
    if (isRecord(answer) && is_number(answer.count)) this.unread_count = answer.count;
  }

  /**
   * Closing drops the read list and its loaded mark, so the next opening can load it afresh. The
   * unread list stays.
   */
  @action setPanelOpen(open: boolean) {
    this.is_panel_open = open;
    if (open) return;
    this.read_notifications = [];
    this.read_notifications_loaded = false;
    this.read_refreshing = false;
  }

  @action clearForCompanyChange() {
    // Requests still under way now hold an older number. They will no longer store their answers
    // or touch the refreshing flags, which is why the flags are reset here.
    this.generation++;
    this.unread_notifications = [];
    this.unread_total = 0;
    this.unread_count = 0;
    this.unread_refreshing = false;
    this.setPanelOpen(false);
  }

  async refreshUnread(): Promise<void> {
    if (!this.connection?.token) return;
    const { generation } = this;
    runInAction(() => (this.unread_refreshing = true));
    try {
      const answer = await ask_notifications(this.connection, false);
      // The panel may have been closed during the wait, and then the answer is dropped.
      if (generation === this.generation && this.is_panel_open) this.setFromUnreadListPayload(answer);
    } finally {
      // After an emptying, the flag may already belong to a newer request, which an older one must
      // not mark as finished.
      if (generation === this.generation) runInAction(() => (this.unread_refreshing = false));
    }
  }

  async loadReadNotificationsIfNeeded(): Promise<void> {
    // A list that is loaded or on its way isn't asked for again. After a failure
    // `read_notifications_loaded` stays false, so a later call tries once more.
    if (!this.connection?.token || this.read_notifications_loaded || this.read_refreshing) return;
    const { generation } = this;
    runInAction(() => (this.read_refreshing = true));
    try {
      const answer = await ask_notifications(this.connection, true);
      if (generation !== this.generation || answer instanceof Failure) return;
      runInAction(() => {
        this.setFromReadListPayload(answer);
        this.read_notifications_loaded = true;
      });
    } finally {
      if (generation === this.generation) runInAction(() => (this.read_refreshing = false));
    }
  }

  /** Shown at once; the next answer of the server corrects it when the request failed. */
  async markAsRead(id: number | string): Promise<void> {
    if (!this.connection || !id) return;
    // An id that isn't in the local unread list is ignored, and the server isn't told either.
    const notification = this.unread_notifications.find(unread => unread.id === id);
    if (notification) await this.take_as_read(notification);
  }

  /** What was said in a room and has been read there waits no longer. */
  async markRoomAsRead(room: string): Promise<void> {
    if (!this.connection?.token || !this.unread_count) return;
    const { generation } = this;
    // Asks the server instead of using the local list, which `refreshUnread` fills only while the
    // panel is open. Notifications beyond the newest 100 unread ones are not reached.
    const answer = await ask_notifications(this.connection, false, 100);
    if (generation !== this.generation || answer instanceof Failure) return;
    const about_room = answer.notifications.filter(each => room_of(each) === room);
    // Each call changes the local copy before its first wait, so with a count of 5 and two matches
    // the count is 3 before any of the posts is answered.
    await Promise.all(about_room.map(each => this.take_as_read(each)));
  }

  private async take_as_read(notification: ServerNotification): Promise<void> {
    const { id } = notification;
    runInAction(() => {
      this.unread_notifications = this.unread_notifications.filter(unread => unread.id !== id);
      // Until the read list has been loaded, nothing is added to it: a single entry would look
      // like the whole list.
      if (this.read_notifications_loaded) {
        const others = this.read_notifications.filter(read => read.id !== id);
        this.read_notifications = [{ ...notification, is_read: true }, ...others];
      }
      // The count comes from another answer than the list and may lag behind it, so it is kept
      // from going below 0.
      this.unread_count = Math.max(0, this.unread_count - 1);
    });
    await this.tell_server(`/notifications/${encodeURIComponent(id)}/read`);
  }

  async markAllAsRead(): Promise<void> {
    if (!this.connection) return;
    runInAction(() => {
      if (this.read_notifications_loaded) {
        // An entry can be in both lists if they were loaded at different times. Those already in
        // the read list are not added twice.
        const known = new Set(this.read_notifications.map(read => read.id));
        const moved = this.unread_notifications.filter(unread => !known.has(unread.id));
        this.read_notifications = [
          ...moved.map(unread => ({ ...unread, is_read: true })),
          ...this.read_notifications,
        ];
      }
      this.unread_notifications = [];
      this.unread_total = 0;
      this.unread_count = 0;
    });
    await this.tell_server('/notifications/read-all');
  }

  /**
   * The public methods check that there is a connection before they get here. The result of the
   * write is not looked at, so the local change is not taken back here.
   */
  private async tell_server(path: string) {
    await write(this_session(this.connection!), 'POST', path, {}, is_done, { if_lost: 'caller' });
  }
}
