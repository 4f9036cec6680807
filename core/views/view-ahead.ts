import { read_fields_ahead } from '../screens/screen/set-up';
import type { SearchState, ViewDefinition } from '../screens/types';
import type { ScreenGroup } from '../session/open-screens/screen-group';
import { Ahead } from '../session/requests/ahead';
import { read_tiles_ahead } from './board/board';

/**
 * Requests what the screen of a route will need, while the view's definition is still being loaded. Then open the screen
 * within `use` of the result.
 */
export function read_view_ahead(group: ScreenGroup, route: ViewDefinition, search: SearchState): Ahead {
  const ahead = new Ahead(group.connection);
  // A screen that exists already has all this.
  if (group.getScreen(route.id)) return ahead;
  read_fields_ahead(ahead, route, search);
  if (route.type === 'board') read_tiles_ahead(ahead, route);
  return ahead;
}
