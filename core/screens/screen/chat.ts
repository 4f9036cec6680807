/*
 * Connects a screen to its conversations: finds the room for an anchor, tells agents what the
 * screen shows, marks records with unread messages and opens chats in the right panel. Rooms are
 * kept in the screen's `chat_rooms` map, so two callers with the same anchor share one manager.
 * Scopes and commands about a single record start from `metadata_records`, which leaves out
 * records that the server doesn't know. Changes that may follow an await are wrapped in
 * `runInAction`, since an action around the caller has ended by then.
 */
import { runInAction } from 'mobx';
import type { ChatRoomManager } from '../../agents/rooms/manager';
import type { ChatAnchor, ChatScope } from '../../agents/types';
import { known_to_server } from '../../records/record-ids';
import { missing_in } from '../../session/connection/recovery';
import { Failure } from '../../session/requests/failures';
import { portions_of } from '../../session/requests/portions';
import { ask, is_id, list_of, or_empty } from '../../session/requests/reading';
import { screen_services } from '../services';
import type { SearchState, ViewId } from '../types';
import { open_right_panel } from './panels';
import type { Screen } from './screen';

const are_ids = or_empty(list_of(is_id));

/** Describes the current screen to agents that are mentioned in a message. */
export interface LiveContext {
  active_view: Screen['id'];
  model: string;
  current_search: SearchState;
  active_record: number | null;
  /**
   * Set for lists alone. An empty array means that nothing is selected there.
   */
  active_ids?: number[];
}

/** Text from a conversation that the user adds to the timeline of the record. */
export interface TimelineDraft {
  text: string;
  source: unknown;
  /**
   * Milliseconds since 1970, taken when the draft is saved.
   */
  at: number;
}

/**
 * Reduces an anchor to the key of its room. An anchor without a kind counts as one for a record,
 * so `{ record_id: 7 }` gives `record:7`, whatever its `view_id` is. Kinds other than record and
 * view share the key `standalone`.
 */
function anchor_key({ kind = 'record', record_id, view_id }: ChatAnchor): string {
  if (kind === 'record') return `record:${record_id}`;
  return kind === 'view' ? `view:${view_id}` : 'standalone';
}

/** Returns the chat room for an anchor. Each one is created once and lives as long as the screen. */
export function get_chat_room(screen: Screen, anchor: ChatAnchor): ChatRoomManager {
  const key = anchor_key(anchor);
  let room = screen.chat_rooms.get(key);
  // The factory must be registered in `screen_services` before the first call. The manager is
  // built with the anchor of that call; later anchors with the same key only look it up.
  if (!room) screen.chat_rooms.set(key, (room = screen_services.make_room_manager!(screen, anchor)));
  return room;
}

const record_anchor = (screen: Screen, record_id: number): ChatAnchor => ({
  kind: 'record',
  view_id: screen.view.id,
  record_id,
});

/**
 * The id of the active record is passed on as it is, even for a record that the server doesn't
 * know yet. `get_chat_scope` leaves such records out.
 */
export function get_live_context(screen: Screen): LiveContext {
  return {
    active_view: screen.id,
    model: screen.model,
    current_search: screen.search_state,
    active_record: screen.active_record ? screen.active_record.id : null,
    ...(screen.type === 'list' && { active_ids: (screen.selected_records ?? []).map(({ id }) => id) }),
  };
}

/**
 * Exactly one record gives a scope of kind `record`; none or several give `view`. With records 4
 * and 9 selected, the result is a `view` scope with `selected_ids` [4, 9] and a count of 2.
 */
export function get_chat_scope(screen: Screen): ChatScope {
  const records = screen.metadata_records;
  const selected_ids = records.map(({ id }) => id);
  const scope = {
    model: screen.model,
    view_id: screen.view?.id ?? null,
    selected_ids,
    selected_count: selected_ids.length,
  };
  const [record, second] = records;
  if (!record || second) return { ...scope, kind: 'view' };
  const record_name = String(record.get_value('rec_name') || `#${record.id}`);
  return { ...scope, kind: 'record', record_id: record.id, record_name };
}

export function get_chat_scope_anchor(screen: Screen): ChatAnchor {
  const { kind, model, record_id } = get_chat_scope(screen);
  const view_id = screen.view?.id;
  if (kind === 'record') return { kind, model, record_id, view_id };
  return { kind, model, view_id, domain: screen.current_search };
}

