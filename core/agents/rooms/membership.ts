import type { Connection } from '../../session/connection/connection';
import { translated } from '../../session/language/translated';
import { Failure } from '../../session/requests/failures';
import { ask } from '../../session/requests/reading';
import { is_rooms } from '../reading';

/** Which list of the inbox has the room. "none" if neither has it, undefined if a list could not be read. */
export async function place_in_inbox(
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

export function tell_removal({ notifications, locale }: Connection) {
  const message = translated(locale, 'You are no longer in this conversation.');
  notifications.addSnack({ message, level: 'warning' });
}
