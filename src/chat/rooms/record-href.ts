import { useContext } from 'react';
import { type ChatRoomSession, SessionContext } from '../../../core';
import { screen_at } from '../../../core/session/screen-names';

type Room = Pick<ChatRoomSession, 'uuid' | 'record_link'>;

/** The address of the record that a room is about, with the room open. */
export function recordHref(room?: Room | null): string | undefined {
  const { route: given, record_id } = room?.record_link ?? {};
  // Some servers name the route by its path.
  const route = given?.replace(/^\/+/, '');
  if (!room || !route) return undefined;
  return record_id == null
    ? `/${route}`
    : `/${route}?id==;${record_id}&_chat=${encodeURIComponent(room.uuid)}`;
}

/** Whether the user's menu holds the route. Call it in an observer. */
export function useKnownRoutes(): (route?: string) => boolean {
  const { routes } = useContext(SessionContext);
  return route => !!route && !!screen_at(routes, route);
}

/** The same for those who may open the record: people also talk about what they have no view of. */
export function useRecordHref(): (room?: Room | null) => string | undefined {
  const is_known = useKnownRoutes();
  return room => (is_known(room?.record_link?.route) ? recordHref(room) : undefined);
}
