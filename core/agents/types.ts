import type { Domain } from '../expr/types';
import type { PickedFile } from '../fields/types';
import type { Screen } from '../screens/screen/screen';
import type { FilterDomain } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import type { Written } from './unsent/written';

/** One choice of a question that an agent asks the user ("human in the loop"). */
export interface HitlOption {
  id: number | string;
  label?: string;
}

/** One step of a question that asks several things. */
export interface HitlStep {
  id?: string;
  key?: string;
  question?: string;
  options?: HitlOption[];
  /** Absent counts as true. */
  allow_text?: boolean;
}

/**
 * One item of a transcript, of an agent session or of a room. Never changed in place: a change puts a new object
 * into a new list, so that views can compare by identity.
 */
export interface ConversationEntry {
  id?: string;
  /** "feedback" on rows about an agent's work. Every other value means a message. */
  type?: 'feedback' | null;
  role?: 'user' | 'assistant' | string;
  content?: string | null;
  /** "md", "attachment", "user_action", "view_link", "hitl_question" or "hitl_approval"; else plain text. */
  content_type?: string | null;
  /** A question or an approval is open while this is absent or "pending". */
  status?: string | null;
  /** "working" while the server still writes the entry. */
  status_state?: string;
  /** ISO 8601 in UTC with milliseconds; compared as text. */
  timestamp?: string;
  author_name?: string;
  tool_used?: string;
  /**
   * Set by the app on the user's own entries, until the server has them. "sending": the request is under way.
   * "waiting": the app sends it again by itself once the server can be reached. "failed": the user can send it again,
   * which calls `resend_entry`.
   */
  delivery?: 'sending' | 'waiting' | 'failed';

  // Only in rooms.
  db_id?: number | null;
  /** "human" for people; on view links "form" stands for one record. */
  kind?: string;
  /** What the next poll sends as `since` after this message, where it differs from `timestamp`. */
  cursor_ts?: string;
  /** The agent session that asks for a decision in a room. */
  agent_session_uuid?: string;

  // Files.
  attachment_id?: number | null;
  attachment_name?: string;
  mime_type?: string;

  // Actions that an agent offers.
  action_type?: 'client_action' | string;
  method_name?: string;
  args?: { domain?: FilterDomain; name?: string; [name: string]: unknown };
  automatic?: boolean;
  icon?: string;
  success_message?: string;
  /** Set by the app while the request for the action that the user pressed is under way. */
  busy?: boolean;

  // Questions and approvals.
  questions?: HitlStep[];
  options?: HitlOption[];
  /** Absent counts as true. */
  allow_text?: boolean;
  tool_name?: string;
  plan_id?: number | string | null;
  plan_view_key?: string | null;
  plan_summary?: { number?: number; title?: string } | null;

  // Links to views and records.
  target_view_id?: number | string | null;
  record_id?: number | null;
  domain?: Domain | null;
  summary?: string;
  url?: string;
  external?: boolean;

  // An agent's work: a tool call, a thought, or a piece of work handed to a teammate.
  tool?: string | null;
  tool_usage_id?: string;
  turn_step_id?: string;
  result?: unknown;
  thought?: string | null;
  tool_calls_summary?: string;
  transient?: boolean;
  /** This tool call changed records. */
  writes?: boolean;
  child_session_uuid?: string;
  delegated?: boolean;
  delegation_target?: string;
  continued?: boolean;
  error?: unknown;
}

/**
 * One event of an agent session. "status_change", "user_message", "background_task" and "turn_result" report something;
 * every other event is a transcript entry itself.
 */
export interface SessionEvent extends Omit<ConversationEntry, 'type'> {
  type?: 'status_change' | 'user_message' | 'background_task' | 'turn_result' | 'feedback' | string | null;
  runtime_status?: string;
  /** Only on "user_message". */
  entry?: ConversationEntry;
  /** Only on "turn_result". */
  entries?: ConversationEntry[];
}

