import type { Connection } from '../../session/connection/connection';
import { translated } from '../../session/language/translated';
import { Failure } from '../../session/requests/failures';
import { ask } from '../../session/requests/reading';
import { is_rooms } from '../reading';
import type { ChatRoomManager } from './manager';

/** Which list of the inbox has the room. "none" if neither has it, undefined if a list could not be read. */
async function place_in_inbox(
  connection: Connection,
  room: string,
): Promise<'active' | 'archived' | 'none' | undefined> {
  let is_sure = true;
  // The active rooms are read twice. A room that leaves the archive between the first two reads is in neither answer.
  for (const archived of [0, 1, 0]) {
    const list = await ask(connection, '/chat/inbox', { archived }, is_rooms);
    if (list instanceof Failure) is_sure = false;
    else if (list.some(each => each?.uuid === room)) return archived ? 'archived' : 'active';
  }
  return is_sure ? 'none' : undefined;
}

/** After a lost answer, whether the server has archived the room, or has taken it out of the archive. */
export const is_archived = async (connection: Connection, room: string, archived: boolean) =>
  (await place_in_inbox(connection, room)) === (archived ? 'archived' : 'active');

export function tell_removal({ notifications, locale }: Connection) {
  const message = translated(locale, 'You are no longer in this conversation.');
  notifications.addSnack({ message, level: 'warning' });
}

/**
 * The open room can't be read or is missing in the list. Another device may have archived it, or the user was removed
 * from it: then the room closes.
 */
export async function look_for_room(manager: ChatRoomManager): Promise<void> {
  const { active_session_uuid: room, anchor_kind, connection } = manager;
  if (anchor_kind !== 'standalone') {
    await manager.load_sessions();
    return;
  }
  const has_left = room && (await place_in_inbox(connection, room)) === 'none';
  if (!has_left || room !== manager.active_session_uuid) return;
  tell_removal(connection);
  manager._activate(null);
  // The list still shows the room, and `load_failed` is still about its messages.
  await manager.load_inbox(!!manager._inbox_archived);
}
