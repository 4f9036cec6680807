/*
 * Keeps an observable list of agent sessions in step with the server. Reads replace the list as a
 * whole, and successful writes are applied to it at once from the server's answer. After a failed
 * rename, archive or delete the list is read again silently, since its true state is then unknown.
 * Reads of the list and of the touched records each have their own counter of calls, so a slow
 * older answer can't overwrite a newer one. Requests need a connection, from the constructor or
 * from `attachConnection`.
 */
import { action, observable, observableRef, runInAction } from 'mobx';
import type { Connection } from '../session/connection/connection';
import { missing } from '../session/connection/recovery';
import { Failure, is_lost, plain_answer, tell_failure } from '../session/requests/failures';
import { latest_only } from '../session/requests/latest';
import { ask, is_done, object_with } from '../session/requests/reading';
import { sound_rows } from '../session/requests/rows';
import { write } from '../session/requests/writing';
import { begin_in_session } from '../session/session-owner';
import type { RequestArgs } from '../session/types';
import { ask_session, is_gone, is_session, is_sessions, read_sessions } from './reading';
import { path_of } from './sessions';
import type { AgentSessionRecord, TouchedRecord } from './types';
import { session_key } from './unsent/keys';
import { unsent_of } from './unsent/store';

interface SessionsStoreOptions {
  agent_id?: number | null;
  bound_model?: string | null;
  bound_record_id?: number | null;
  chat_only?: boolean;
  any_agent_on_record?: boolean;
}

type SessionScope = 'record' | 'all' | 'unattached';

/**
 * 0 and '' count as given, which a plain check for truth would miss.
 */
const given = (value: unknown) => value !== null && value !== undefined;

const are_touched = object_with<{ touched_records?: TouchedRecord[] }>({});
/**
 * The server is not asked for 'unattached' sessions: `list_query` sends the same query as for
 * 'all', and the bound ones are taken out here.
 */
const in_scope = (rows: AgentSessionRecord[], scope: SessionScope) => {
  const sessions = read_sessions(rows);
  return scope === 'unattached' ? sessions.filter(session => !given(session.bound_record_id)) : sessions;
};

/** The list of the user's agent sessions, with the requests to create, rename, archive, delete and stop them. */
export class AgentSessionsStore {
  /**
   * Replaced by a new array on each change, because observers follow the reference and not the
   * contents.
   */
  @observableRef accessor sessions: readonly AgentSessionRecord[] = [];
  @observable accessor loading = false;
  @observable accessor error: string | null = null;
  @observable accessor active_uuid: string | null = null;
  @observableRef accessor touched_records: readonly TouchedRecord[] = [];
  @observable accessor touched_loading = false;
  /** The last read of `touched_records` failed. */
  @observable accessor touched_unread = false;
  /** `attachConnection` sets it if the constructor got none. */
  @observableRef accessor connection!: Connection;
  @observable accessor status_filter: 'active' | 'archived' = 'active';
  @observable accessor scope: SessionScope;
  agent_id: number | null;
  any_agent_on_record: boolean;
  bound_model: string | null;
  bound_record_id: number | null;
  chat_only: boolean;
  /**
   * Each call starts a new read and returns a check that tells whether that read is still the
   * latest.
   */
  private readonly loads = latest_only();
  /**
   * The session that the touched records were last asked for; `refresh_shown` compares with it.
   */
  private touched_session: string | undefined;
  private readonly touched_loads = latest_only();

  constructor(connection?: Connection | null, options: SessionsStoreOptions = {}) {
    if (connection) this.attachConnection(connection);
    this.agent_id = options.agent_id ?? null;
    this.any_agent_on_record = !!options.any_agent_on_record;
    this.bound_model = options.bound_model ?? null;
    this.bound_record_id = options.bound_record_id ?? null;
    this.chat_only = !!options.chat_only;
    // Set last, because it depends on the record id above.
    this.scope = given(this.bound_record_id) ? 'record' : 'all';
  }

  @action attachConnection(connection: Connection) {
    this.connection = connection;
    begin_in_session(this);
  }
  /**
   * Changes the settings alone; the list follows with the next `load_sessions`.
   */
  @action set_filter({ status, scope }: { status?: 'active' | 'archived'; scope?: SessionScope }) {
    if (status) this.status_filter = status;
    if (scope) this.scope = scope;
  }
  @action set_active(uuid: string | null) {
    this.active_uuid = uuid;
    // These records belong to the session that was active before.
    this.touched_records = [];
    this.touched_unread = false;
  }