/** An entry that the user acted on, with what they chose. */
export type ChatEntryClick = ConversationEntry & {
  view_link_action?: 'open_tab' | 'open_modal' | 'apply_here';
  selected_option?: HitlOption | null;
  text_response?: string;
  hitl_wizard_answers?: { id?: string; text: string }[];
  hitl_action?: 'approve' | 'reject' | 'request_changes' | 'open_plan' | 'build';
  reason?: string;
  feedback?: string;
};

// The items that the transcript view draws.

/** Work that an agent handed to a teammate agent, which does it in a session of its own. */
export interface DelegationGroup {
  type: 'delegation_group';
  group_key: string;
  child_session_uuid: string;
  teammate_name: string | undefined;
  open_entry: ConversationEntry;
  inner_entries: ConversationEntry[];
  close_entry: ConversationEntry | null;
  is_done: boolean;
  is_error: boolean;
  continued: boolean;
  /** Only the child session's events after this time belong to this group; null for all of them. */
  events_since: string | null;
}

/**
 * One step of an agent's turn: a thought and its tool calls. Made by `groupChatEntries` for `groupTurnActivity`, which
 * splits it again, so that views never get one.
 */
export interface FeedbackGroup {
  type: 'feedback_group';
  group_key: string;
  turn_step_id: string;
  thought_entry: ConversationEntry | null;
  tools: ConversationEntry[];
}

export interface ActivityStep {
  key: string;
  tools: ConversationEntry[];
}

/** The tool calls between two messages of an agent. */
export interface TurnActivity {
  type: 'turn_activity';
  group_key: string;
  steps: ActivityStep[];
  tool_count: number;
  error_count: number;
  errors: ConversationEntry[];
  subagent_count: number;
  running: boolean;
  current_tool: string | null;
  started_at: string | null;
  ended_at: string | null;
}

/** What an agent says about its work while it works. */
export type Narration = Omit<ConversationEntry, 'type'> & { type: 'narration'; group_key: string };
export type SystemLine = Omit<ConversationEntry, 'type'> & { type: 'system_line'; group_key?: undefined };
type MessageItem = ConversationEntry & { group_key?: undefined };

export type ChatDisplayItem =
  DelegationGroup | FeedbackGroup | TurnActivity | Narration | SystemLine | MessageItem;

/** The state of a teammate's session, computed from its events. */
export interface DelegationActivity {
  readonly cursor: string | null;
  readonly tools: ReadonlyMap<string, { tool: string; status: string | undefined }>;
  /** Ids of the tool calls, in the order in which they were first seen. */
  readonly order: readonly string[];
  readonly last_thought: string | null;
  readonly settled: boolean;
  readonly error: boolean;
}

export interface DelegationSummary {
  steps: number;
  current_tool: string | null;
  last_tool: string | null;
  last_thought: string | null;
  settled: boolean;
  error: boolean;
}

// Agents and their sessions.

export interface AgentTeam {
  id: number;
  name: string;
  source?: string;
  default_level?: string;
}

export interface AgentDefinition {
  id: number;
  key?: string;
  name: string;
  description?: string;
  /** The welcome text of an empty conversation. */
  presentation_message?: string;
  /** The path that prompts are posted to, in place of the session's own `/run` path. */
  run_endpoint?: string;
  allow_plan_mode?: boolean;
  builds_views?: boolean;
  allow_background_tasks?: boolean;
  teams?: AgentTeam[];
  default_team_id?: number | null;
  levels?: string[];
}

export interface TargetRole {
  id: number;
  name: string;
}

export interface PlanRef {
  plan_id: number;
  plan_view_key: string;
  number: number;
  name: string | null;
  /** "draft", "proposed", "approved", "in_progress", "completed", "cancelled" or "superseded" */
  status: string | null;
}

/** A plan as sessions and rooms list it. */
export type PlanSummary = { plan_id: number | string } & Partial<Omit<PlanRef, 'plan_id'>>;

