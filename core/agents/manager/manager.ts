import { action, computed, observable, observableRef } from 'mobx';
import type { PickedFile } from '../../fields/types';
import type { Connection } from '../../session/connection/connection';
import { in_background } from '../../session/requests/background';
import type { Failure } from '../../session/requests/failures';
import { latest_only } from '../../session/requests/latest';
import { ask } from '../../session/requests/reading';
import { upload_attachment } from '../attachments';
import { Conversation } from '../conversation';
import { change_entry } from '../entries';
import type { AgentEventBus } from '../event-bus';
import { ask_session, is_events, is_gone, is_sessions, no_session, or_false, read_entries } from '../reading';
import { type AgentState, is_open, state_of } from '../run-progress';
import { hasActiveTasks, normalizeReloadEntries, path_of } from '../sessions';
import { AgentSessionsStore } from '../sessions-store';
import type { BackgroundTaskWatcher, TasksAnswer } from '../task-watcher';
import type {
  AgentDefinition,
  AgentSessionDetail,
  AgentSessionRecord,
  AgentTeam,
  BackgroundTaskRecord,
  ChatAttachment,
  ChatCapabilities,
  ChatController,
  ChatEntryClick,
  ComposerSubmitOptions,
  ConversationEntry,
  SessionEvent,
  TargetRole,
} from '../types';
import { new_key, session_key } from '../unsent/keys';
import { AgentRun } from './agent-run';
import * as binding from './binding';
import * as events from './events';
import type { RunPrompt } from './prompts';
import { refresh_session } from './refresh';
import * as answers from './replies';
import * as runs from './runs';
import * as settings from './settings';
import * as tasks from './tasks';

/** What a session is bound to; its members go into the requests that find or create one. */
export interface SessionQuery {
  bound_model?: string | null;
  bound_record_id?: number | null;
}

type ClientAction = (entry: ConversationEntry) => Promise<boolean>;

/**
 * A conversation with an AI agent. Its owner calls `start_session()` when the view opens and `dispose()` when it closes.
 * A session is the conversation as the server keeps it. A run is the agent's work on one prompt.
 *
 * This class holds the state, and the files beside it do the work: `binding.ts` finds, reads, creates and leaves the
 * session, `runs.ts` sends prompts and stops runs, `events.ts` takes in what the server reports, `replies.ts` answers
 * the agent's questions, `settings.ts` changes the session's team, level and the like, `refresh.ts` reads the session
 * again after a run, and `tasks.ts` follows its background tasks. `run-progress.ts` tells what the agent is doing.
 */
export class AgentManager extends Conversation implements ChatController {
  @observableRef accessor agent: AgentDefinition | undefined;
  // The session and its run.
  @observableRef accessor run = new AgentRun();
  @observable accessor loading_session = false;
  @observable accessor load_failed = false;
  /** The last poll failed, so the transcript may be outdated. */
  @observable accessor is_behind = false;
  @observable accessor session_uuid: string | null = null;
  @observableRef accessor session_metadata: AgentSessionRecord | null = null;
  event_bus: AgentEventBus | undefined;
  readonly client_actions = new Map<string, ClientAction>();

  // Settings of the next run.
  @observableRef accessor selected_team: AgentTeam | null = null;
  @observable accessor selected_level: string | null = null;
  @observable accessor selected_plan_mode = false;
  @observable accessor selected_background_tasks = false;
  @observableRef accessor selected_target_role: TargetRole | null = null;
  @observableRef accessor available_target_roles: readonly TargetRole[] = [];
  @observable accessor target_roles_unread = false;

  // Background tasks.
  @observableRef accessor background_tasks: readonly BackgroundTaskRecord[] = [];
  @observable accessor background_task_panel: string | null = null;
  /** Set by the view: opens another session. */
  on_open_session: ((uuid: string, path: string) => unknown) | undefined;
  _bg_watcher: BackgroundTaskWatcher | null = null;
  _sessions_store: AgentSessionsStore | undefined;

