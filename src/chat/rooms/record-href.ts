import type { ChatRoomSession } from '../../../core';

/** The address of the record that a room is about, with the room open. */
export function recordHref(room?: Pick<ChatRoomSession, 'uuid' | 'record_link'> | null): string | undefined {
  const { route, record_id } = room?.record_link ?? {};
  if (!room || !route) return undefined;
  return record_id == null
    ? `/${route}`
    : `/${route}?id==;${record_id}&_chat=${encodeURIComponent(room.uuid)}`;
}
