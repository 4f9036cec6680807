import { runInAction } from 'mobx';
import { at_most } from '../../expr/common/at-most';
import { environment } from '../../expr/environment';
import type { ViewDefinition, ViewId } from '../../screens/types';
import { ViewNavigationSession } from '../navigation/navigation-session';
import type { Ahead } from '../requests/ahead';
import { is_object, same_id } from '../requests/answers';
import { Failure } from '../requests/failures';
import { ask, ask_or_reject, description, is_id, object_with } from '../requests/reading';
import { is_session_over, this_session } from '../session-owner';
import type { ContextValue, MenuAnswer, RequestArgs } from '../types';
import type { Connection } from './connection';
import { missing } from './recovery';

const is_definition = description(object_with<ViewDefinition>({ id: is_id }));
const definition_path = '/view/definition';
const is_menu = description(
  (answer): answer is MenuAnswer => is_object(answer) && Array.isArray(answer.routes),
);

export function find_by_id(
  routes: readonly ViewDefinition[],
  id: ViewId | undefined,
): ViewDefinition | undefined {
  return routes.find(route => same_id(route.id, id));
}

/** Milliseconds that the menu waits for the form of the user context, whose answer can get lost. */
const longest_wait = 4000;

const menu_args = (): RequestArgs => ({ environment: environment(), routes: 'manifest' });

/** Requests the menu of a user whose context is still being loaded. */
export const read_menu_ahead = (ahead: Ahead) => ahead.read('/user/menu', menu_args(), is_menu);

export async function loadRoutes(connection: Connection, role?: ContextValue): Promise<MenuAnswer | false> {
  const is_latest = connection.route_loads();
  const args = menu_args();
  if (role) args.role = role;
  try {
    // Loads the menu again even if there is one, because it may belong to another company.
    const again = missing(
      connection,
      'opening',
      () => connection.opening_failed && connection.retry_opening(),
    );
    const menu = await ask_or_reject(connection, '/user/menu', args, is_menu, { again });
    // The menu opens a view at once, and the server's answers to that depend on the whole user context.
    const { user_context } = connection;
    await at_most(longest_wait, Promise.allSettled([user_context && user_context.first_answer]));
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

/** Requests for definitions that the user has not asked for. */
const early = new WeakSet<Promise<unknown>>();
/** Milliseconds. An early request is given up soon, because the network may have gone while the user read the list. */
const early_timeout = 3000;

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
    if (under_way) return early.has(under_way) ? or_asked_again(connection, view_id, under_way) : under_way;
    const route = find_by_id(connection.routes, view_id);
    if (route && !route.__manifest) {
      runInAction(() => connection.full_definitions.set(key, route));
      return Promise.resolve(route);
    }
  }
  const args = { view_id, environment: environment() };
  return keep_definition(
    connection,
    key,
    ask_or_reject(connection, definition_path, args, is_definition, { insist: true }),
  );
}

/** Loads the definition of a view that the user may open next. A failure isn't shown. */
export function read_definition_ahead(connection: Connection, view_id: ViewId): void {
  const key = String(view_id);
  const is_manifest = !!find_by_id(connection.routes, view_id)?.__manifest;
  if (!is_manifest || connection.full_definitions.has(key) || connection._definition_promises.has(key))
    return;
  const args = { view_id, environment: environment() };
  const answer = ask(connection, definition_path, args, is_definition, { timeout: early_timeout });
  const found = answer.then(definition => !(definition instanceof Failure) && definition);
  early.add(keep_definition(connection, key, found));
}

/** For a user who waits for an early request: if it fails, asks again, and shows what the server says. */
async function or_asked_again(
  connection: Connection,
  view_id: ViewId,
  request: Promise<ViewDefinition | false>,
): Promise<ViewDefinition | false> {
  const session = this_session(connection);
  return (await request) || (!is_session_over(session) && ensureRouteDefinition(connection, view_id));
}

/** Shares a request with all callers until it is answered, and its definition until the session ends. */
function keep_definition(
  connection: Connection,
  key: string,
  answer: Promise<ViewDefinition | false>,
): Promise<ViewDefinition | false> {
  // A forced request or a new session may have replaced this request.
  const is_current = () => connection._definition_promises.get(key) === request;
  const request = answer
    .then(found => {
      if (found && is_current()) runInAction(() => connection.full_definitions.set(key, found));
      return found;
    })
    .finally(() => {
      if (is_current()) connection._definition_promises.delete(key);
    });
  connection._definition_promises.set(key, request);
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
