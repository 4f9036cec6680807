import { action, computed, observable, observableRef, runInAction } from 'mobx';
import type { PickedFile } from '../../fields/types';
import type { LiveContext } from '../../screens/screen/chat';
import type { Missing } from '../../session/connection/recovery';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost, plain_answer, tell_failure } from '../../session/requests/failures';
import { latest_only } from '../../session/requests/latest';
import { ask, is_done } from '../../session/requests/reading';
import { type WriteMethod, type WriteOptions, write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { upload_attachment } from '../attachments';
import { Conversation, refusal } from '../conversation';
import { client_id, merge_messages } from '../entries';
import { is_room, is_rooms, read_rooms } from '../reading';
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
import { OwnMessage } from '../unsent/written';
import { handleViewLinkAction, tell_dead_action } from '../view-links';
import { ChatEventBus, path_of, room_path } from './event-bus';
import { place_in_inbox, tell_removal } from './membership';
import { buildMentions, with_answers } from './mentions';
import type { RoomMessage } from './outbox';
import {
  as_colleague,
  is_from_others,
  own_name,
  search_mentions,
  search_users,
  tell_colleagues,
} from './people';
import { answer_question, decide } from './replies';
import { Seen } from './seen';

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

interface SendOptions {
  mentions?: ComposerSubmitOptions['mentions'];
  attachment_ids?: number[] | null;
}

const may_mention_agents = (mentions: SendOptions['mentions']) =>
  !!(mentions?.agents.length || mentions?.typed?.length);

/**
 * Conversations between people: the rooms of a record or a view, or a user's inbox. One room is active at a time. Its
 * owner calls `load_sessions()` or `load_inbox()` when the view opens and `dispose()` when it closes.
 */
export class ChatRoomManager extends Conversation implements ChatController {
  readonly anchor: ChatAnchor;
  readonly view_id: ChatAnchor['view_id'];
  readonly record_id: ChatAnchor['record_id'];
  @observableRef accessor sessions: readonly ChatRoomSession[] = [];
  @observable accessor active_session_uuid: string | null = null;
  /** A message is being sent. */
  @observable accessor loading = false;
  @observable accessor loading_sessions = false;
  @observable accessor load_failed = false;
  /** A room is being created. */
  @observable accessor creating = false;
  /** The user has begun a new conversation beside the existing rooms. Its first message creates the room. */
  @observable accessor is_new_chat = false;
  /** The open room's messages are being read for the first time. */
  @observable accessor loading_session = false;
  @observable accessor focus_message_id: number | null = null;
  @observableRef accessor room_plan_ref: PlanPlace | null = null;
  @observableRef accessor room_plan_refs: readonly PlanSummary[] = [];
  event_bus: ChatEventBus | null = null;
  /** Whether the inbox lists its archived rooms; null for the rooms of a record or view. */
  _inbox_archived: boolean | null = null;
  private closed = false;
  private rooms_read = false;
  private posts = 0;
  private new_room: Promise<ChatRoomSession | Failure> | undefined;
  private first_room: Promise<string | undefined> | undefined;
  private readonly loads = latest_only();
  private readonly seen = new Seen(this);
  /** Authors in the open room for whom its participants were already read again. */
  private readonly met = new Set<string>();

  constructor(screen: ChatScreen, { anchor }: { anchor?: ChatAnchor } = {}) {
    super(screen.connection);
    this.screen = screen;
    this.anchor = anchor ?? { kind: 'record' };
    this.view_id = this.anchor.view_id;
    this.record_id = this.anchor.record_id;
  }

  /** Stops polling. The rooms and the transcript stay; loading the rooms again continues from there. */
  dispose() {
    this.closed = true;
    // The next time, show the existing conversation, unless the user has written something for the new one.
    if (this.unsent.is_empty) this.is_new_chat = false;
    this.loads();
    this.set_loading_sessions(false);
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

  // State.
  @action set_focus_message(id: string | number) {
    const number = Number.parseInt(String(id), 10);
    this.focus_message_id = number > 0 ? number : null;
  }
  @action clear_focus_message() {
    this.focus_message_id = null;
  }
  @action set_loading(loading: boolean) {
    this.loading = loading;
  }
  /** Counts the messages that are being sent. */
  private posting(change: 1 | -1) {
    this.posts += change;
    this.set_loading(this.posts > 0);
  }
  @action set_loading_sessions(loading: boolean) {
    this.loading_sessions = loading;
  }
  @action set_sessions(sessions: readonly ChatRoomSession[]) {
    this.sessions = sessions;
  }
  @action prepend_session(room: ChatRoomSession) {
    this.sessions = [room, ...this.sessions.filter(({ uuid }) => uuid !== room.uuid)];
  }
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
    if (!uuid) this.load_failed = !this.rooms_read;
    this.transcript = [];
    this.room_plan_ref = null;
    this.room_plan_refs = [];
  }
  @action mark_session_read_local(uuid: string) {
    this.sessions = this.sessions.map(room => (room.uuid === uuid ? { ...room, unread: false } : room));
    this.sync_record_unread();
  }
  @action merge_messages(messages: readonly ConversationEntry[]) {
    this.transcript = merge_messages(this.transcript, messages);
    this.unsent.arrived(messages);
  }
  /** Called after each poll of the open room. */
  @action _on_poll(failure?: Failure) {
    this.loading_session = false;
    this.load_failed = !!failure;
    if (!failure) {
      this.seen.settle();
      // The server can be reached, so waiting messages go out now.
      this.unsent_store.go_on();
    } else if (failure.kind === 'refused') in_background(this.look_for_room());
    else in_background(this.connection.server_search.check_now());
  }
  _on_messages(messages: readonly ConversationEntry[]) {
    this.merge_messages(messages);
    if (messages.some(message => is_from_others(message, this.connection))) this.seen.arrived();
    if (!this.loading_session) this.meet(messages);
  }
  /**
   * An author who isn't a participant may have joined since the rooms were read. Reads them again, once for each name.
   */
  private meet(messages: readonly ConversationEntry[]) {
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
  /** Called by the view: whether the newest message is on the screen. Without a view, all messages count as read. */
  @action set_at_newest(at_newest: boolean) {
    this.seen.follow(at_newest);
  }
  get has_unseen(): boolean {
    return this.seen.has_unseen;
  }
  @action _on_plan_ref(plan?: PlanPlace | null) {
    this.room_plan_ref = plan || null;
  }
  @action _on_plan_refs(plans?: readonly PlanSummary[]) {
    this.room_plan_refs = Array.isArray(plans) ? plans : [];
  }
  /** Clears the record's unread mark when no room has unread messages. The screen itself sets the mark. */
  private sync_record_unread() {
    if (this.anchor_kind !== 'record' || !this.record_id || this.sessions.some(({ unread }) => unread))
      return;
    this.screen?.set_record_chat_unread?.(this.record_id, false);
  }

  private write(method: WriteMethod, path: string, body: RequestArgs = {}, options?: WriteOptions) {
    return write(this, method, path, body, is_done, options);
  }

  // Rooms.
  private get list_params(): RequestArgs {
    const { anchor_kind: anchor, view_id, record_id } = this;
    if (anchor === 'record') return { anchor, view_id, record_ids: JSON.stringify([record_id]) };
    return anchor === 'view' ? { anchor, view_id } : { anchor };
  }
  private create_body(name: string | null, participant_ids?: number[]): RequestArgs {
    const { anchor_kind, view_id, record_id } = this;
    const { model, domain } = this.anchor;
    const body = { anchor: anchor_kind, name };
    if (anchor_kind === 'view')
      return { ...body, view_id, ...(model && { model }), ...(domain && { domain }) };
    if (anchor_kind === 'standalone') return { ...body, ...(participant_ids && { participant_ids }) };
    return { ...body, view_id, record_id };
  }

  /** If the read fails, the list stays as it was and `load_failed` is set. */
  private async read_list(
    path: string,
    args: RequestArgs,
    take: (rooms: readonly ChatRoomSession[]) => void,
  ): Promise<readonly ChatRoomSession[]> {
    this.closed = false;
    const is_current = this.loads();
    this.set_loading_sessions(true);
    const again = { wanted: () => is_current() && !this.closed, read: () => this._reload_sessions() };
    const rooms = await ask(this.connection, path, args, is_rooms, { again });
    if (is_current())
      runInAction(() => {
        this.loading_sessions = false;
        // With a room open, `load_failed` is about its messages, and its polls set it.
        if (!this.event_bus) this.load_failed = rooms instanceof Failure;
        if (!(rooms instanceof Failure)) take(read_rooms(rooms));
        if (!this.active_session_uuid) this.loading_session = false;
      });
    return this.sessions;
  }

  /** Reads the rooms of the record or view, and opens the first one unless another is open. */
  load_sessions(): Promise<readonly ChatRoomSession[]> {
    if (!this.active_session_uuid && !this.rooms_read) this.loading_session = true;
    return this.read_list('/chat/rooms', this.list_params, rooms => {
      this.rooms_read = true;
      // An empty list doesn't prove that the open room is gone. It closes only if its messages can't be read either.
      if (!rooms.length && this.active_session && !this.load_failed) return this.resume();
      const active = rooms.find(({ uuid }) => uuid === this.active_session_uuid);
      const is_gone = !!this.active_session && !active;
      const written = this.unsent;
      this.sessions = rooms;
      this.sync_record_unread();
      if (is_gone || (rooms.length && !(active && this.event_bus) && !this.is_new_chat))
        this.activate((active ?? rooms[0])?.uuid ?? null);
      if (!is_gone) return;
      tell_removal(this.connection);
      this.unsent.inherit(written);
    });
  }

  /** Reads the user's rooms, and opens none. An open room stays open, unless the user was removed from it. */
  load_inbox(archived = false): Promise<readonly ChatRoomSession[]> {
    this._inbox_archived = !!archived;
    return this.read_list('/chat/inbox', { archived: archived ? 1 : 0 }, rooms => {
      // An empty list doesn't prove that the user has left the open room. The next poll of its messages tells.
      const has_left =
        this.active_session &&
        rooms.length > 0 &&
        !rooms.some(({ uuid }) => uuid === this.active_session_uuid);
      this.sessions = rooms;
      this.rooms_read = true;
      if (has_left) in_background(this.look_for_room());
    });
  }
  /**
   * The open room can't be read or is missing in the list. Another device may have archived it, or the user was removed
   * from it.
   */
  private async look_for_room(): Promise<void> {
    const { active_session_uuid: room, connection } = this;
    if (this.anchor_kind !== 'standalone') await this.load_sessions();
    else if (
      room &&
      (await place_in_inbox(connection, room)) === 'none' &&
      room === this.active_session_uuid
    ) {
      tell_removal(connection);
      this.activate(null);
      // The list still shows the room, and `load_failed` is still about its messages.
      await this.load_inbox(!!this._inbox_archived);
    }
  }
  _reload_sessions(): Promise<readonly ChatRoomSession[]> {
    return this._inbox_archived === null ? this.load_sessions() : this.load_inbox(this._inbox_archived);
  }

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
    this.closed = false;
    this.activate(uuid);
  }
  private activate(uuid: string | null) {
    this.stop_following();
    this.met.clear();
    runInAction(() => {
      this.set_active(uuid);
      this.seen.opened(uuid);
    });
    if (uuid && !this.closed) this.event_bus = new ChatEventBus(this, uuid);
  }
  /** Begins a conversation beside the existing ones. Colleagues see it once it has a message. */
  @action begin_chat() {
    const draft = this.active_session_uuid ? undefined : this.unsent;
    this.activate(null);
    this.is_new_chat = true;
    if (draft) this.unsent.take_over(draft);
  }
  async mark_read(): Promise<void> {
    const uuid = this.active_session_uuid;
    if (uuid) await this.seen.tell(uuid);
  }

  async create_session(
    name: string | null = null,
    options: { participant_ids?: number[] } = {},
  ): Promise<unknown> {
    return plain_answer(await this.one_room(name, options.participant_ids));
  }
  /** Creates a single room, even if the user presses twice or writes a message while it is being created. */
  private one_room(name: string | null = null, participant_ids?: number[]) {
    this.new_room ??= this.make_room(name, participant_ids).finally(() => {
      this.new_room = undefined;
    });
    return this.new_room;
  }
  private async make_room(name: string | null, participant_ids?: number[]) {
    const body = this.create_body(name, participant_ids);
    const known = this.rooms_read && !this._inbox_archived ? this.sessions : undefined;
    const opened = this.active_session_uuid;
    runInAction(() => (this.creating = true));
    const answer = await write(this, 'POST', '/chat/rooms', body, is_room, { if_lost: 'caller' });
    const room = is_lost(answer) ? ((await this.find_made(name, known)) ?? answer) : answer;
    runInAction(() => (this.creating = false));
    if (room instanceof Failure) return room;
    // Drop the answer to an earlier request for the list: this room may be missing in it.
    this.loads();
    this.set_loading_sessions(false);
    this.prepend_session(room);
    // On a slow line, the user may have opened another room meanwhile.
    if (this.active_session_uuid !== opened) return room;
    const draft = this.is_new_chat ? this.unsent : undefined;
    this.activate(room.uuid);
    if (draft) this.unsent.take_over(draft);
    return room;
  }
  /** After a lost answer, looks in the list for the new room: one with this name that wasn't there before. */
  private async find_made(name: string | null, known?: readonly ChatRoomSession[]) {
    const [path, args] =
      this._inbox_archived === null ? ['/chat/rooms', this.list_params] : ['/chat/inbox', { archived: 0 }];
    const rooms = known && (await ask(this.connection, path, args, is_rooms));
    const is_read = rooms && !(rooms instanceof Failure);
    const is_new = ({ uuid }: ChatRoomSession) => !known?.some(room => room.uuid === uuid);
    const made =
      is_read && read_rooms(rooms).find(room => is_new(room) && (room.name ?? '') === (name ?? ''));
    if (made) return made;
    if (!is_read) this.rooms_read = false;
    tell_failure(this, is_read ? 'repeat' : 'uncertain');
    return undefined;
  }

  /** Reads the list again after a write, even a failed one: the server may have done it though the answer was lost. */
  private async reload_after(answer: unknown): Promise<unknown> {
    if (!this.closed) await this._reload_sessions();
    return plain_answer(answer);
  }
  async rename_session(uuid: string, name: string): Promise<unknown> {
    return this.reload_after(await this.write('PATCH', path_of(uuid), { name }));
  }
  async delete_session(uuid: string): Promise<unknown> {
    const answer = await this.write('DELETE', path_of(uuid));
    if (!(answer instanceof Failure)) {
      this.unsent_store.in_conversation(room_key(uuid)).discard();
      if (uuid === this.active_session_uuid) this.activate(null);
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
      const place = await place_in_inbox(this.connection, uuid);
      if (place === (archived ? 'archived' : 'active')) answer = { done: true };
      else tell_failure(this, 'repeat');
    }
    this._inbox_archived = tab;
    if (!(answer instanceof Failure) && archived && uuid === this.active_session_uuid) this.activate(null);
    return this.reload_after(answer);
  }

  // Messages.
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
  async send(text: string, { mentions = null, attachment_ids }: SendOptions = {}): Promise<unknown> {
    const content = text.trim();
    if (!content) return undefined;
    const id = client_id('cmsg');
    const timestamp = new Date().toISOString();
    const context = may_mention_agents(mentions) ? this._live_context() : null;
    const in_room = this.active_session?.participants?.map(user => user.id);
    const body = {
      content,
      client_msg_id: id,
      mentions: mentions?.typed && in_room ? { ...mentions, in_room } : mentions,
      ...(attachment_ids?.length && { attachment_ids }),
      ...(context && { context }),
    };
    const entry = { id, db_id: null, kind: 'human', role: 'user', content, content_type: 'text' };
    // Takes the author's name from the user's earlier messages, if there are any, so that the view groups them
    // together.
    const earlier = this.entries.findLast(({ role }) => role === 'user');
    const author_name = earlier ? earlier.author_name : own_name(this.connection);
    const echo = { ...entry, ...(author_name && { author_name }), timestamp, cursor_ts: timestamp };
    const message = new OwnMessage<RequestArgs>(id, body, [echo], this.event_bus?.last_since);
    this.unsent.add(message);
    const answer = await this.deliver(message);
    if (answer === refusal) message.drop();
    return answer;
  }
  async resend_entry({ id }: ConversationEntry): Promise<unknown> {
    const message = this.unsent.failed(id);
    if (!message) return undefined;
    const answer = await this.deliver(message as RoomMessage);
    if (answer === refusal) runInAction(() => (message.status = 'failed'));
    return answer;
  }
  private async deliver(message: RoomMessage): Promise<unknown> {
    runInAction(() => (message.status = 'sending'));
    this.posting(1);
    try {
      const room = await this.room_for_message();
      if (!room || is_session_over(this)) return refusal;
      this.unsent_store.in_conversation(room_key(room)).add(message);
      const answer = await this.unsent_store.outbox.send(room, message, this.clock);
      const { mentions, attachment_ids } = message.body as SendOptions;
      if ((may_mention_agents(mentions) || attachment_ids?.length) && this.active_session_uuid === room)
        await this.event_bus?.flush();
      return answer;
    } finally {
      this.posting(-1);
    }
  }

  private async room_for_message(): Promise<string | undefined> {
    if (this.active_session_uuid) return this.active_session_uuid;
    this.first_room ??= this.find_or_make_room().finally(() => {
      this.first_room = undefined;
    });
    return this.first_room;
  }
  /** Reads the rooms once more before creating one: a colleague may have created a room for the same record or view. */
  private async find_or_make_room(): Promise<string | undefined> {
    if (this.anchor_kind !== 'standalone' && !this.new_room && !this.is_new_chat) {
      const answer = await ask(this.connection, '/chat/rooms', this.list_params, is_rooms);
      if (answer instanceof Failure) {
        runInAction(() => (this.load_failed = true));
        tell_failure(this, 'unreachable');
        return undefined;
      }
      const [found] = (this.sessions = read_rooms(answer));
      this.rooms_read = true;
      if (found && !this.active_session_uuid) {
        // Drop the answer to an earlier request for the list: this room may be missing in it.
        this.loads();
        this.set_loading_sessions(false);
        this.activate(found.uuid);
      }
      if (this.active_session_uuid) return this.active_session_uuid;
    }
    const room = await this.one_room();
    return room instanceof Failure ? undefined : room.uuid;
  }

  async upload_prompt_attachment(file: PickedFile | File): Promise<ChatAttachment> {
    const room = await this.room_for_message();
    if (!room) throw new Error('Upload failed: no room');
    return upload_attachment(this, `${room_path(room)}/attachments`, file);
  }

  /** Describes what the screen shows, for agents that a message mentions. */
  _live_context(): Partial<LiveContext> | null {
    let context: Partial<LiveContext> | null = null;
    try {
      context = this.screen?.get_live_context?.() ?? null;
    } catch {
      // Send the message without its context.
    }
    const is_about_record = this.anchor_kind === 'record' && this.record_id;
    return is_about_record ? { ...context, active_record: this.record_id } : context;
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