  // Only for the files beside this class.
  /** The session to open; null once it was read. */
  @observable accessor _preset_session_uuid: string | null = null;
  /** The read of the session that is under way, or the latest one. */
  _session_read: Promise<void> | undefined;
  readonly _session_reads = latest_only();
  /** Reads of the session's record after a run. */
  readonly _record_reads = latest_only();
  /** The creation of the session that is under way. Resolves to its uuid. */
  _new_session: Promise<string | undefined> | undefined;
  /** The id of the first prompt while the session is being created for it, else empty. */
  @observable accessor _first_prompt = '';
  /** Set by `dispose`: nothing polls until the session is opened again. */
  _closed = false;
  /** Time of the newest event when polling ended. The next polls continue from there. */
  _read_until: string | null = null;
  /** The latest write of a setting. The next write waits for it. */
  _last_setting: Promise<void> | undefined;
  /** Keys of the actions that have run without a press, so that none runs twice. */
  readonly _automatic_actions = new Set<string>();
  /** Requests for actions that the user pressed, by the id of the entry, until they are answered. */
  readonly _pressed_actions = new Map<string, Promise<unknown>>();

  constructor(agent: AgentDefinition | undefined, connection: Connection) {
    super(connection);
    this.agent = agent;
    settings.reset_team_selection(this);
  }

  /** Sets the agent's full definition, if it arrives after the session was opened. */
  @action meet_agent(agent: AgentDefinition) {
    this.agent = agent;
    this._sync_selected_team();
  }

  dispose() {
    this._closed = true;
    this._session_reads();
    this._disconnect();
    this._stop_background_watcher();
    this.set_loading_session(false);
  }
  _disconnect() {
    this._read_until = this.event_bus?.last_event_timestamp ?? this._read_until;
    this.event_bus?.disconnect();
    this.event_bus = undefined;
  }

  // Derived state.
  /** The session that the conversation belongs to, also while it is being read. */
  get wanted_session(): string | null {
    return this.session_uuid ?? this._preset_session_uuid;
  }
  get is_new(): boolean {
    return !this.wanted_session;
  }
  protected get unsent_key() {
    if (this.wanted_session) return session_key(this.wanted_session);
    const { bound_model = '', bound_record_id = '' } = this.get_session_query();
    return new_key(`session ${this.agent?.id} ${bound_model} ${bound_record_id}`, this._first_prompt);
  }
  get foreign_session(): boolean {
    const other = this.session_metadata?.agent_id ?? null;
    const own = this.agent?.id ?? null;
    return other !== null && own !== null && String(other) !== String(own);
  }
  /**
   * The agent of the open session. If that is another one than `agent`, only what the session tells about it is known.
   */
  @computed get session_agent(): Partial<AgentDefinition> {
    const session = this.session_metadata;
    if (!this.foreign_session || !session) return this.agent ?? {};
    const { agent_id, agent_name, allow_plan_mode, builds_views } = session;
    return {
      id: agent_id!,
      name: agent_name,
      allow_plan_mode: !!allow_plan_mode,
      builds_views: !!builds_views,
      teams: [],
    };
  }
  @computed get capabilities(): ChatCapabilities {
    const { teams, allow_plan_mode, allow_background_tasks, builds_views } = this.session_agent;
    const has_teams = !!teams?.length;
    return {
      mentions: false,
      sessionsRail: false,
      composeAttachments: true,
      sessionAttachments: true,
      teamPicker: has_teams,
      levelPicker: has_teams,
      planMode: !!allow_plan_mode,
      backgroundTasks: !!allow_background_tasks && !this.is_background_task_session,
      buildTarget: !!builds_views,
      plans: true,
      cancel: true,
      hitl: true,
      clear: true,
    };
  }
  /** What the agent is doing. `loading`, `generating`, `is_queued` and `awaiting_human` derive from it. */
  @computed get state(): AgentState {
    if (this.run.latest) return 'working';
    const is_due = !!this.session_uuid && this.unsent.messages.some(own => is_open(own, this.transcript));
    return state_of(this.run.progress, is_due);
  }
  get loading(): boolean {
    return this.state !== 'idle';
  }
  get generating(): boolean {
    return this.state === 'working' || this.state === 'queued';
  }
  get is_queued(): boolean {
    return this.state === 'queued';
  }
  get awaiting_human(): boolean {
    return this.state === 'waiting';
  }
  get _run_in_flight(): boolean {
    return !!this.run.latest;
  }
  get _run_abort(): AbortController | null {
    return this.run.latest?.abort ?? null;
  }
  get conversation_length(): number {
    return this.entries.filter(({ role, content }) => (role === 'user' || role === 'assistant') && content)
      .length;
  }
  get sessions_store(): AgentSessionsStore {
    this._sessions_store ??= new AgentSessionsStore(this.connection, {
      agent_id: this.agent?.id,
      ...this.get_session_query(),
      any_agent_on_record: true,
    });
    return this._sessions_store;
  }
  protected get known_plan() {
    return this.session_metadata;
  }
  protected get known_plans() {
    return this.session_metadata?.plans;
  }

