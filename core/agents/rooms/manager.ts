import { action, computed, observable, observableRef, runInAction } from 'mobx';
import type { PickedFile } from '../../fields/types';
import type { LiveContext } from '../../screens/screen/chat';
import type { Missing } from '../../session/connection/recovery';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost, plain_answer, tell_failure } from '../../session/requests/failures';
import { latest_only } from '../../session/requests/latest';
import { is_done } from '../../session/requests/reading';
import { type WriteMethod, type WriteOptions, write } from '../../session/requests/writing';
import type { RequestArgs } from '../../session/types';
import { upload_attachment } from '../attachments';
import { Conversation } from '../conversation';
import { merge_messages } from '../entries';
import type {
  ChatAnchor,
  ChatAttachment,
  ChatCapabilities,
  ChatController,
  ChatEntryClick,
  ChatRoomSession,
  ChatScreen,
  ChatUser,
  ComposerSubmitOptions,
  ConversationEntry,
  MentionSuggestion,
  PlanPlace,
  PlanSummary,
} from '../types';
import { new_key, room_key } from '../unsent/keys';
import { handleViewLinkAction, tell_dead_action } from '../view-links';
import { ChatEventBus, path_of, room_path } from './event-bus';
import { is_archived, look_for_room } from './membership';
import { buildMentions, with_answers } from './mentions';
import { create_room, room_for_message } from './new-room';
import { as_colleague, is_from_others, search_mentions, search_users, tell_colleagues } from './people';
import { answer_question, decide } from './replies';
import * as lists from './room-list';
import { Seen } from './seen';
import { live_context, resend_message, type SendOptions, send_message } from './sending';

const capabilities: ChatCapabilities = {
  mentions: true,
  sessionsRail: true,
  composeAttachments: true,
  sessionAttachments: true,
  teamPicker: false,
  levelPicker: false,
  planMode: false,
  plans: true,
  cancel: false,
  hitl: true,
  clear: false,
};

/**
 * Conversations between people: the rooms of a record or a view, or a user's inbox. One room is open at a time. The
 * owner calls `load_sessions()` or `load_inbox()` when the view opens and `dispose()` when it closes.
 *
 * The server calls a room a session, and so do many members. This class holds the state, and the files beside it do the
 * work: `room-list.ts` reads the rooms, `new-room.ts` creates one, `event-bus.ts` polls the open one, `sending.ts` and
 * `outbox.ts` send messages, `replies.ts` answers agents, and `seen.ts` tells the server what the user has read.
 */
export class ChatRoomManager extends Conversation implements ChatController {
  readonly anchor: ChatAnchor;
  readonly view_id: ChatAnchor['view_id'];
  readonly record_id: ChatAnchor['record_id'];

  // The list of rooms.
  @observableRef accessor sessions: readonly ChatRoomSession[] = [];
  @observable accessor loading_sessions = false;
  /** Whether the inbox lists its archived rooms; null for the rooms of a record or view. */
  _inbox_archived: boolean | null = null;
  /** The list was read at least once. */
  _knows_rooms = false;
  readonly _list_reads = latest_only();

  // The open room.
  @observable accessor active_session_uuid: string | null = null;
  /** The open room's messages are being read for the first time. */
  @observable accessor loading_session = false;
  /** The latest read of the open room's messages has failed. Without an open room, that of the list. */
  @observable accessor load_failed = false;
  @observable accessor focus_message_id: number | null = null;
  @observableRef accessor room_plan_ref: PlanPlace | null = null;
  @observableRef accessor room_plan_refs: readonly PlanSummary[] = [];
  /** Polls the open room. Null while the view is closed. */
  event_bus: ChatEventBus | null = null;
  private readonly seen = new Seen(this);
  /** Authors in the open room for whom its participants were already read again. */
  private readonly met = new Set<string>();
  /** A message is being sent. */
  @observable accessor loading = false;
  private sending = 0;
  /** Set by `dispose`: nothing polls until a room is opened or the list is read again. */
  _closed = false;