  /**
   * For a record, `any_agent_on_record` drops the agent from the query. With agent 5 on record 3
   * of 'sale', it asks for status, `bound_model` 'sale' and `bound_record_id` 3; without the flag,
   * `agent_id` 5 is sent too.
   */
  private get list_query(): RequestArgs {
    const { agent_id, bound_model, bound_record_id, chat_only } = this;
    const of_record = this.scope === 'record' && given(bound_record_id);
    return {
      status: this.status_filter,
      ...(given(agent_id) && !(of_record && this.any_agent_on_record) && { agent_id }),
      ...(chat_only && { chat_only }),
      ...(of_record && { bound_model, bound_record_id }),
    };
  }

  /** If the read fails, the list stays as it was and `error` is set. */
  async load_sessions(): Promise<void> {
    if (!this.connection?.token) return;
    runInAction(() => (this.loading = true));
    await this.read_list(true);
  }

  @action add_session(session?: AgentSessionRecord | null) {
    // A session that is already listed stays as it is; `update_session` is the way to change it.
    if (!session?.uuid || this.sessions.some(({ uuid }) => uuid === session.uuid)) return;
    this.sessions = [session, ...this.sessions];
  }
  /** Updates a listed session with newer data that its open conversation got from the server. */
  update_session(session: AgentSessionRecord) {
    this.merge(session.uuid, session);
  }
  private without(uuid: string) {
    return this.sessions.filter(session => session.uuid !== uuid);
  }
  @action private drop(uuid: string) {
    this.sessions = this.without(uuid);
    if (this.active_uuid === uuid) this.active_uuid = null;
  }
  /**
   * Fields that `changes` lacks keep their values, and a uuid that isn't listed adds no row.
   */
  @action private merge(uuid: string, changes: Partial<AgentSessionRecord>) {
    this.sessions = this.sessions.map(session =>
      session.uuid === uuid ? { ...session, ...changes } : session,
    );
  }

  async create_session(
    values: {
      agent_id?: number | null;
      title?: string | null;
      bound_model?: string | null;
      bound_record_id?: number | null;
    } = {},
  ): Promise<unknown> {
    // Null counts as left out here, so it falls back to the store's own agent, model or record.
    const body = {
      agent_id: values.agent_id ?? this.agent_id,
      title: values.title ?? null,
      bound_model: values.bound_model ?? this.bound_model,
      bound_record_id: values.bound_record_id ?? this.bound_record_id,
    };
    const answer = await write(this, 'POST', '/ai/sessions', body, is_session, { if_lost: 'uncertain' });
    if (!(answer instanceof Failure))
      runInAction(() => {
        // Taken out first, because a list read during the request may already have brought the new
        // session.
        this.sessions = [answer, ...this.without(answer.uuid)];
        this.active_uuid = answer.uuid;
      });
    return plain_answer(answer);
  }

  /** Reads the list again after a failed write: the server may have done it all the same, or another device has. */
  private settle(answer: unknown): unknown {
    // Not awaited: the caller gets its answer at once, and the list follows later.
    if (answer instanceof Failure) void this.read_list();
    return plain_answer(answer);
  }
  /** `is_asked_for`: the user waits for the list, so a failure sets `error`. Silent reads leave `error` alone. */
  private async read_list(is_asked_for = false) {
    // Kept from before the request, so the rows are sorted out by the scope they were asked for,
    // even if the filter changes meanwhile.
    const { scope } = this;
    const is_latest = this.loads();
    const answer = await ask(this.connection, '/ai/sessions', this.list_query, is_sessions);
    // An outdated read leaves everything alone, `loading` included; the newer read ends it.
    if (is_latest())
      runInAction(() => {
        this.loading = false;
        if (is_asked_for) this.error = answer instanceof Failure ? 'Failed to load sessions' : null;
        if (!(answer instanceof Failure)) this.sessions = in_scope(answer.sessions, scope);
      });
  }

