import { runInAction } from 'mobx';
import { environment } from '../../expr/environment';
import type { ViewDefinition, ViewId } from '../../screens/types';
import { ViewNavigationSession } from '../navigation/navigation-session';
import { is_object, same_id } from '../requests/answers';
import { ask_or_reject, description, is_id, object_with } from '../requests/reading';
import type { ContextValue, MenuAnswer, RequestArgs } from '../types';
import type { Connection } from './connection';
import { missing } from './recovery';

const is_definition = description(object_with<ViewDefinition>({ id: is_id }));
const is_menu = description(
  (answer): answer is MenuAnswer => is_object(answer) && Array.isArray(answer.routes),
);

export function find_by_id(
  routes: readonly ViewDefinition[],
  id: ViewId | undefined,
): ViewDefinition | undefined {
  return routes.find(route => same_id(route.id, id));
}

export async function loadRoutes(connection: Connection, role?: ContextValue): Promise<MenuAnswer | false> {
  const is_latest = connection.route_loads();
  const args: RequestArgs = { environment: environment(), routes: 'manifest' };
  if (role) args.role = role;
  try {
    // Loads the menu again even if there is one, because it may belong to another company.
    const again = missing(
      connection,
      'opening',
      () => connection.opening_failed && connection.retry_opening(),
    );
    const menu = await ask_or_reject(connection, '/user/menu', args, is_menu, { again });
    if (!is_latest()) return menu;
    if (!menu) {
      connection.opening_failed = connection.status === true;
      return false;
    }
    runInAction(() => {
      connection.opening_failed = false;
      connection.routes = menu.routes;
      connection.routes_loaded = true;
      connection.menu_tree = menu.tree || [];
      connection.custom_home_view = menu.custom_home_view;
      try {
        connection.menu.setup_tree(menu.routes, menu.tree || [], menu.tree_breaks);
      } catch (error) {
        // An entry of an unknown kind must not cost the user all views.
        console.error('The menu tree could not be built', error);
      }
    });
    return menu;
  } catch (error) {
    if (is_latest()) connection.opening_failed = connection.status === true;
    throw error;
  }
}

export function ensureRouteDefinition(
  connection: Connection,
  view_id: ViewId,
  force = false,
): Promise<ViewDefinition | false> {
  const key = String(view_id);
  const pending = connection._definition_promises;
  if (!force) {
    const held = connection.full_definitions.get(key);
    if (held) return Promise.resolve(held);
    const under_way = pending.get(key);
    if (under_way) return under_way;
    const route = find_by_id(connection.routes, view_id);
    if (route && !route.__manifest) {
      runInAction(() => connection.full_definitions.set(key, route));
      return Promise.resolve(route);
    }
  }
  const args = { view_id, environment: environment() };
  // A forced request or a new session may have replaced this request.
  const is_current = () => connection._definition_promises.get(key) === request;
  const request = ask_or_reject(connection, '/view/definition', args, is_definition, { insist: true })
    .then(found => {
      if (found && is_current()) runInAction(() => connection.full_definitions.set(key, found));
      return found;
    })
    .finally(() => {
      if (is_current()) pending.delete(key);
    });
  pending.set(key, request);
  return request;
}

export function replaceRoute(connection: Connection, route: ViewDefinition) {
  if (!find_by_id(connection.routes, route.id)) return;
  connection.routes = connection.routes.map(other => (same_id(other.id, route.id) ? route : other));
}

export function ensureNavigationSession(connection: Connection, group_id: ViewId): ViewNavigationSession {
  const key = String(group_id);
  let session = connection.navigation_sessions.get(key);
  if (!session) {
    session = new ViewNavigationSession(connection, group_id);
    connection.navigation_sessions.set(key, session);
  }
  return session;
}
