import { reaction, runInAction } from 'mobx';
import type { Connection } from '../session/connection/connection';
import { Failure, plain_answer } from '../session/requests/failures';
import { ask, is_done } from '../session/requests/reading';
import { write } from '../session/requests/writing';
import { is_session_over } from '../session/session-owner';
import { type Clock, real_clock } from './clock';
import { Polling, poll_timeout } from './polling';
import { is_events, is_gone, read_entries } from './reading';
import { path_of } from './sessions';
import type { SessionEvent } from './types';

/** The manager that the bus belongs to. The bus polls while its `loading` is true. */
interface RunOwner {
  readonly connection: Connection;
  readonly loading: boolean;
  /** The prompt still waits for its run. The longer it waits, the less often the bus polls. */
  readonly is_queued?: boolean;
  readonly clock?: Clock;
  /** Called when a poll brings new events. */
  _on_activity?(): void;
  /** Called when the server doesn't know the session. */
  _on_gone?(): void;
}

interface EventBusOptions {
  /** The first cursor; without one the first poll brings everything. */
  initial_since?: string | null;
  polling_interval?: number;
}

const longest_interval = 30_000;

/** The payload's type depends on the name of the event. */
// biome-ignore lint/suspicious/noExplicitAny: see above
type Listener = (payload: any) => unknown;
type ConnectionStatus = 'disconnected' | 'connecting' | 'connected' | 'error';

/** Polls the events of one agent session while a run is in progress. */
export class AgentEventBus {
  readonly listeners = new Map<string, Set<Listener>>();
  /** Time of the newest event so far. Each poll asks for the events after it. */
  last_event_timestamp: string | null;
  connection_status: ConnectionStatus = 'disconnected';
  is_connected = false;
  private polling!: Polling;
  /** Number of polls since the last event. */
  private silence = 0;
  private loading_disposer?: () => void;

  constructor(
    readonly agent_manager: RunOwner,
    readonly session_uuid: string,
    private readonly options: EventBusOptions = {},
  ) {
    this.last_event_timestamp = options.initial_since ?? null;
    this.connect();
  }

  /** Follows the session from the newest event that this bus has seen. */
  connect() {
    if (this.is_connected) return;
    const { agent_manager } = this;
    const { polling_interval = 3000 } = this.options;
    const clock = agent_manager.clock ?? real_clock;
    const interval = () =>
      agent_manager.is_queued
        ? Math.min(polling_interval * (1 + this.silence / 10), longest_interval)
        : polling_interval;
    this.polling = new Polling(request => this.poll(request), interval, clock);
    this.is_connected = true;
    this.set_status('connected');
    this.emit('connected', { type: 'polling' });
    this.loading_disposer = reaction(
      () => agent_manager.loading,
      loading => (loading ? this.polling.start() : this.polling.stop()),
      { fireImmediately: true },
    );
  }
  disconnect() {
    this.is_connected = false;
    this.polling.close();
    this.loading_disposer?.();
    this.set_status('disconnected');
  }
  /** Polls once, now. Never rejects. */
  async flush(): Promise<void> {
    if (this.is_connected) await this.polling.flush();
  }
  /** Waits for the poll under way, then gives the time of the newest event; null if that poll failed. */
  async heard(): Promise<string | null> {
    await this.polling.settled();
    return this.connection_status === 'error' ? null : this.last_event_timestamp;
  }

  on(name: string, callback: Listener): this {
    this.listeners.set(name, (this.listeners.get(name) ?? new Set()).add(callback));
    return this;
  }
  off(name: string, callback?: Listener): this {
    if (callback) this.listeners.get(name)?.delete(callback);
    else this.listeners.delete(name);
    return this;
  }
  private emit(name: string, payload: unknown) {
    for (const callback of [...(this.listeners.get(name) ?? [])]) {
      try {
        callback(payload);
      } catch (error) {
        console.error(`Error in event callback for '${name}':`, error);
      }
    }
  }
  private set_status(status: ConnectionStatus) {
    if (status === this.connection_status) return;
    this.connection_status = status;
    this.emit('connectionStatus', { status, timestamp: Date.now() });
  }

  private async poll(request: AbortController): Promise<void> {
    const { connection } = this.agent_manager;
    // The user has signed out: the next person's login must not be used to poll this session.
    if (is_session_over(this.agent_manager)) return this.disconnect();
    this.silence++;
    const since = this.last_event_timestamp;
    const path = `${path_of(this.session_uuid)}/events`;
    const args = since ? { since } : {};
    const answer = await ask(connection, path, args, is_events, {
      abort: request,
      timeout: poll_timeout,
      received: this.polling.note_progress,
    });
    if (request.signal.aborted) return;
    const failed = answer instanceof Failure;
    if (!failed) this.polling.end_others(request);
    this.set_status(failed ? 'error' : 'connected');
    if (is_gone(answer)) this.agent_manager._on_gone?.();
    if (!failed && answer.events.length) runInAction(() => this.take(read_entries(answer.events)));
  }

  private take(events: readonly SessionEvent[]) {
    this.silence = 0;
    this.agent_manager._on_activity?.();
    for (const event of events) {
      const { type, status, timestamp } = event;
      if (timestamp && timestamp > (this.last_event_timestamp ?? '')) this.last_event_timestamp = timestamp;
      if (type === 'connected' || type === 'heartbeat') continue;
      const [name, kind] = type === 'status' ? ['status', status] : ['event', type];
      this.emit(name, event);
      this.emit(`${name}:${kind}`, event);
    }
  }

  async update_status(
    status: string,
    message: string | null = null,
    progress: unknown = null,
  ): Promise<unknown> {
    const path = `${path_of(this.session_uuid)}/status`;
    const body = { status, message, progress };
    return plain_answer(await write(this.agent_manager, 'POST', path, body, is_done));
  }
  get_connection_status(): ConnectionStatus {
    return this.connection_status;
  }
  is_connection_active(): boolean {
    return this.is_connected;
  }
  get_session_uuid(): string {
    return this.session_uuid;
  }
}
