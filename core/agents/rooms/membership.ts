import type { Connection } from '../../session/connection/connection';
import { Failure } from '../../session/failures';
import { ask } from '../../session/reading';
import { translated } from '../../session/translated';
import { is_rooms } from '../reading';

/** Which list of the inbox names the room. What could not be read says nothing. */
export async function place_in_inbox(
  connection: Connection,
  room: string,
): Promise<'active' | 'archived' | 'none' | undefined> {
  const lists = await Promise.all(
    [0, 1].map(archived => ask(connection, '/chat/inbox', { archived }, is_rooms)),
  );
  const place = lists.findIndex(list => !(list instanceof Failure) && list.some(each => each?.uuid === room));
  if (place >= 0) return place ? 'archived' : 'active';
  return lists.some(list => list instanceof Failure) ? undefined : 'none';
}

export function tell_removal({ notifications, locale }: Connection) {
  const message = translated(locale, 'You are no longer in this conversation.');
  notifications.addSnack({ message, level: 'warning' });
}
