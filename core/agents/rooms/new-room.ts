import { runInAction } from 'mobx';
import { Failure, is_lost, tell_failure } from '../../session/requests/failures';
import { ask } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import type { RequestArgs } from '../../session/types';
import { is_room, is_rooms, read_rooms } from '../reading';
import type { ChatRoomSession } from '../types';
import type { ChatRoomManager } from './manager';
import { list_params } from './room-list';

type Rooms = readonly ChatRoomSession[];

/** Creates a single room, even if the user presses twice or writes a message while it is being created. */
export function create_room(
  manager: ChatRoomManager,
  name: string | null = null,
  participant_ids?: number[],
): Promise<ChatRoomSession | Failure> {
  manager._new_room ??= make_room(manager, name, participant_ids).finally(() => {
    manager._new_room = undefined;
  });
  return manager._new_room;
}

function create_body(
  { anchor, anchor_kind, view_id, record_id }: ChatRoomManager,
  name: string | null,
  participant_ids?: number[],
): RequestArgs {
  const { model, domain } = anchor;
  const body = { anchor: anchor_kind, name };
  if (anchor_kind === 'view') return { ...body, view_id, ...(model && { model }), ...(domain && { domain }) };
  if (anchor_kind === 'standalone') return { ...body, ...(participant_ids && { participant_ids }) };
  return { ...body, view_id, record_id };
}

async function make_room(
  manager: ChatRoomManager,
  name: string | null,
  participant_ids?: number[],
): Promise<ChatRoomSession | Failure> {
  const body = create_body(manager, name, participant_ids);
  const known = manager._knows_rooms && !manager._inbox_archived ? manager.sessions : undefined;
  const opened = manager.active_session_uuid;
  runInAction(() => (manager.creating = true));
  const answer = await write(manager, 'POST', '/chat/rooms', body, is_room, { if_lost: 'caller' });
  const room = is_lost(answer) ? ((await find_made(manager, name, known)) ?? answer) : answer;
  runInAction(() => (manager.creating = false));
  if (room instanceof Failure) return room;
  manager._drop_list_reads();
  manager.prepend_session(room);
  // On a slow line, the user may have opened another room meanwhile.
  if (manager.active_session_uuid !== opened) return room;
  const draft = manager.is_new_chat ? manager.unsent : undefined;
  manager._activate(room.uuid);
  if (draft) manager.unsent.take_over(draft);
  return room;
}

/** After a lost answer, looks in the list for the new room: one with this name that wasn't there before. */
async function find_made(
  manager: ChatRoomManager,
  name: string | null,
  known?: Rooms,
): Promise<ChatRoomSession | undefined> {
  const [path, args] =
    manager._inbox_archived === null
      ? ['/chat/rooms', list_params(manager)]
      : ['/chat/inbox', { archived: 0 }];
  const rooms = known && (await ask(manager.connection, path, args, is_rooms));
  const is_read = rooms && !(rooms instanceof Failure);
  const is_new = ({ uuid }: ChatRoomSession) => !known?.some(room => room.uuid === uuid);
  const made = is_read && read_rooms(rooms).find(room => is_new(room) && (room.name ?? '') === (name ?? ''));
  if (made) return made;
  if (!is_read) manager._knows_rooms = false;
  tell_failure(manager, is_read ? 'repeat' : 'uncertain');
  return undefined;
}

/** The room for a message or a file: the open one, else an existing or a new one. Undefined if that fails. */
export async function room_for_message(manager: ChatRoomManager): Promise<string | undefined> {
  if (manager.active_session_uuid) return manager.active_session_uuid;
  manager._first_room ??= find_or_make_room(manager).finally(() => {
    manager._first_room = undefined;
  });
  return manager._first_room;
}

async function find_or_make_room(manager: ChatRoomManager): Promise<string | undefined> {
  const may_exist = manager.anchor_kind !== 'standalone' && !manager._new_room && !manager.is_new_chat;
  if (may_exist) {
    // A colleague may have created a room for the same record or view since the list was read.
    const answer = await ask(manager.connection, '/chat/rooms', list_params(manager), is_rooms);
    if (answer instanceof Failure) {
      runInAction(() => (manager.load_failed = true));
      tell_failure(manager, 'unreachable');
      return undefined;
    }
    const rooms = read_rooms(answer);
    manager.set_sessions(rooms);
    manager._knows_rooms = true;
    if (rooms[0] && !manager.active_session_uuid) {
      manager._drop_list_reads();
      manager._activate(rooms[0].uuid);
    }
    if (manager.active_session_uuid) return manager.active_session_uuid;
  }
  const room = await create_room(manager);
  return room instanceof Failure ? undefined : room.uuid;
}
