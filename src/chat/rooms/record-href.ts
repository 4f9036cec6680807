import { useContext } from 'react';
import { type ChatRoomSession, SessionContext } from '../../../core';
import { screen_at } from '../../../core/session/navigation/screen-names';

type Room = Pick<ChatRoomSession, 'uuid' | 'record_link'>;

/** The address that opens the record of a room together with the room. */
export function recordHref(room?: Room | null): string | undefined {
  const { route: given, record_id } = room?.record_link ?? {};
  // Some servers name the route by its path.
  const route = given?.replace(/^\/+/, '');
  if (!room || !route) return undefined;
  return record_id == null
    ? `/${route}`
    : `/${route}?id==;${record_id}&_chat=${encodeURIComponent(room.uuid)}`;
}

/** Returns a function that tells whether the user's menu contains a route. Only for observers. */
export function useKnownRoutes(): (route?: string) => boolean {
  const { routes } = useContext(SessionContext);
  return route => !!route && !!screen_at(routes, route);
}

/** Returns a function like `recordHref`, which gives undefined if the user has no view of the record. */
export function useRecordHref(): (room?: Room | null) => string | undefined {
  const is_known = useKnownRoutes();
  return room => (is_known(room?.record_link?.route) ? recordHref(room) : undefined);
}
