import { environment } from '../../expr/environment';
import type { Navigate, SearchState, ViewDefinition } from '../../screens/types';
import type { Connection } from '../connection/connection';

/** The drawer's own screens, beside those of the menu's routes. */
const fixed_screens = ['Status', 'Notifications', 'AgentSessions', 'Rooms'] as const;

export type FixedScreen = (typeof fixed_screens)[number];

/**
 * The drawer screen of each route, by view id as text. The navigator takes each name only once. So a route named like
 * an earlier one, or like a fixed screen, gets its id behind the name.
 */
export function screen_names(routes: readonly ViewDefinition[]): Map<string, string> {
  const taken = new Set<string>(fixed_screens);
  const names = new Map<string, string>();
  for (const { id, name } of routes) {
    if (names.has(String(id))) continue;
    let screen = String(name || id);
    while (taken.has(screen)) screen += ` ${id}`;
    taken.add(screen);
    names.set(String(id), screen);
  }
  return names;
}

/** The drawer screen on which the phone app shows a route. */
export function screen_name(routes: readonly ViewDefinition[], route: ViewDefinition): string {
  return screen_names(routes).get(String(route.id)) ?? String(route.name);
}

const bare = (path: string) => path.replace(/^\/+|\/+$/g, '');

/** The drawer screen for an address, which is the path of a route or the name of its screen. */
export function screen_at(routes: readonly ViewDefinition[], address: string): string | undefined {
  const names = screen_names(routes);
  const route = routes.find(({ path }) => !!path && bare(path) === bare(address));
  if (route) return names.get(String(route.id));
  return [...names.values()].find(name => name === address);
}

/** The id of the view for an address. */
export function view_at(routes: readonly ViewDefinition[], address: string): string | undefined {
  const screen = screen_at(routes, address);
  return [...screen_names(routes)].find(([, name]) => name === screen)?.[0];
}

/** The address of a route, for links from outside and for those that open a new window. Some paths lack the first "/". */
export const address_of = (routes: readonly ViewDefinition[], route: ViewDefinition): string =>
  `/${route.path?.replace(/^\/+/, '') || encodeURIComponent(screen_name(routes, route))}`;

/** The phone's drawer screens take a search as it is, where an address would turn its values into texts. */
const has_address = ({ path }: ViewDefinition) => !!path && environment() !== 'native';

/** Shows a route with this search. A browser goes to its address, and the phone app to its drawer screen. */
export function go_to_route(
  connection: Connection,
  navigate: Exclude<Navigate, false>,
  route: ViewDefinition,
  state: SearchState,
  titles: { [action_id: string]: { title: string } } = {},
): void {
  if (has_address(route)) {
    const url = connection.createUrl({ ...state, search: state.current_search });
    navigate(route.path + url, titles);
  } else navigate(screen_name(connection.routes, route), { ...state, ...titles[String(state.action_id)] });
}

/** Returns to a route, which shows what it showed when the user left it. */
export function return_to_route(
  connection: Connection,
  navigate: Exclude<Navigate, false>,
  route: ViewDefinition,
): void {
  const kept = connection.main_screen_group && connection.main_screen_group.getScreen(route.id);
  if (has_address(route)) go_to_route(connection, navigate, route, kept ? kept.search_state : {});
  else navigate(screen_name(connection.routes, route));
}