export interface AgentSessionRecord {
  uuid: string;
  agent_id?: number | null;
  agent_name?: string;
  title?: string | null;
  status?: 'active' | 'archived';
  /** Working: "running", "waiting_for_human", "waiting_for_subtask"; ended: "idle", "error". */
  runtime_status?: string;
  last_activity_at?: string;
  bound_model?: string | null;
  bound_record_id?: number | null;
  team_config?: { id: number; name: string; source?: string } | null;
  effort_level?: string | null;
  plan_mode?: boolean;
  background_tasks_enabled?: boolean;
  /** Only in a session that itself runs a background task. */
  background_task?: { status: string; mode?: string; origin_session_uuid?: string } | null;
  target_role?: TargetRole | null;
  plan_id?: number | string | null;
  plan_view_key?: string | null;
  plans?: PlanSummary[];
  allow_plan_mode?: boolean;
  builds_views?: boolean;
}

/** An agent session with its conversation: stored messages and events mixed, oldest first. */
export interface AgentSessionDetail {
  session: AgentSessionRecord | null;
  conversation: SessionEvent[];
}

export interface BackgroundTaskRecord {
  uuid: string;
  name?: string;
  /** Active: "queued", "running", "waiting_parent", "waiting_children"; else "done", "failed", ... */
  status: string;
  mode?: string;
  cancel_reason?: string | null;
  agent?: { name: string } | null;
  can_write?: boolean;
  error_message?: string | null;
  child_session_uuid?: string | null;
}

export interface TouchedRecord {
  model: string;
  id: number;
  action?: 'create' | 'write' | 'delete';
  tool?: string;
}

// Rooms.

export interface ChatUser {
  id: number;
  name: string;
  email?: string;
}

export interface ChatRoomSession {
  uuid: string;
  name?: string | null;
  unread?: boolean;
  /** "standalone" for a room that belongs to no record or view. */
  kind?: string;
  participants?: ChatUser[];
  creator_id?: number;
  record_link?: { route: string; record_id: number; record_name?: string } | null;
}

export type MentionSuggestion =
  { type: 'agent'; id: number; label: string } | { type: 'user'; id: number; label: string; email?: string };

/** What a room belongs to: a record, a view, or neither ("standalone"). */
export interface ChatAnchor {
  /** Absent counts as "record". */
  kind?: 'record' | 'view' | 'standalone' | string;
  view_id?: number | string;
  record_id?: number;
  model?: string;
  domain?: Domain;
}

/** The record or view that a conversation is about, as its screen reports it. */
export interface ChatScope {
  kind: 'record' | 'view';
  model: string;
  view_id: number | string | null;
  selected_ids: number[];
  selected_count: number;
  record_id?: number;
  record_name?: string;
}

// What the chat views call.

/** Switches features of the chat views on. An absent one is off. */
export interface ChatCapabilities {
  mentions: boolean;
  sessionsRail: boolean;
  composeAttachments: boolean;
  sessionAttachments: boolean;
  teamPicker: boolean;
  levelPicker: boolean;
  planMode: boolean;
  backgroundTasks?: boolean;
  buildTarget?: boolean;
  plans: boolean;
  cancel: boolean;
  hitl: boolean;
  clear: boolean;
}

export interface ChatAttachment {
  id: number;
  name: string;
  type: string;
}

export interface ComposerSubmitOptions {
  /**
   * The people and agents that the text mentions. `typed` has the texts after each "@" where the user has chosen
   * nobody: the room looks for the names with which they begin. `in_room` has the ids of the people in the room.
   */
  mentions?: { users: number[]; agents: number[]; typed?: string[]; in_room?: number[] } | null;
  attachment_ids?: number[];
  attachments?: ChatAttachment[];
}

/** The plan of a conversation, and the key of the route that shows it. */
export interface PlanPlace {
  plan_id?: number | string | null;
  plan_view_key?: string | null;
}

export interface PlanPanel {
  plan_id: number | string;
  view_key: string;
}

/** The screen that a conversation belongs to. The chat inbox has no real screen, only a connection. */
export type ChatScreen = Pick<Screen, 'connection'> & Partial<Screen>;

