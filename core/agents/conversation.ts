import { action, computed, observableRef } from 'mobx';
import type { AttachmentsHandler } from '../fields/attachments';
import type { Screen } from '../screens/screen/screen';
import type { Connection } from '../session/connection/connection';
import { begin_in_session } from '../session/session-owner';
import { SessionAttachmentHandler } from './attachments';
import { type Clock, real_clock } from './clock';
import { collectPlanRefs, PLAN_VIEW_KEY } from './sessions';
import type {
  ChatAttachment,
  ChatScope,
  ChatScreen,
  ConversationEntry,
  PlanPanel,
  PlanPlace,
  PlanRef,
  PlanSummary,
} from './types';
import { type UnsentStore, unsent_of } from './unsent/store';
import { type OwnMessage, type Written, with_own } from './unsent/written';
import { openPlanModal } from './view-links';

/** Nothing was sent: the composer must keep the text. */
export const refusal = { refused: true };

/** What conversations with agents and rooms have in common: a transcript with its files and plans. */
export abstract class Conversation {
  /**
   * The entries that the server has sent, and the user's new prompts to an agent. Lists and entries are never changed
   * in place, only replaced.
   */
  @observableRef accessor transcript: readonly ConversationEntry[] = [];
  @observableRef accessor attachments_panel: object | null = null;
  @observableRef accessor preview_attachment: ChatAttachment | null = null;
  @observableRef accessor plan_panel: PlanPanel | null = null;
  /** The screen that the conversation belongs to. */
  screen?: ChatScreen;
  clock: Clock = real_clock;
  /** Shared by all conversations of the signed-in person: a text that is typed in one view shows in the others. */
  readonly unsent_store: UnsentStore;
  private own_attachments: SessionAttachmentHandler | undefined;

  constructor(readonly connection: Connection) {
    begin_in_session(this);
    this.unsent_store = unsent_of(connection);
  }

  /** The key under which the device stores this conversation's draft and unsent messages. */
  protected abstract get unsent_key(): string;
  get unsent(): Written {
    return this.unsent_store.in_conversation(this.unsent_key);
  }
  @action discard_entry({ id }: ConversationEntry) {
    const own = this.unsent.failed(id);
    if (own) this.withdraw(own);
  }
  /** Removes a message of the user. Conversations with agents also have it in `transcript`. */
  @action withdraw(own: OwnMessage) {
    own.drop();
    const ids = new Set(own.entries.map(entry => entry.id));
    this.transcript = this.transcript.filter(entry => !ids.has(entry.id));
  }
  /** The transcript, with the user's messages that the server doesn't show yet. */
  @computed get entries(): readonly ConversationEntry[] {
    return with_own(this.transcript, this.unsent);
  }

  /** The plan and the plans that the server names for the whole conversation. */
  protected abstract get known_plan(): PlanPlace | null | undefined;
  protected abstract get known_plans(): readonly PlanSummary[] | null | undefined;

  get chat_scope(): ChatScope | null {
    return this.screen?.get_chat_scope?.() ?? null;
  }

  @computed get session_attachments(): ChatAttachment[] {
    const found = new Map<number, ChatAttachment>();
    for (const { content_type, attachment_id: id, attachment_name, mime_type } of this.entries) {
      if (content_type !== 'attachment' || id === null || id === undefined || found.has(id)) continue;
      found.set(id, { id, name: attachment_name ?? '', type: mime_type || '' });
    }
    return [...found.values()];
  }
  get attachment_handler(): AttachmentsHandler | SessionAttachmentHandler {
    if (this.screen?.attachment_handler) return this.screen.attachment_handler;
    const { fileHandler } = this.connection;
    this.own_attachments ??= new SessionAttachmentHandler(this.connection, { fileHandler });
    return this.own_attachments;
  }
  async download_attachment(id: number, name?: string): Promise<unknown> {
    return this.attachment_handler.download_attachment(id, name ?? '');
  }
  @action open_attachments_panel() {
    this.attachments_panel = {};
  }
  @action close_attachments_panel() {
    this.attachments_panel = null;
  }
  @action open_attachment(attachment: ChatAttachment) {
    this.preview_attachment = attachment;
  }
  @action close_attachment_preview() {
    this.preview_attachment = null;
  }

  /** The plan that the latest entry names, else the one that the server names for the whole conversation. */
  @computed get plan_ref(): { plan_id: number | string; plan_view_key: string } | null {
    const named = this.entries.findLast(entry => entry.plan_id) ?? this.known_plan;
    if (!named?.plan_id) return null;
    return { plan_id: named.plan_id, plan_view_key: named.plan_view_key || PLAN_VIEW_KEY };
  }
  @computed get plan_refs(): PlanRef[] {
    return collectPlanRefs(this.entries, this.known_plans);
  }
  @action open_plan_panel(plan_id: number | string, view_key?: string | null) {
    this.plan_panel = { plan_id, view_key: view_key || PLAN_VIEW_KEY };
  }
  @action close_plan_panel() {
    this.plan_panel = null;
  }
  /** Opens a plan in a dialog over the screen. Without a screen, sets `plan_panel` for the view to show it. */
  async open_plan_record(plan_id?: number | string | null, view_key?: string | null): Promise<unknown> {
    if (!plan_id) {
      console.warn('No plan to open');
      return undefined;
    }
    if (this.screen?.modal_childs) return this._open_plan_modal(plan_id, view_key);
    this.open_plan_panel(plan_id, view_key);
    return undefined;
  }
  _open_plan_modal(plan_id: number | string, view_key?: string | null): Promise<Screen | false | null> {
    const { screen, connection } = this;
    const onError = (message: string) => screen?.notifications?.addSnack({ message });
    return openPlanModal({ screen, connection, plan_id, view_key, onError });
  }
}
