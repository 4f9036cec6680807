import { runInAction } from 'mobx';
import type { Connection } from '../../session/connection/connection';
import { Failure } from '../../session/requests/failures';
import { ask } from '../../session/requests/reading';
import { is_session_over } from '../../session/session-owner';
import { type Clock, real_clock } from '../clock';
import { Polling, poll_timeout } from '../polling';
import { is_messages, type RoomMessages, read_entries } from '../reading';
import type { ConversationEntry } from '../types';

export const path_of = (room: string) => `/chat/sessions/${encodeURIComponent(room)}`;
export const room_path = (room: string) => `/chat/rooms/${encodeURIComponent(room)}`;

/** The manager that the bus belongs to. */
interface RoomListener {
  readonly connection: Connection;
  readonly clock?: Clock;
  _on_messages(messages: readonly ConversationEntry[]): void;
  _on_poll?(failure?: Failure): void;
  _on_plan_ref?(plan: RoomMessages['plan_ref']): void;
  _on_plan_refs?(plans: RoomMessages['plan_refs']): void;
}

interface ChatEventBusOptions {
  initial_since?: string | null;
  polling_interval?: number;
}

/** What the next poll sends as `since` after this message. */
const cursor_of = ({ cursor_ts, timestamp }: ConversationEntry) => cursor_ts || timestamp || '';

/**
 * Polls the messages of one room until `disconnect`. Sending a message doesn't move `last_since`: colleagues may have
 * written something before it that no poll has brought yet.
 */
export class ChatEventBus {
  is_connected = false;
  last_since: string | null;
  private polling!: Polling;

  constructor(
    readonly manager: RoomListener,
    readonly session_uuid: string,
    private readonly options: ChatEventBusOptions = {},
  ) {
    this.last_since = options.initial_since ?? null;
    this.connect();
  }

  /** Polls at once, and then at intervals. */
  connect() {
    if (this.is_connected) return;
    const { polling_interval = 3000 } = this.options;
    const clock = this.manager.clock ?? real_clock;
    this.polling = new Polling(
      request => this.poll(request),
      () => polling_interval,
      clock,
    );
    this.is_connected = true;
    this.polling.start();
  }
  disconnect() {
    this.is_connected = false;
    this.polling.close();
  }
  /** Polls once, now. Never rejects. */
  flush(): Promise<void> {
    return this.polling.flush();
  }
  /** From now on, polls ask only for messages after `since`. Earlier messages must have been read. */
  bump_since(since?: string | null) {
    if (since && this.last_since && since > this.last_since) this.last_since = since;
  }

  private async poll(request: AbortController): Promise<void> {
    const { connection } = this.manager;
    // The user has signed out: the next person's login must not be used to poll this room.
    if (is_session_over(this.manager)) return this.disconnect();
    const since = this.last_since;
    const path = `${path_of(this.session_uuid)}/messages`;
    const answer = await ask(connection, path, since ? { since } : {}, is_messages, {
      abort: request,
      timeout: poll_timeout,
      received: this.polling.note_progress,
    });
    if (request.signal.aborted) return;
    if (!(answer instanceof Failure)) this.polling.end_others(request);
    runInAction(() => {
      const failure = answer instanceof Failure ? answer : undefined;
      if (!(answer instanceof Failure)) this.take(answer);
      this.manager._on_poll?.(failure);
    });
  }

  private take(answer: RoomMessages) {
    if ('plan_ref' in answer) this.manager._on_plan_ref?.(answer.plan_ref);
    if ('plan_refs' in answer) this.manager._on_plan_refs?.(answer.plan_refs);
    const messages = read_entries(answer.messages);
    if (messages.length) {
      this.manager._on_messages(messages);
      const newest = messages.map(cursor_of).sort().at(-1)!;
      if (newest > (this.last_since ?? '')) this.last_since = newest;
    } else this.last_since ??= answer.server_time ?? null;
  }
}
