import { runInAction, when } from 'mobx';
import type { Connection } from '../../session/connection/connection';
import { Failure, is_lost, plain_answer, tell_failure } from '../../session/requests/failures';
import { ask } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { type Clock, pause, real_clock } from '../clock';
import { is_message, is_messages, read_entries, read_entry } from '../reading';
import type { ComposerSubmitOptions, ConversationEntry } from '../types';
import { room_key } from '../unsent/keys';
import type { UnsentStore } from '../unsent/store';
import type { OwnMessage, Written } from '../unsent/written';
import { path_of } from './event-bus';
import { with_typed } from './mentions';

/** Milliseconds until a message without an answer counts as lost. Short, because the next messages wait for it. */
const timeout = 20_000;

/** A message for a room, with the body of its request. */
export type RoomMessage = OwnMessage<RequestArgs>;

/** Finds the people and agents that the message mentions by a typed name. Only agents need the context. */
async function complete(connection: Connection, body: RequestArgs): Promise<RequestArgs | Failure> {
  const { mentions: given, context, ...message } = body as RequestArgs & ComposerSubmitOptions;
  if (!given?.typed) return body;
  const mentions = await with_typed(connection, given);
  if (mentions instanceof Failure) return mentions;
  return { ...message, mentions, ...(mentions.agents.length && context ? { context } : {}) };
}

/**
 * Sends a person's messages to their rooms. Within a room they go out one after another, to arrive in the order in
 * which they were written. If an answer is lost, the message is looked for in the room. If it isn't there, it is sent
 * again under the same id, which the server stores only once. All this continues after the view has closed, until the
 * user signs out.
 */
export class Outbox {
  /** Rooms whose messages are being sent, each with a function that ends the current pause. */
  private readonly busy = new Map<string, () => void>();
  /** For each message, the callback that ends its `send` after the first attempt. */
  private readonly waiting = new Map<RoomMessage, (answer: unknown) => void>();

  constructor(private readonly store: UnsentStore) {}

  private written(room: string): Written {
    return this.store.in_conversation(room_key(room));
  }
  /** The oldest message that the app still has to send by itself. */
  private next(room: string): RoomMessage | undefined {
    const is_due = ({ status }: OwnMessage) => status === 'sending' || status === 'waiting';
    return this.written(room).messages.find(is_due) as RoomMessage | undefined;
  }

  /** Resolves after the first attempt, or at once if an earlier message still waits for the network. */
  send(room: string, message: RoomMessage, clock: Clock): Promise<unknown> {
    // While the room of this message was being looked for, another call may have sent it.
    if (message.status === 'sent') return Promise.resolve(message.entries[0]);
    const is_held_up = this.next(room)?.status === 'waiting';
    runInAction(() => (message.status = is_held_up ? 'waiting' : 'sending'));
    const answer = is_held_up
      ? Promise.resolve({ error: 'retry' })
      : new Promise(resolve => this.waiting.set(message, resolve));
    void this.work(room, clock);
    return answer;
  }
  /** Sends what waits in the room at once, because the server can be reached. */
  go_on(room: string, clock = real_clock) {
    this.busy.get(room)?.();
    void this.work(room, clock);
  }

  private answer(message: RoomMessage, answer: unknown) {
    this.waiting.get(message)?.(plain_answer(answer));
    this.waiting.delete(message);
  }

  private async work(room: string, clock: Clock): Promise<void> {
    if (this.busy.has(room)) return;
    this.busy.set(room, () => undefined);
    try {
      await this.send_all(room, clock);
    } finally {
      this.busy.delete(room);
    }
  }
  private async send_all(room: string, clock: Clock): Promise<void> {
    let pauses = 0;
    for (let message = this.next(room); message; message = this.next(room)) {
      const is_first = !message.tries;
      const answer = await this.outcome(room, message);
      if (is_session_over(this.store)) return this.hold_up(room);
      if (!answer) {
        this.answer(message, message.place ? { error: 'retry' } : message.entries[0]);
        continue;
      }
      // The login had expired, and the same person has signed in again: send the message again.
      if (answer instanceof Failure && answer.kind === 'ended') continue;
      if (!is_lost(answer)) {
        pauses = 0;
        this.settle(message, answer);
      } else if (!is_first) {
        // After the first lost answer, the next attempt begins at once. After that, the user is told, and the attempts
        // pause.
        if (message.status === 'sending') tell_failure(this.store, 'waiting');
        this.hold_up(room);
        await Promise.race([
          pause(clock, Math.min(2000 * 2 ** pauses++, 30_000), this.store.connection),
          new Promise<void>(resolve => this.busy.set(room, resolve)),
        ]);
        // During the pause, the next person may have signed in.
        if (is_session_over(this.store)) return;
      }
    }
  }

  /**
   * Makes one attempt. Undefined if the message has left the conversation meanwhile: a poll has brought it, or the room
   * was deleted.
   */
  private async outcome(room: string, message: RoomMessage) {
    const written = this.written(room);
    const has_left = when(() => !written.messages.includes(message));
    const answer = await Promise.race([this.attempt(room, message), has_left]);
    has_left.cancel();
    return answer;
  }
  /** Sends the message. From the second attempt on, it first looks for it in the room. */
  private async attempt(room: string, message: RoomMessage): Promise<ConversationEntry | Failure> {
    const { store } = this;
    if (message.tries++) {
      const since = message.since ? { since: message.since } : {};
      const read = await ask(store.connection, `${path_of(room)}/messages`, since, is_messages);
      if (is_lost(read)) return read;
      // If the server refuses this read, send the message all the same: the answer will tell the user why.
      const found =
        !(read instanceof Failure) && read_entries(read.messages).find(({ id }) => id === message.id);
      if (found) return found;
    }
    const body = await complete(store.connection, message.body);
    if (body instanceof Failure) return body;
    const answer = await write(store, 'POST', `${path_of(room)}/messages`, body, is_message, {
      timeout,
      if_lost: 'caller',
    });
    return answer instanceof Failure ? answer : read_entry(answer);
  }

  private hold_up(room: string) {
    for (const message of this.written(room).messages as RoomMessage[]) {
      if (message.status === 'sending') runInAction(() => (message.status = 'waiting'));
      this.answer(message, { error: 'retry' });
    }
  }
  /** Sets the outcome of a message. The server's version replaces the one shown, and may have another id. */
  private settle(message: RoomMessage, answer: ConversationEntry | Failure) {
    runInAction(() => {
      if (answer instanceof Failure) message.status = 'failed';
      else {
        message.entries = [answer];
        message.status = 'sent';
      }
    });
    this.answer(message, answer);
  }
}
