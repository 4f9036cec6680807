import { action, observable, observableRef, runInAction } from 'mobx';
import { is_step_answered } from '../records/workflow/asked-step';
import type { Connection } from '../session/connection/connection';
import { is_object } from '../session/requests/answers';
import { Failure } from '../session/requests/failures';
import { ask, is_done, is_number, object_with_list } from '../session/requests/reading';
import { sound_rows } from '../session/requests/rows';
import { write } from '../session/requests/writing';
import { this_session } from '../session/session-owner';
import { room_of, step_of } from './notification-target';

export interface ServerNotification {
  id: number | string;
  title: string;
  /** A line break is written as a backslash followed by "n". */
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

export const is_list = object_with_list<NotificationListAnswer>('notifications');
/** Also used for lists that another browser tab passes on. */
const read_list = ({ notifications }: NotificationListAnswer) =>
  sound_rows<ServerNotification>(notifications, ['title', 'body', 'reference']);

/** Loads the user's read or unread notifications, newest first. */
export async function ask_notifications(connection: Connection, is_read: boolean, limit = 20) {
  const answer = await ask(connection, '/notifications', { limit, offset: 0, is_read }, is_list);
  return answer instanceof Failure ? answer : { ...answer, notifications: read_list(answer) };
}

/**
 * Finds the unread notifications that ask for an answered step. A step that was closed without an answer asks again with a
 * new token and a new notification, so the former ones of its record count, too. Steps that are still open stay unread.
 */
async function find_asking(
  connection: Connection,
  token: string,
  unread: readonly ServerNotification[],
): Promise<ServerNotification[]> {
  const asks = (each: ServerNotification) => step_of(each)?.token === token;
  let answered = unread.find(asks);
  if (!answered) {
    // The user has opened it from its notification.
    const read = await ask_notifications(connection, true, 100);
    answered = read instanceof Failure ? undefined : read.notifications.find(asks);
  }
  const place = answered && step_of(answered)?.place;
  const is_over = async (each: ServerNotification) => {
    const step = step_of(each);
    if (!step || step.place !== place) return [];
    return step.token === token || (await is_step_answered(connection, step.token)) ? [each] : [];
  };
  return (await Promise.all(unread.map(is_over))).flat();
}

/** The client's copy of the user's inbox on the server. */
export class NotificationStore {
  @observableRef accessor unread_notifications: ServerNotification[] = [];
  @observable accessor unread_total = 0;
  /** True once the server has sent the unread notifications. */
  @observable accessor unread_known = false;
  @observableRef accessor read_notifications: ServerNotification[] = [];
  @observable accessor read_notifications_loaded = false;
  @observable accessor unread_count = 0;
  @observable accessor is_panel_open = false;
  @observable accessor unread_refreshing = false;
  @observable accessor read_refreshing = false;
  @observableRef accessor connection: Connection | null;
  /** Grows each time the store is emptied. Answers to earlier requests belong to another user or company. */
  generation = 0;
  /** Ids of notifications that the user has marked as read, also if the server doesn't know yet. */
  private readonly marked = new Set<number | string>();
  /** How often the server has told what is unread. */
  private answers = 0;

  constructor(connection: Connection | null = null) {
    this.connection = connection;
  }

  @action attachConnection(connection: Connection) {
    this.connection = connection;
  }

  @action setFromUnreadListPayload(answer: unknown) {
    if (!is_list(answer)) return;
    this.answers++;
    const listed = read_list(answer);
    // The server may have sent this list before it got the latest marks.
    this.unread_notifications = listed.filter(({ id }) => !this.marked.has(id));
    this.unread_known = true;
    this.unread_total = (answer.total ?? listed.length) - (listed.length - this.unread_notifications.length);
  }

  @action setFromReadListPayload(answer: unknown) {
    if (is_list(answer)) this.read_notifications = read_list(answer);
  }

  @action setUnreadCountPayload(answer: unknown) {
    if (!is_object(answer) || !is_number(answer.count)) return;
    this.answers++;
    this.unread_count = answer.count;
  }

