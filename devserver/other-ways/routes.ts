/*
 * Puts paths in place of view names. In the menu, every route gets its path as an extra member; in
 * rooms and notifications, the stored name is swapped for a path by `by_path`, and entries without
 * a link or route stay as they are.
 */
import type { Values } from '../http.ts';
import { views } from '../views/index.ts';
import { path_of } from '../views/menu.ts';
import type { OtherWays } from './index.ts';

const by_path = (name: unknown) => {
  const view = [...views.values()].find(({ definition }) => definition.name === name);
  // Drops the first character of the path, which the menu keeps. A name that belongs to no view
  // comes back unchanged.
  return view ? path_of(view).slice(1) : name;
};
const room_by_path = (room: Values) =>
  room.record_link
    ? { ...room, record_link: { ...room.record_link, route: by_path(room.record_link.route) } }
    : room;

/** Some servers give each route a path, and use it instead of the route's name in rooms and notifications. */
export const routes_by_path: OtherWays = {
  'GET /user/menu': menu => ({
    ...menu,
    routes: menu.routes.map((route: Values) => ({ ...route, path: path_of(views.get(route.id)!) })),
  }),
  'GET /chat/inbox': rooms => rooms.map(room_by_path),
  'GET /notifications': ({ notifications, ...answer }) => ({
    ...answer,
    notifications: notifications.map(({ metadata, ...entry }: Values) => ({
      ...entry,
      metadata: metadata?.route ? { ...metadata, route: by_path(metadata.route) } : metadata,
    })),
  }),
};