/**
 * A conversation, with an agent or between people. Optional members belong to one of the two kinds: test a member
 * before using it.
 */
export interface ChatController {
  readonly connection: Connection;
  readonly capabilities: ChatCapabilities;
  readonly entries: readonly ConversationEntry[];
  /** What the user has written here and the server doesn't show yet, including the draft of the next message. */
  readonly unsent: Written;
  /** Agents: a run is in progress. Rooms: a message is being sent. */
  readonly loading: boolean;
  readonly chat_scope: ChatScope | null;
  readonly screen?: ChatScreen;

  /**
   * Shows the message in the transcript at once, then sends it. `{refused: true}` means that nothing was added, or that
   * it was taken back: the composer must keep the text.
   */
  submit(text: string, options?: ComposerSubmitOptions): Promise<unknown>;
  /** Rejects with an error whose message can be shown. */
  upload_prompt_attachment(file: PickedFile | File): Promise<ChatAttachment>;
  on_entry_click(click: ChatEntryClick): Promise<unknown>;
  /** Sends an entry whose `delivery` is "failed" again. Its id stays the same, so the server stores it only once. */
  resend_entry(entry: ConversationEntry): Promise<unknown>;
  /** Removes an entry whose `delivery` is "failed" from the transcript. */
  discard_entry(entry: ConversationEntry): void;
  /** The session or the rooms could not be read. `start_session` tries again, or `read_again` for rooms. */
  readonly load_failed: boolean;
  /**
   * Ends all polling, even while a request is under way. To be called when the view closes or loses the focus.
   * `start_session`, or for rooms `load_sessions` or `switch_session`, starts it again.
   */
  dispose(): void;

  readonly session_attachments: ChatAttachment[];
  readonly attachments_panel: object | null;
  open_attachments_panel(): void;
  close_attachments_panel(): void;
  readonly preview_attachment: ChatAttachment | null;
  open_attachment(attachment: ChatAttachment): void;
  close_attachment_preview(): void;
  download_attachment(id: number, name?: string): Promise<unknown>;

  readonly plan_ref: { plan_id: number | string; plan_view_key: string } | null;
  readonly plan_refs: PlanRef[];
  readonly plan_panel: PlanPanel | null;
  open_plan_record(plan_id?: number | string | null, view_key?: string | null): Promise<unknown>;
  close_plan_panel(): void;

  // Agents only.
  readonly agent?: AgentDefinition;
  readonly generating?: boolean;
  readonly awaiting_human?: boolean;
  readonly loading_session?: boolean;
  readonly session_uuid?: string | null;
  readonly session_metadata?: AgentSessionRecord | null;
  update_entry?(entry: ConversationEntry, changes: Partial<ConversationEntry>): readonly ConversationEntry[];
  start_session?(): Promise<void>;
  cancel_current_run?(): Promise<void>;

  readonly selected_team?: AgentTeam | null;
  readonly selected_level?: string | null;
  set_session_team?(id: number | null): Promise<void>;
  set_session_level?(level: string): Promise<void>;
  readonly selected_plan_mode?: boolean;
  set_session_plan_mode?(on: boolean): Promise<void>;
  readonly available_target_roles?: readonly TargetRole[];
  /** True if the last read failed. An empty `available_target_roles` then doesn't mean that there are none. */
  readonly target_roles_unread?: boolean;
  readonly selected_target_role?: TargetRole | null;
  load_target_roles?(): Promise<readonly TargetRole[]>;
  set_session_target_role?(id: number | null): Promise<void>;

  readonly background_tasks?: readonly BackgroundTaskRecord[];
  readonly background_task_panel?: string | null;
  readonly is_background_task_session?: boolean;
  readonly background_task_info?: AgentSessionRecord['background_task'];
  open_background_task?(task: BackgroundTaskRecord): void;
  close_background_task_panel?(): void;
  cancel_background_task?(uuid: string): Promise<void>;
  open_background_coordinator?(): void;

  // Rooms only.
  search_mentions?(query: string): Promise<MentionSuggestion[]>;
}