  // A new room.
  /** The user has begun a new conversation beside the existing rooms. Its first message creates the room. */
  @observable accessor is_new_chat = false;
  /** A room is being created. */
  @observable accessor creating = false;
  _new_room: Promise<ChatRoomSession | Failure> | undefined;
  /** The search for a room for the first message, which may create one. */
  _first_room: Promise<string | undefined> | undefined;

  constructor(screen: ChatScreen, { anchor }: { anchor?: ChatAnchor } = {}) {
    super(screen.connection);
    this.screen = screen;
    this.anchor = anchor ?? { kind: 'record' };
    this.view_id = this.anchor.view_id;
    this.record_id = this.anchor.record_id;
  }

  /** Stops polling. The rooms and the transcript stay; loading the rooms again continues from there. */
  dispose() {
    this._closed = true;
    // The next time, show the existing conversation, unless the user has written something for the new one.
    if (this.unsent.is_empty) this.is_new_chat = false;
    this._drop_list_reads();
    this.stop_following();
  }
  private stop_following() {
    this.event_bus?.disconnect();
    this.event_bus = null;
  }

  get anchor_kind(): string {
    return this.anchor.kind || 'record';
  }
  @computed get active_session(): ChatRoomSession | null {
    return this.sessions.find(({ uuid }) => uuid === this.active_session_uuid) ?? null;
  }
  @computed override get entries(): readonly ConversationEntry[] {
    const entries = with_answers(super.entries);
    const is_colleague = tell_colleagues(entries, this.active_session?.participants, this.connection);
    return entries.map(entry => (is_colleague(entry) ? as_colleague(entry) : entry));
  }
  get capabilities(): ChatCapabilities {
    return capabilities;
  }
  protected get unsent_key() {
    const { active_session_uuid: room, anchor_kind, view_id, record_id } = this;
    const kind = this.is_new_chat ? 'chat' : 'room';
    return room ? room_key(room) : new_key(`${kind} ${anchor_kind} ${view_id} ${record_id}`);
  }
  protected get known_plan() {
    return this.room_plan_ref;
  }
  protected get known_plans() {
    return this.room_plan_refs;
  }

  // The list of rooms.
  @action set_loading_sessions(loading: boolean) {
    this.loading_sessions = loading;
  }
  @action set_sessions(sessions: readonly ChatRoomSession[]) {
    this.sessions = sessions;
  }
  @action prepend_session(room: ChatRoomSession) {
    this.sessions = [room, ...this.sessions.filter(({ uuid }) => uuid !== room.uuid)];
  }
  /** Reads the rooms of the record or view, and opens the first one unless another is open. */
  load_sessions(): Promise<readonly ChatRoomSession[]> {
    return lists.load_sessions(this);
  }
  /** Reads the user's rooms, and opens none. */
  load_inbox(archived = false): Promise<readonly ChatRoomSession[]> {
    return lists.load_inbox(this, !!archived);
  }
  /** Reads the list again that was read last. */
  _reload_sessions(): Promise<readonly ChatRoomSession[]> {
    return this._inbox_archived === null ? this.load_sessions() : this.load_inbox(this._inbox_archived);
  }
  /** Ignores the answers to earlier requests for the list: a new room may be missing in them. */
  _drop_list_reads() {
    this._list_reads();
    this.set_loading_sessions(false);
  }
  /** Clears the record's unread mark when no room has unread messages. The screen itself sets the mark. */
  _sync_record_unread() {
    if (this.anchor_kind !== 'record' || !this.record_id || this.sessions.some(({ unread }) => unread))
      return;
    this.screen?.set_record_chat_unread?.(this.record_id, false);
  }

