import { runInAction } from 'mobx';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { ask } from '../../session/requests/reading';
import type { RequestArgs } from '../../session/types';
import { is_rooms, read_rooms } from '../reading';
import type { ChatRoomSession } from '../types';
import type { ChatRoomManager } from './manager';
import { look_for_room, tell_removal } from './membership';

type Rooms = readonly ChatRoomSession[];

/** The request for the rooms of the manager's record or view. */
export function list_params({ anchor_kind: anchor, view_id, record_id }: ChatRoomManager): RequestArgs {
  if (anchor === 'record') return { anchor, view_id, record_ids: JSON.stringify([record_id]) };
  return anchor === 'view' ? { anchor, view_id } : { anchor };
}

/**
 * Reads a list of rooms and passes it to `take`, unless a newer list was asked for meanwhile. If the read fails, the
 * list stays as it was.
 */
async function read_list(
  manager: ChatRoomManager,
  path: string,
  args: RequestArgs,
  take: (rooms: Rooms) => void,
): Promise<Rooms> {
  manager._closed = false;
  const is_latest = manager._list_reads();
  manager.set_loading_sessions(true);
  const again = {
    wanted: () => is_latest() && !manager._closed,
    read: () => manager._reload_sessions(),
  };
  const rooms = await ask(manager.connection, path, args, is_rooms, { again });
  if (is_latest())
    runInAction(() => {
      manager.loading_sessions = false;
      if (!manager.event_bus) manager.load_failed = rooms instanceof Failure;
      if (!(rooms instanceof Failure)) take(read_rooms(rooms));
      if (!manager.active_session_uuid) manager.loading_session = false;
    });
  return manager.sessions;
}

/** Reads the rooms of the record or view, and opens the first one unless another is open. */
export function load_sessions(manager: ChatRoomManager): Promise<Rooms> {
  if (!manager.active_session_uuid && !manager._knows_rooms) manager.loading_session = true;
  return read_list(manager, '/chat/rooms', list_params(manager), rooms => take_rooms(manager, rooms));
}

function take_rooms(manager: ChatRoomManager, rooms: Rooms) {
  const { active_session: open, unsent: written } = manager;
  manager._knows_rooms = true;
  // An empty list doesn't prove that the open room is gone. It closes only if its messages can't be read either.
  if (!rooms.length && open && !manager.load_failed) return manager.resume();
  const still_open = rooms.find(({ uuid }) => uuid === manager.active_session_uuid);
  const was_removed = !!open && !still_open;
  manager.sessions = rooms;
  manager._sync_record_unread();
  const is_followed = still_open && manager.event_bus;
  if (was_removed || (rooms.length && !is_followed && !manager.is_new_chat))
    manager._activate((still_open ?? rooms[0])?.uuid ?? null);
  if (!was_removed) return;
  tell_removal(manager.connection);
  manager.unsent.inherit(written);
}

/** Reads the user's rooms, and opens none. An open room stays open, unless the user was removed from it. */
export function load_inbox(manager: ChatRoomManager, archived: boolean): Promise<Rooms> {
  manager._inbox_archived = archived;
  return read_list(manager, '/chat/inbox', { archived: archived ? 1 : 0 }, rooms => {
    const { active_session: open } = manager;
    manager.sessions = rooms;
    manager._knows_rooms = true;
    // An empty list doesn't prove that the user has left the open room. The next poll of its messages tells.
    if (open && rooms.length && !rooms.some(({ uuid }) => uuid === open.uuid))
      in_background(look_for_room(manager));
  });
}
