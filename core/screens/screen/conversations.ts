import { action } from 'mobx';
import type { ChatRoomManager } from '../../agents/rooms/manager';
import type { ScreenAgentManager } from '../../agents/screen-manager';
import type { AgentSessionRecord, ChatAnchor, ChatScope } from '../../agents/types';
import type { WorkflowWait } from '../../records/types';
import { in_background } from '../../session/requests/background';
import { latest_only } from '../../session/requests/latest';
import { screen_services } from '../services';
import type { SearchState, ViewId } from '../types';
import { ScreenWithBackgroundWork } from './background-work';
import * as chat from './chat';
import * as knowledge from './knowledge';
import * as panels from './panels';

/** The part of a screen that deals with chat rooms and agents. */
export abstract class ScreenWithConversations extends ScreenWithBackgroundWork {
  /**
   * Rooms by the key of their anchor, such as `record:12` or `view:3`.
   */
  readonly chat_rooms = new Map<string, ChatRoomManager>();
  /**
   * Unread marks and the dossier have a counter each, so that a new load of one doesn't make a
   * running load of the other outdated.
   */
  readonly unread_loads = latest_only();
  readonly dossier_loads = latest_only();
  dossier_timer: ReturnType<typeof setTimeout> | undefined;
  record_agent_busy = false;

  // Rooms.
  get_chat_room(anchor: ChatAnchor = {}): ChatRoomManager {
    return chat.get_chat_room(this.self, anchor);
  }
  /**
   * Leads to the same room as a deeplink to this record, because both anchors give the same key.
   * The view must be loaded, since its id is read without a check.
   */
  get_chat_manager(record_id: number): ChatRoomManager {
    return this.get_chat_room({ kind: 'record', view_id: this.view.id, record_id });
  }
  get_live_context(): chat.LiveContext {
    return chat.get_live_context(this.self);
  }
  get_chat_scope(): ChatScope {
    return chat.get_chat_scope(this.self);
  }
  get_chat_scope_anchor(): ChatAnchor {
    return chat.get_chat_scope_anchor(this.self);
  }
  refresh_chat_unread(): Promise<void> {
    return chat.refresh_chat_unread(this.self);
  }
  set_record_chat_unread(record_id: number, unread: boolean): void {
    // A record that isn't loaded is skipped.
    this.self.get_record_by_id(record_id)?.set_chat_unread(unread);
  }
  @action toggle_chat(): void {
    // Passes `chat` while the chat is closed, and false while it is open.
    panels.open_right_panel(this.self, !this.chat_open && 'chat');
  }
  return_to_record(): void {
    this.self.open_knowledge('dossier');
  }
  open_chat_deeplink(state: SearchState): Promise<void> {
    return chat.open_chat_deeplink(this.self, state);
  }
  async open_chat_source({ room, message }: { room?: ViewId; message?: ViewId }): Promise<boolean> {
    // Without a room this returns false and opens nothing, whereas `open_record_chat` without a
    // room still opens the panel.
    return !!room && chat.open_record_chat(this.self, room, message);
  }
  open_record_chat(room: ViewId | null = null): Promise<boolean> {
    return chat.open_record_chat(this.self, room);
  }
  /**
   * The action groups the draft, the tab and the panel, so that observers don't react to a state
   * in between.
   */
  @action save_chat_message_to_timeline({ text, source }: { text?: string; source?: unknown }): boolean {
    return chat.save_to_timeline(this.self, text, source);
  }
  @action clear_knowledge_timeline_draft(): void {
    this.knowledge_timeline_draft = null;
  }

  // Agents.
  /** Creates an agent for the view's prompt and starts its session. Each call creates a new one. */
  get_agent_manager(): ScreenAgentManager {
    const manager = screen_services.make_screen_agent_manager!(this.self);
    // The promise is kept on the manager so that others can wait for the session. The manager
    // itself is returned at once, before the session has started.
    manager.session_ready = manager.start_session();
    in_background(manager.session_ready);
    return manager;
  }
  start_knowledge_agent(task: string, options: knowledge.AgentChoice = {}): Promise<boolean> {
    return knowledge.start_knowledge_agent(this.self, task, options);
  }
  @action leave_knowledge_agent(): void {
    // In any other mode this does nothing, so callers needn't check the mode first.
    if (this.knowledge_mode === 'agent') knowledge.restore_from_agent_mode(this.self);
  }
  @action end_knowledge_agent(): void {
    knowledge.end_knowledge_agent(this.self);
  }
  open_knowledge_record_agent(options: knowledge.AgentChoice = {}): Promise<boolean> {
    return knowledge.open_record_agent(this.self, options);
  }
  send_knowledge_record_agent(
    text: string,
    options: knowledge.AgentChoice = {},
  ): Promise<'sent' | 'busy' | false> {
    return knowledge.send_to_record_agent(this.self, text, options);
  }
  new_knowledge_record_session(): void {
    // Keeps the manager and starts another session on it. If no agent is open for the record,
    // nothing happens.
    this.knowledge_record_agent?.manager.start_new_session();
  }
  @action close_knowledge_record_agent(): void {
    knowledge.close_record_agent(this.self);
  }
  @action _set_record_agent_notice(notice: string | null): void {
    knowledge.set_notice(this.self, notice);
  }
  show_session_in_knowledge(
    session: AgentSessionRecord,
    target: { view_id: ViewId; record_id: number },
    wait: WorkflowWait | null,
  ): void {
    knowledge.show_workflow_session(this.self, session, target, wait);
  }

  // The dossier.
  refresh_dossier_flag(delay = 250): void {
    knowledge.refresh_dossier_flag(this.self, delay);
  }
  @action set_dossier_flag(flag: typeof this.dossier_flag): void {
    // Empty values such as null or undefined are stored as false, so readers meet one form of a
    // missing flag.
    this.dossier_flag = flag || false;
  }
  @action open_knowledge_deeplink(state: SearchState): boolean {
    return knowledge.open_knowledge_deeplink(this.self, state);
  }
  @action clear_knowledge_request(): void {
    this.knowledge_request = null;
  }
}
