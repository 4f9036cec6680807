import { runInAction } from 'mobx';
import { environment } from '../../expr/environment';
import type { Json } from '../../expr/types';
import type { ViewDefinition, ViewId } from '../../screens/types';
import { isRecord, sameId, Unreachable } from '../answers';
import { ViewNavigationSession } from '../navigation-session';
import type { Connection } from './connection';

export function findById(routes: readonly ViewDefinition[], id: ViewId): ViewDefinition | undefined {
  return routes.find(route => sameId(route.id, id));
}

export async function loadRoutes(connection: Connection, role?: Json): Promise<Json> {
  const is_latest = connection.route_loads();
  const args: Json = { environment: environment(), routes: 'manifest' };
  if (role) args.role = role;
  try {
    const answer = await connection.dispatch('GET', '/user/menu', args);
    if (!is_latest()) return answer;
    if (!isRecord(answer) || !Array.isArray(answer.routes)) {
      connection.opening_failed = connection.status === true;
      return false;
    }
    runInAction(() => {
      connection.opening_failed = false;
      connection.routes = answer.routes;
      connection.routes_loaded = true;
      connection.menu_tree = answer.tree || [];
      connection.custom_home_view = answer.custom_home_view;
      try {
        connection.menu.setup_tree(answer.routes, answer.tree || [], answer.tree_breaks);
      } catch (error) {
        // An entry that this client doesn't know must not cost people their views.
        console.error('The menu tree could not be built', error);
      }
    });
    return answer;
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
    const route = findById(connection.routes, view_id);
    if (route && !route.__manifest) {
      runInAction(() => connection.full_definitions.set(key, route));
      return Promise.resolve(route);
    }
  }
  const request: Promise<ViewDefinition | false> = connection
    .dispatch('GET', '/view/definition', { view_id, environment: environment() })
    .then(
      answer => {
        const found = isRecord(answer) && answer.id && !answer.error;
        // A forced request, or another session, may have taken over while this one was under way.
        if (pending.get(key) === request) {
          pending.delete(key);
          if (found && pending === connection._definition_promises) {
            runInAction(() => connection.full_definitions.set(key, answer as ViewDefinition));
          }
        }
        // The sign-in page of a network says nothing about the view.
        if (!found && answer !== false && !(isRecord(answer) && answer.error) && !Array.isArray(answer))
          throw new Unreachable('The definition could not be read');
        return found ? (answer as ViewDefinition) : false;
      },
      error => {
        if (pending.get(key) === request) pending.delete(key);
        throw error;
      },
    );
  pending.set(key, request);
  return request;
}

export function replaceRoute(connection: Connection, route: ViewDefinition) {
  if (!findById(connection.routes, route.id)) return;
  connection.routes = connection.routes.map(other => (sameId(other.id, route.id) ? route : other));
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