  // The transcript.
  @action set_welcome_message() {
    if (this.transcript.length) return;
    const content = this.agent?.presentation_message;
    this.transcript = [{ role: 'assistant', content, content_type: null }];
  }
  @action add_entry(
    role: string | false = false,
    content: string | ConversationEntry | false = false,
    _is_entry = false,
    content_type: string | null = null,
  ) {
    const entry =
      typeof content === 'object'
        ? content
        : { role: role || undefined, content: content || null, content_type };
    this.transcript = [...this.transcript, entry];
  }
  @action add_entry_object(entry: ConversationEntry) {
    events.add_entry_object(this, entry);
  }
  @action update_entry({ id }: ConversationEntry, changes: Partial<ConversationEntry>) {
    this.transcript = change_entry(this.transcript, id, changes);
    return this.entries;
  }
  @action remove_transient_entries() {
    events.remove_transient_entries(this);
  }
  @action set_loading(loading: boolean) {
    if (loading === this.loading) return;
    if (loading) this.run.follow('running');
    else this.run.end();
  }
  @action set_awaiting_human(waiting: boolean) {
    if (!!waiting !== this.awaiting_human) this.run.follow(waiting ? 'waiting_for_human' : 'running');
  }
  @action set_loading_session(loading: boolean) {
    this.loading_session = loading;
  }
  @action _on_event(event: SessionEvent) {
    events.on_event(this, event);
  }
  @action _on_activity() {
    events.note_activity(this);
  }
  _on_gone() {
    in_background(this._refresh_task_session());
  }
  @action _handle_runtime_status_event(event: SessionEvent) {
    events.handle_runtime_status(this, event);
  }

  // Sessions.
  /** Subclasses bind their sessions to a record. */
  get_session_query(): SessionQuery {
    return {};
  }
  /** Opens the session. If one is open, reads it again. */
  start_session(): Promise<void> {
    return binding.start_session(this);
  }
  get_session(): Promise<AgentSessionDetail | false> {
    return binding.find_session(this);
  }
  switch_session(uuid?: string | null): Promise<void> {
    return binding.switch_session(this, uuid);
  }
  @action detach_session() {
    binding.detach_session(this);
  }
  clear_session(): Promise<unknown> {
    return binding.clear_session(this);
  }
  @action set_session(detail: AgentSessionDetail | AgentSessionRecord | null) {
    binding.set_session(this, detail);
  }
  @action set_session_metadata(session: AgentSessionRecord) {
    this.session_metadata = session;
  }
  async _list_sessions(query: SessionQuery): Promise<{ sessions: AgentSessionRecord[] } | false> {
    const args = { agent_id: this.agent?.id, status: 'active', ...query };
    return or_false(await ask(this.connection, '/ai/sessions', args, is_sessions));
  }
  _create_session(query: SessionQuery): Promise<AgentSessionRecord | Failure> {
    return binding.create_session(this, query);
  }
  /** False if the session could not be read, `no_session` if it was deleted. Never rejects. */
  async _get_session_detail(uuid: string): Promise<AgentSessionDetail | false> {
    const answer = await ask_session(this.connection, uuid);
    return is_gone(answer) ? no_session : or_false(answer);
  }
  async _get_session_events(
    uuid: string,
    since?: string | null,
  ): Promise<{ events: SessionEvent[] } | false> {
    const path = `${path_of(uuid)}/events`;
    const answer = or_false(await ask(this.connection, path, since ? { since } : {}, is_events));
    return answer && { events: read_entries(answer.events) };
  }
  _normalize_reload_entries(conversation: readonly SessionEvent[]): ConversationEntry[] {
    return normalizeReloadEntries(conversation);
  }