  // The open room.
  /** Follows the open room again after `dispose()`. */
  resume() {
    if (this.active_session_uuid && !this.event_bus) this.switch_session(this.active_session_uuid);
  }
  /** Tries again after a failed read. */
  async read_again(): Promise<void> {
    if (this.event_bus) await this.event_bus.flush();
    else await this._reload_sessions();
  }
  switch_session(uuid: string | null) {
    this._closed = false;
    this._activate(uuid);
  }
  /** Opens a room, or closes the open one. Doesn't poll if the view has closed. */
  _activate(uuid: string | null) {
    this.stop_following();
    this.met.clear();
    runInAction(() => {
      this.set_active(uuid);
      this.seen.opened(uuid);
    });
    if (uuid && !this._closed) this.event_bus = new ChatEventBus(this, uuid);
  }
  /**
   * Shows another room, which has not been read yet. Without a room, the user may have begun a text about the record or
   * view: it goes along.
   */
  @action set_active(uuid: string | null) {
    // If the room is already open, its transcript stays while it is read again.
    if (uuid === this.active_session_uuid) return;
    const written = this.unsent;
    const has_begun = !this.active_session_uuid && !this.is_new_chat && this.anchor_kind !== 'standalone';
    this.active_session_uuid = uuid;
    this.is_new_chat = false;
    if (has_begun) this.unsent.take_over(written);
    this.loading_session = !!uuid;
    // `load_failed` was about the messages of the open room. Without one, it is about the list of rooms.
    if (!uuid) this.load_failed = !this._knows_rooms;
    this.transcript = [];
    this.room_plan_ref = null;
    this.room_plan_refs = [];
  }
  /** Called after each poll of the open room. */
  @action _on_poll(failure?: Failure) {
    this.loading_session = false;
    this.load_failed = !!failure;
    if (!failure) {
      this.seen.settle();
      // The server can be reached, so waiting messages go out now.
      this.unsent_store.go_on();
    } else if (failure.kind === 'refused') in_background(look_for_room(this));
    else in_background(this.connection.server_search.check_now());
  }
  _on_messages(messages: readonly ConversationEntry[]) {
    this.merge_messages(messages);
    if (messages.some(message => is_from_others(message, this.connection))) this.seen.arrived();
    if (!this.loading_session) this.look_for_newcomers(messages);
  }
  /**
   * An author who isn't a participant may have joined since the rooms were read. Reads them again, once for each name.
   */
  private look_for_newcomers(messages: readonly ConversationEntry[]) {
    const { active_session, met } = this;
    const names = messages.flatMap(
      ({ kind = 'human', author_name }) => (kind === 'human' && author_name) || [],
    );
    const is_new = (name: string) =>
      !met.has(name) && !active_session?.participants?.some(user => user.name === name);
    const newcomers = names.filter(is_new);
    if (!active_session || !newcomers.length) return;
    for (const name of newcomers) met.add(name);
    in_background(this._reload_sessions());
  }
  @action merge_messages(messages: readonly ConversationEntry[]) {
    this.transcript = merge_messages(this.transcript, messages);
    this.unsent.arrived(messages);
  }
  @action _on_plan_ref(plan?: PlanPlace | null) {
    this.room_plan_ref = plan || null;
  }
  @action _on_plan_refs(plans?: readonly PlanSummary[]) {
    this.room_plan_refs = Array.isArray(plans) ? plans : [];
  }
  /** Called by the view: whether the newest message is on the screen. Without a view, all messages count as read. */
  @action set_at_newest(at_newest: boolean) {
    this.seen.follow(at_newest);
  }
  get has_unseen(): boolean {
    return this.seen.has_unseen;
  }
  @action mark_session_read_local(uuid: string) {
    this.sessions = this.sessions.map(room => (room.uuid === uuid ? { ...room, unread: false } : room));
    this._sync_record_unread();
  }
  async mark_read(): Promise<void> {
    const uuid = this.active_session_uuid;
    if (uuid) await this.seen.tell(uuid);
  }

  @action set_focus_message(id: string | number) {
    const number = Number.parseInt(String(id), 10);
    this.focus_message_id = number > 0 ? number : null;
  }
  @action clear_focus_message() {
    this.focus_message_id = null;
  }

  // New rooms, and changes to rooms.
  /** Begins a conversation beside the existing ones. Colleagues see it once it has a message. */
  @action begin_chat() {
    const draft = this.active_session_uuid ? undefined : this.unsent;
    this._activate(null);
    this.is_new_chat = true;
    if (draft) this.unsent.take_over(draft);
  }
  async create_session(
    name: string | null = null,
    options: { participant_ids?: number[] } = {},
  ): Promise<unknown> {
    return plain_answer(await create_room(this, name, options.participant_ids));
  }
  private write(method: WriteMethod, path: string, body: RequestArgs = {}, options?: WriteOptions) {
    return write(this, method, path, body, is_done, options);
  }

