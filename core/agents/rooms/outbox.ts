import { runInAction } from 'mobx';
import { Failure, is_lost, plain_answer, tell_failure } from '../../session/failures';
import { ask } from '../../session/reading';
import { is_session_over } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { write } from '../../session/writing';
import { pause } from '../clock';
import { is_message, is_messages } from '../reading';
import type { ConversationEntry } from '../types';
import type { ChatRoomManager } from './manager';

/** After so many milliseconds without an answer, a message counts as lost. */
const patience = 20_000;

/** A message on its way to a room. */
interface Outgoing {
  room: string;
  /** As it shows until the server has stored it. */
  entry: ConversationEntry;
  body: RequestArgs;
  /** What the room's polls had seen when it was written: it can only be found after that. */
  since?: string | null;
}

const path_of = (room: string) => `/chat/sessions/${encodeURIComponent(room)}/messages`;

/**
 * Sends messages one after the other, so that they arrive in the order in which they were written. One whose answer
 * was lost is looked for in its room; when it isn't there it goes out again under the same id, which the server
 * stores once. This goes on after the conversation was closed, until the session ends.
 */
export class Outbox {
  private readonly queues = new Map<string, Promise<unknown>>();
  private readonly messages = new Map<string, Outgoing>();

  constructor(private readonly manager: ChatRoomManager) {}

  /** The messages of a room that the server has not stored yet. */
  entries_of(room: string | null): ConversationEntry[] {
    return [...this.messages.values()].filter(each => each.room === room).map(each => each.entry);
  }
  get(id?: string): Outgoing | undefined {
    return this.messages.get(id ?? '');
  }

  /** Answers as soon as the first try is over, or at once behind a message that still waits for the network. */
  send(message: Outgoing): Promise<unknown> {
    const { room } = message;
    this.show(message, undefined);
    return new Promise(resolve => {
      const before = this.queues.get(room);
      if (before && this.entries_of(room).some(entry => entry.delivery === 'waiting')) {
        this.show(message, 'waiting');
        resolve({ error: 'retry' });
      }
      const work = Promise.resolve(before).then(() => this.deliver(message, resolve));
      const queue = work.finally(() => {
        if (this.queues.get(room) === queue) this.queues.delete(room);
      });
      this.queues.set(room, queue);
    });
  }

  private show(message: Outgoing, delivery: ConversationEntry['delivery']) {
    message.entry = { ...message.entry, delivery };
    this.messages.set(message.entry.id!, message);
    if (this.manager.active_session_uuid === message.room) this.manager.merge_messages([message.entry]);
  }

  private async deliver(message: Outgoing, resolve: (answer: unknown) => void): Promise<void> {
    const { connection, clock } = this.manager;
    let answer = await this.post(message);
    for (let delay = 2000; is_lost(answer); delay = Math.min(delay * 2, 30_000)) {
      const since = message.since ? { since: message.since } : {};
      const room = await ask(connection, path_of(message.room), since, is_messages);
      if (!(room instanceof Failure))
        answer = room.messages.find(each => each?.id === message.entry.id) ?? (await this.post(message));
      if (!is_lost(answer)) break;
      if (message.entry.delivery !== 'waiting') tell_failure(connection, 'unreachable');
      this.show(message, 'waiting');
      resolve(plain_answer(answer));
      await pause(clock, delay);
      if (is_session_over(this.manager)) return;
    }
    if (answer instanceof Failure) this.show(message, 'failed');
    else this.settle(message, answer);
    resolve(plain_answer(answer));
  }

  private async post({ room, body }: Outgoing): Promise<ConversationEntry | Failure> {
    const { manager } = this;
    manager._posting(1);
    try {
      const options = { patience, if_lost: 'caller' } as const;
      return await write(manager, 'POST', path_of(room), body, is_message, options);
    } finally {
      manager._posting(-1);
    }
  }
  /** The server's message takes the place of the one shown, also under another id. */
  private settle({ room, entry }: Outgoing, stored: ConversationEntry) {
    const { manager } = this;
    this.messages.delete(entry.id!);
    if (manager.active_session_uuid !== room) return;
    runInAction(() => {
      manager.entries = manager.entries.filter(({ id }) => id !== entry.id || id === stored.id);
      manager.merge_messages([stored]);
    });
  }
}