/** Marks the records that have unread messages. */
export async function refresh_chat_unread(screen: Screen): Promise<void> {
  // This is a function because the records are read again after each answer: the list may have
  // changed while the request ran.
  const loaded = () => screen.loaded_records.filter(({ id }) => known_to_server(id));
  const ids = loaded().map(({ id }) => id);
  const view_id = screen.view?.id;
  if (!screen.chat_enabled || !view_id || !ids.length) return;
  // Checked after each answer, so that an outdated refresh stops before it sets marks or asks for
  // the next portion.
  const is_latest = screen.unread_loads();
  // The portions are asked one after another and marked as their answers arrive. If a later one
  // fails, the marks of the earlier ones remain.
  for (const asked of portions_of(ids)) {
    const args = { view_id, record_ids: JSON.stringify(asked) };
    const again = missing_in(screen, 'unread', () => refresh_chat_unread(screen));
    const answer = await ask(screen.connection, '/chat/unread', args, are_ids, { again });
    if (answer instanceof Failure || !is_latest()) return; // The marks stay as they were.
    const unread = new Set(answer);
    const answered = new Set(asked);
    runInAction(() => {
      // Records that were loaded since the request were not asked about and keep their mark. If 4
      // and 9 were asked and the answer is [9], then 9 becomes unread and 4 read.
      for (const record of loaded())
        if (answered.has(record.id)) record.set_chat_unread(unread.has(record.id));
    });
  }
}

/** The id of the record that a search asks for, or 0. */
export function searched_record({ current_search }: SearchState): number {
  // Looks at the top level of the search only and takes the first match, so `[['id', '=', '12']]`
  // gives 12. A value that doesn't start with a number is parsed as NaN, which ends up as 0.
  const clause = (current_search ?? []).find(
    part => Array.isArray(part) && part[0] === 'id' && part[1] === '=',
  );
  return (clause && Number.parseInt(String(clause[2]), 10)) || 0;
}
export function activate_loaded(screen: Screen, record_id: number) {
  const record = screen.get_record_by_id(record_id);
  if (record && (!screen.active_record || screen.active_record.id !== record_id))
    screen.set_active_record(record);
}

export async function open_chat_deeplink(screen: Screen, state: SearchState): Promise<void> {
  const record_id = state.chat_session ? searched_record(state) : 0;
  if (!known_to_server(record_id)) return;
  activate_loaded(screen, record_id);
  const manager = get_chat_room(screen, record_anchor(screen, record_id));
  // The message is set first, so that it is in place when the switch to the session begins.
  if (state.chat_message) manager.set_focus_message(state.chat_message);
  manager.switch_session(state.chat_session ?? null);
  runInAction(() => open_right_panel(screen, 'chat'));
}

/** Opens the conversation about the current record, with a button that leads back to the record. */
export async function open_record_chat(
  screen: Screen,
  room: ViewId | null = null,
  message: ViewId | null = null,
): Promise<boolean> {
  const [record, second] = screen.metadata_records;
  if (!record || second || !screen.view) return false;
  // A given room takes the path of a deeplink, with a search made up for this record. Room 5 and
  // record 12 become session `5` and the clause `['id', '=', '12']`, from which `searched_record`
  // reads 12 again.
  if (room)
    await open_chat_deeplink(screen, {
      chat_session: String(room),
      chat_message: message === null || message === undefined ? null : String(message),
      current_search: [['id', '=', String(record.id)]],
    });
  else runInAction(() => open_right_panel(screen, 'chat'));
  runInAction(() => (screen.chat_back_to_record = true));
  return true;
}

/** Keeps the text of a message as a draft, which the record's timeline then picks up. */
export function save_to_timeline(screen: Screen, text: string | undefined, source: unknown): boolean {
  // Text of nothing but whitespace is refused, and an earlier draft then stays.
  const kept = String(text ?? '').trim();
  if (!kept) return false;
  // The draft is stored before the tab and the panel are opened, so that it is there when they
  // show.
  screen.knowledge_timeline_draft = { text: kept, source: source ?? null, at: Date.now() };
  screen.set_record_tab('dossier');
  screen.open_knowledge('dossier');
  return true;
}
