import type { ViewDefinition, ViewId } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import { translated } from '../session/language/translated';
import type { ScreenEditor } from './screen-editor';

/** The route of the Computed View Editor; null if the user has no access to it. */
export function computedViewEditorRoute(connection: Connection): (ViewDefinition & { path: string }) | null {
  const definition = connection.routes.find(({ type }) => type === 'computed_view_editor');
  const route = definition && connection.getRouteById?.(definition.id);
  const path = route?.path;
  return route && typeof path === 'string' && path.startsWith('/') ? { ...route, path } : null;
}

export function computedViewEditorPath(connection: Connection, view_id: ViewId): string | null {
  const route = computedViewEditorRoute(connection);
  return route && route.path + connection.createUrl({ search: [['id', '=', view_id]] });
}

/**
 * Computed views have a design tool of their own. Returns false for other views. For a computed one it opens the tool,
 * or tells the user that it isn't available.
 */
export function open_elsewhere({ whole_screen: screen, left_toolbar_host }: ScreenEditor): boolean {
  if (screen?.data_origin !== 'computed' || left_toolbar_host) return false;
  const { connection } = screen;
  const path = computedViewEditorPath(connection, screen.view?.id ?? screen.id);
  const navigate = screen.navigate || screen.root_screen.navigate || connection.router.navigate;
  if (path && navigate) {
    navigate(path);
    return true;
  }
  const message = translated(
    screen.locale,
    "Computed views are designed in the Computed View Editor, which isn't available to you in this workspace.",
  );
  screen.notifications.addSnack({ message, level: 'error' });
  return true;
}
