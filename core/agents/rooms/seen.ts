import { observable } from 'mobx';
import { is_lost } from '../../session/requests/failures';
import { ask, is_done } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import { pause } from '../clock';
import { is_messages, or_false } from '../reading';
import { path_of } from './event-bus';
import type { ChatRoomManager } from './manager';
import { is_from_others } from './people';

/** Tracks whether the user has seen the newest message of the open room, and tells the server. */
export class Seen {
  /** A message has arrived that was not on the screen yet. */
  @observable accessor has_unseen = false;
  private at_newest = true;
  /** The latest call of `tell` for each room. Earlier calls stop trying. */
  private readonly attempts = new Map<string, object>();

  constructor(private readonly manager: ChatRoomManager) {}

  opened(room: string | null) {
    this.at_newest = true;
    this.has_unseen = !!room;
  }
  arrived() {
    this.has_unseen = true;
  }
  /** Called by the view when the newest message comes onto the screen or leaves it. */
  follow(at_newest: boolean) {
    this.at_newest = at_newest;
    this.settle();
  }
  /** Marks the room as read if its newest message is on the screen. To be called after new messages were added. */
  settle() {
    const { active_session_uuid: room, loading_session } = this.manager;
    if (!room || loading_session || !this.has_unseen || !this.at_newest) return;
    this.has_unseen = false;
    this.manager.mark_session_read_local(room);
    void this.tell(room);
  }

  /**
   * Tells the server that the user has read the room. The server marks everything up to that moment as read. So after a
   * failure, it is only told again if no new message has come.
   */
  async tell(room: string): Promise<void> {
    const { manager } = this;
    const attempt = {};
    this.attempts.set(room, attempt);
    const since = manager.event_bus?.last_since;
    const is_over = () => this.attempts.get(room) !== attempt || is_session_over(manager);
    let may_tell = true;
    for (let delay = 2000; ; delay = Math.min(delay * 2, 30_000)) {
      const options = { silent: true, if_lost: 'caller' } as const;
      if (may_tell && !is_lost(await write(manager, 'POST', `${path_of(room)}/read`, {}, is_done, options)))
        return;
      await pause(manager.clock, delay, manager.connection);
      if (is_over()) return;
      const args = since ? { since } : {};
      const answer = or_false(await ask(manager.connection, `${path_of(room)}/messages`, args, is_messages));
      if (
        is_over() ||
        (answer && answer.messages.some(message => message && is_from_others(message, manager.connection)))
      )
        return;
      may_tell = !!answer;
    }
  }
}
