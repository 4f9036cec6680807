import { runInAction, when } from 'mobx';
import { Failure, is_lost, plain_answer, tell_failure } from '../../session/failures';
import { ask } from '../../session/reading';
import { is_session_over } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { write } from '../../session/writing';
import { type Clock, pause, real_clock } from '../clock';
import { is_message, is_messages, read_entries, read_entry } from '../reading';
import type { ConversationEntry } from '../types';
import { room_key } from '../unsent/keys';
import type { UnsentStore } from '../unsent/store';
import type { OwnMessage, Written } from '../unsent/written';

/** After so many milliseconds without an answer, a message counts as lost: those behind it wait. */
const patience = 20_000;

/** A message on its way to a room. */
export type RoomMessage = OwnMessage<RequestArgs>;

const path_of = (room: string) => `/chat/sessions/${encodeURIComponent(room)}/messages`;

/**
 * Sends a person's messages, those of each room one after the other, so that they arrive in the order in which they
 * were written. One whose answer was lost is looked for in its room; when it isn't there it goes out again under the
 * same id, which the server stores once. This goes on after the conversation was closed, until the session ends.
 */
export class Outbox {
  /** Rooms whose messages are on their way, each with what ends its pause. */
  private readonly busy = new Map<string, () => void>();
  /** Who waits for the first try. */
  private readonly waiting = new Map<RoomMessage, (answer: unknown) => void>();

  constructor(private readonly store: UnsentStore) {}

  private written(room: string): Written {
    return this.store.in_conversation(room_key(room));
  }
  /** The oldest that is to go out by itself. */
  private next(room: string): RoomMessage | undefined {
    const is_due = ({ status }: OwnMessage) => status === 'sending' || status === 'waiting';
    return this.written(room).messages.find(is_due) as RoomMessage | undefined;
  }

  /** Answers as soon as the first try is over, or at once behind a message that still waits for the network. */
  send(room: string, message: RoomMessage, clock: Clock): Promise<unknown> {
    // The room may have been found, and its messages sent, before this one's turn came.
    if (message.status === 'sent') return Promise.resolve(message.entries[0]);
    const is_held_up = this.next(room)?.status === 'waiting';
    runInAction(() => (message.status = is_held_up ? 'waiting' : 'sending'));
    const answer = is_held_up
      ? Promise.resolve({ error: 'retry' })
      : new Promise(resolve => this.waiting.set(message, resolve));
    void this.work(room, clock);
    return answer;
  }
  /** With what still waits in the room, at once: the server can be reached. */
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
      // It was refused for a session that is over, and its author is back already.
      if (answer instanceof Failure && answer.kind === 'ended') continue;
      if (!is_lost(answer)) {
        pauses = 0;
        this.settle(message, answer);
      } else if (!is_first) {
        // One lost answer alone is looked after at once.
        if (message.status === 'sending') tell_failure(this.store, 'unreachable');
        this.hold_up(room);
        await Promise.race([
          pause(clock, Math.min(2000 * 2 ** pauses++, 30_000), this.store.connection),
          new Promise<void>(resolve => this.busy.set(room, resolve)),
        ]);
        // Nothing is looked for as the next person.
        if (is_session_over(this.store)) return;
      }
    }
  }

  /** Nothing once the message has left the conversation: its room shows it, or is no more. */
  private async outcome(room: string, message: RoomMessage) {
    const written = this.written(room);
    const has_left = when(() => !written.messages.includes(message));
    const answer = await Promise.race([this.attempt(room, message), has_left]);
    has_left.cancel();
    return answer;
  }
  /** From the second time on, it is looked for first. */
  private async attempt(room: string, message: RoomMessage): Promise<ConversationEntry | Failure> {
    const { store } = this;
    if (message.tries++) {
      const since = message.since ? { since: message.since } : {};
      const read = await ask(store.connection, path_of(room), since, is_messages);
      if (is_lost(read)) return read;
      // Why a room can't be read, the answer to the message tells.
      const found =
        !(read instanceof Failure) && read_entries(read.messages).find(({ id }) => id === message.id);
      if (found) return found;
    }
    const answer = await write(store, 'POST', path_of(room), message.body, is_message, {
      patience,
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
  /** The server's message takes the place of the one shown, also under another id. */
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