  @action setPanelOpen(open: boolean) {
    this.is_panel_open = open;
    if (open) return;
    this.read_notifications = [];
    this.read_notifications_loaded = false;
    this.read_refreshing = false;
  }

  @action clearForCompanyChange() {
    this.generation++;
    this.marked.clear();
    this.unread_notifications = [];
    this.unread_known = false;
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
      if (generation === this.generation && this.is_panel_open) this.setFromUnreadListPayload(answer);
    } finally {
      if (generation === this.generation) runInAction(() => (this.unread_refreshing = false));
    }
  }

  async loadReadNotificationsIfNeeded(): Promise<void> {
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

  /** Marks a notification as read at once, and undoes that if the server refuses. */
  async markAsRead(id: number | string): Promise<void> {
    if (!this.connection || !id) return;
    const notification = this.unread_notifications.find(unread => unread.id === id);
    if (notification) await this.take_as_read(notification);
  }

  /** Marks the notifications about a chat room as read, once the user has read its messages there. */
  async markRoomAsRead(room: string): Promise<void> {
    if (this.unread_count)
      await this.mark_those(async unread => unread.filter(each => room_of(each) === room));
  }
  /**
   * Marks the notifications that ask for a workflow step as read, once the user has answered it. They can be too new for
   * the known count.
   */
  markStepAsRead(token: string): Promise<void> {
    return this.mark_those((unread, connection) => find_asking(connection, token, unread));
  }
  private async mark_those(
    find: (unread: ServerNotification[], connection: Connection) => Promise<ServerNotification[]>,
  ): Promise<void> {
    const { connection, generation } = this;
    if (!connection?.token) return;
    const answer = await ask_notifications(connection, false, 100);
    if (answer instanceof Failure) return;
    const found = await find(answer.notifications, connection);
    if (generation === this.generation) await Promise.all(found.map(each => this.take_as_read(each)));
  }

  private async take_as_read(notification: ServerNotification): Promise<void> {
    const { id } = notification;
    await this.move_to_read([notification], `/notifications/${encodeURIComponent(id)}/read`, false);
  }
  async markAllAsRead(): Promise<void> {
    if (this.connection) await this.move_to_read(this.unread_notifications, '/notifications/read-all', true);
  }

  /** With `all`, this includes notifications that aren't listed here. */
  private async move_to_read(
    moved: readonly ServerNotification[],
    path: string,
    all: boolean,
  ): Promise<void> {
    const { generation, answers, unread_count, unread_total } = this;
    const is_moved = ({ id }: ServerNotification) => moved.some(each => each.id === id);
    for (const { id } of moved) this.marked.add(id);
    runInAction(() => {
      this.unread_notifications = this.unread_notifications.filter(each => !is_moved(each));
      if (this.read_notifications_loaded) {
        const others = this.read_notifications.filter(each => !is_moved(each));
        this.read_notifications = [...moved.map(each => ({ ...each, is_read: true })), ...others];
      }
      if (all) this.unread_total = 0;
      this.unread_count = all ? 0 : Math.max(0, unread_count - moved.length);
    });
    const count = unread_count - this.unread_count;
    const total = unread_total - this.unread_total;

    const answer = await write(this_session(this.connection!), 'POST', path, {}, is_done, {
      if_lost: 'caller',
    });
    // If the server has told what is unread since, that is newer than the state before the change.
    const is_refused = answer instanceof Failure && answer.kind === 'refused';
    if (answer instanceof Failure) for (const { id } of moved) this.marked.delete(id);
    if (!is_refused || generation !== this.generation || answers !== this.answers) return;
    runInAction(() => {
      const others = this.unread_notifications.filter(each => !is_moved(each));
      const newest_first = (one: ServerNotification, other: ServerNotification) =>
        Number(other.created_at) - Number(one.created_at);
      this.unread_notifications = [...moved, ...others].sort(newest_first);
      this.read_notifications = this.read_notifications.filter(each => !is_moved(each));
      this.unread_total += total;
      this.unread_count += count;
    });
  }
}