  async rename_session(uuid: string, title: string): Promise<unknown> {
    const answer = await write(this, 'PATCH', path_of(uuid), { title }, is_session);
    // Merges the server's session rather than the typed title, so the list shows what was stored.
    if (!(answer instanceof Failure)) this.merge(uuid, answer);
    return this.settle(answer);
  }
  async archive_session(uuid: string): Promise<unknown> {
    const change = { status: 'archived' };
    // With 'caller', a lost answer is left to this method, which looks at the session before it
    // tells the user of a failure.
    let answer = await write(this, 'PATCH', path_of(uuid), change, is_session, { if_lost: 'caller' });
    if (is_lost(answer)) {
      // The answer was lost, but the server may have archived the session.
      const detail = await ask_session(this.connection, uuid);
      const session = detail instanceof Failure ? null : detail.session;
      // An archived session turns the lost answer into a success. Otherwise `answer` stays a
      // failure, and `settle` reads the list again.
      if (session?.status === 'archived') answer = session;
      else tell_failure(this, 'repeat');
    }
    if (!(answer instanceof Failure)) {
      // In the list of active sessions the row has to go; in the archived list it stays and is
      // updated.
      if (this.status_filter === 'active') this.drop(uuid);
      else this.merge(uuid, answer);
      // `drop` has done this already, but `merge` has not.
      if (this.active_uuid === uuid) runInAction(() => (this.active_uuid = null));
    }
    return this.settle(answer);
  }
  async delete_session(uuid: string): Promise<unknown> {
    const answer = await write(this, 'DELETE', path_of(uuid), {}, is_done);
    if (!(answer instanceof Failure)) {
      this.drop(uuid);
      // Unsent input is discarded once the server has confirmed the deletion; after a failure it
      // is kept with the session.
      unsent_of(this.connection).in_conversation(session_key(uuid)).discard();
    }
    return this.settle(answer);
  }

  /** The answer, or null when the run could not be stopped. */
  async cancel_session(uuid: string, options?: { force?: boolean }): Promise<unknown> {
    const answer = await this.stop(uuid, options);
    return answer instanceof Failure ? null : answer;
  }
  /** Like `cancel_session`, but gives the failure, which tells whether the stop has reached the server. */
  async stop(uuid: string, { force = false }: { force?: boolean } = {}): Promise<unknown> {
    // Without a token nothing is sent, and the result is undefined, which is not a failure;
    // `cancel_session` passes it on as it is.
    if (!this.connection?.token) return undefined;
    const answer = await write(this, 'POST', `${path_of(uuid)}/cancel`, { force }, is_done);
    // An empty answer means that the run was stopped.
    if (!(answer instanceof Failure)) return answer ?? { cancelled: true };
    // A refusal carries a reason to show; other failures get a general text.
    runInAction(() => (this.error = answer.kind === 'refused' ? answer.error : 'Cancel failed'));
    return answer;
  }

  /** Reads the touched records of the session again if a view shows them. */
  async refresh_shown(uuid: string): Promise<void> {
    if (this.touched_session === uuid) await this.refresh_touched(uuid);
  }
  async refresh_touched(uuid?: string | null): Promise<readonly TouchedRecord[]> {
    if (!uuid) return [];
    const is_latest = this.touched_loads();
    // Set before the request, so that `refresh_shown` already recognises the session while the
    // first read is under way.
    this.touched_session = uuid;
    runInAction(() => (this.touched_loading = true));
    const again = missing(this, 'touched', () => this.refresh_touched(uuid));
    const answer = await ask(this.connection, `${path_of(uuid)}/touched_records`, {}, are_touched, { again });
    // A session that is gone has no touched records, which is a valid empty list. Any other
    // failure gives undefined: the records shown before stay, and `touched_unread` is set.
    const found =
      answer instanceof Failure
        ? (is_gone(answer) && []) || undefined
        : sound_rows<TouchedRecord>(answer.touched_records, ['model', 'action', 'tool']);
    if (is_latest())
      runInAction(() => {
        this.touched_loading = false;
        this.touched_unread = !found;
        if (found) this.touched_records = found;
      });
    // The caller gets the rows of its own request even if a newer read has kept them out of the
    // store. A failed read also gives an empty list here, so `touched_unread` is what tells the
    // two apart.
    return found ?? [];
  }
}
