import type { ChatRoomSession } from '../types';

/** Whether the room belongs to no record or view. */
export const is_own_room = ({ kind }: ChatRoomSession) => kind === 'standalone';

/** What every view calls the room, in English if it has no name. */
export function title_of(room: ChatRoomSession): string {
  if (room.name) return room.name;
  return is_own_room(room) ? 'Untitled room' : room.record_link?.record_name || 'Conversation';
}