  /** Reads the list again after a write, even a failed one: the server may have done it though the answer was lost. */
  private async reload_after(answer: unknown): Promise<unknown> {
    if (!this._closed) await this._reload_sessions();
    return plain_answer(answer);
  }
  async rename_session(uuid: string, name: string): Promise<unknown> {
    return this.reload_after(await this.write('PATCH', path_of(uuid), { name }));
  }
  async delete_session(uuid: string): Promise<unknown> {
    const answer = await this.write('DELETE', path_of(uuid));
    if (!(answer instanceof Failure)) {
      this.unsent_store.in_conversation(room_key(uuid)).discard();
      if (uuid === this.active_session_uuid) this._activate(null);
    }
    return this.reload_after(answer);
  }
  async manage_participants(
    uuid: string,
    { add = [], remove = [] }: { add?: number[]; remove?: number[] },
  ): Promise<unknown> {
    return this.reload_after(await this.write('POST', `${room_path(uuid)}/participants`, { add, remove }));
  }
  async archive_session(uuid: string, archived = true, tab = false): Promise<unknown> {
    let answer = await this.write('POST', `${path_of(uuid)}/archive`, { archived }, { if_lost: 'caller' });
    if (is_lost(answer)) {
      if (await is_archived(this.connection, uuid, archived)) answer = { done: true };
      else tell_failure(this, 'repeat');
    }
    this._inbox_archived = tab;
    if (!(answer instanceof Failure) && archived && uuid === this.active_session_uuid) this._activate(null);
    return this.reload_after(answer);
  }

  // Messages.
  @action set_loading(loading: boolean) {
    this.loading = loading;
  }
  /** Counts the messages that are being sent. */
  _count_sending(change: 1 | -1) {
    this.sending += change;
    this.set_loading(this.sending > 0);
  }
  /** Without `mentions`, the room looks for the names that stand in the text. */
  submit(
    text: string,
    { mentions = buildMentions(text, []), attachment_ids }: ComposerSubmitOptions = {},
  ): Promise<unknown> {
    return this.send(text, { mentions, attachment_ids });
  }

  /**
   * Gives the stored message or the failure. After a failure, the app sends the message again by itself or offers it to
   * the user.
   */
  send(text: string, options: SendOptions = {}): Promise<unknown> {
    return send_message(this, text, options);
  }
  resend_entry({ id }: ConversationEntry): Promise<unknown> {
    return resend_message(this, id);
  }
  async upload_prompt_attachment(file: PickedFile | File): Promise<ChatAttachment> {
    const room = await room_for_message(this);
    if (!room) throw new Error('Upload failed: no room');
    return upload_attachment(this, `${room_path(room)}/attachments`, file);
  }
  _live_context(): Partial<LiveContext> | null {
    return live_context(this);
  }

  search_users(query: string, again?: Missing): Promise<ChatUser[]> {
    return search_users(this.connection, query, again);
  }
  search_mentions(query: string): Promise<MentionSuggestion[]> {
    return search_mentions(this.connection, query);
  }

  /**
   * Handles a press on an entry. If a decision about a plan was not delivered, the answer is falsy or has an `error`.
   */
  async on_entry_click(click?: ChatEntryClick | null): Promise<unknown> {
    if (!click) return undefined;
    if (click.content_type === 'attachment')
      return this.download_attachment(click.attachment_id!, click.attachment_name);
    if (click.content_type === 'view_link') return handleViewLinkAction(this, click);
    if (click.hitl_action === 'open_plan') return this.open_plan_record(click.plan_id, click.plan_view_key);
    if (click.content_type === 'hitl_question') return answer_question(this, click);
    if (click.content_type === 'user_action') return tell_dead_action(this.connection);
    return click.content_type === 'hitl_approval' ? decide(this, click) : undefined;
  }
}

/** The rooms of one record. */
export class RecordChatManager extends ChatRoomManager {
  constructor(
    screen: ChatScreen,
    { view_id, record_id }: { view_id: ChatAnchor['view_id']; record_id: number },
  ) {
    super(screen, { anchor: { kind: 'record', view_id, record_id } });
  }
}