  // Runs and answers.
  submit(
    text: string,
    { attachment_ids = [], attachments = [] }: ComposerSubmitOptions = {},
  ): Promise<unknown> {
    return this.get_agent_response({ prompt: text, attachment_ids, attachments });
  }
  get_agent_response(prompt?: RunPrompt | string | null): Promise<unknown> {
    return runs.get_agent_response(this, prompt);
  }
  async resend_entry({ id }: ConversationEntry): Promise<unknown> {
    const own = this.unsent.failed(id);
    return own && this.get_agent_response(own.body);
  }
  cancel_current_run(): Promise<void> {
    return runs.cancel_current_run(this);
  }
  upload_prompt_attachment(file: PickedFile | File): Promise<ChatAttachment> {
    return upload_attachment(this, '/attachment/add_by_model/portal.attachment/-1', file);
  }
  on_entry_click(click: ChatEntryClick): Promise<unknown> {
    return answers.on_entry_click(this, click);
  }
  on_user_action(entry: ConversationEntry): Promise<unknown> {
    return entry.action_type === 'client_action'
      ? this.run_client_action(entry)
      : this.run_back_user_action(entry);
  }
  run_client_action(entry: ConversationEntry): Promise<boolean> {
    return answers.run_client_action(this, entry);
  }
  run_back_user_action(entry: ConversationEntry): Promise<unknown> {
    return answers.run_back_user_action(this, entry);
  }
  async run_client_callback(name: string): Promise<void> {
    if (name === 'reload_actions') await this.screen?.loadActions?.(false);
  }

  // Settings of the session.
  @action set_selected_team(team?: AgentTeam | null) {
    this.selected_team = team || null;
  }
  @action set_selected_level(level?: string | null) {
    this.selected_level = level || null;
  }
  _find_team(id: number | null | undefined): AgentTeam | null {
    return settings.find_team(this, id);
  }
  @action _reset_team_selection() {
    settings.reset_team_selection(this);
  }
  @action _sync_selected_team() {
    settings.sync_selected_team(this);
  }
  set_session_team(id: number | null): Promise<void> {
    return settings.set_session_team(this, id);
  }
  set_session_level(level: string): Promise<void> {
    return settings.set_session_level(this, level);
  }
  @action set_selected_plan_mode(on?: boolean) {
    this.selected_plan_mode = !!on;
  }
  _sync_selected_plan_mode() {
    this.set_selected_plan_mode(this.session_metadata?.plan_mode);
  }
  async set_session_plan_mode(on: boolean): Promise<void> {
    this.set_selected_plan_mode(on);
    await settings.change_session(this, { plan_mode: !!on });
  }
  @action set_selected_target_role(role?: TargetRole | null) {
    this.selected_target_role = role || null;
  }
  @action set_available_target_roles(roles?: readonly TargetRole[] | null) {
    this.available_target_roles = roles || [];
  }
  _sync_selected_target_role() {
    this.set_selected_target_role(this.session_metadata?.target_role);
  }
  load_target_roles(): Promise<readonly TargetRole[]> {
    return settings.load_target_roles(this);
  }
  set_session_target_role(id: number | null): Promise<void> {
    return settings.set_session_target_role(this, id);
  }

  // Background tasks.
  get is_background_task_session(): boolean {
    return !!this.session_metadata?.background_task;
  }
  get background_task_info(): AgentSessionRecord['background_task'] {
    return this.session_metadata?.background_task ?? null;
  }
  get has_active_background_tasks(): boolean {
    return hasActiveTasks(this.background_tasks);
  }
  @action set_selected_background_tasks(on?: boolean) {
    this.selected_background_tasks = !!on;
  }
  @action set_background_tasks(list?: readonly BackgroundTaskRecord[] | null) {
    this.background_tasks = list || [];
  }
  _sync_selected_background_tasks() {
    this.set_selected_background_tasks(this.session_metadata?.background_tasks_enabled);
    if (this.selected_background_tasks && this.session_uuid) this._start_background_watcher();
  }
  _fetch_background_tasks(): Promise<TasksAnswer | false | null> {
    return tasks.fetch_background_tasks(this);
  }
  _start_background_watcher() {
    tasks.start_background_watcher(this);
  }
  @action _stop_background_watcher() {
    this._bg_watcher?.stop();
    this._bg_watcher = null;
    this.background_tasks = [];
    this.background_task_panel = null;
  }
  cancel_background_task(uuid: string): Promise<void> {
    return tasks.cancel_background_task(this, uuid);
  }
  @action open_background_task({ uuid, child_session_uuid }: BackgroundTaskRecord) {
    if (child_session_uuid) this.background_task_panel = uuid;
  }
  @action close_background_task_panel() {
    this.background_task_panel = null;
  }
  open_background_coordinator() {
    tasks.open_background_coordinator(this);
  }
  _refresh_task_session(attempt = 0): Promise<void> {
    return refresh_session(this, attempt);
  }
}
