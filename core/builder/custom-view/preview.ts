import type { Screen } from '../../screens/screen/screen';
import type { Navigate, SearchState, ViewDefinition } from '../../screens/types';
import { add_screen } from '../../session/open-screens/add-screen';
import type { ScreenGroup } from '../../session/open-screens/screen-group';

/** Opens the edited view as a real screen, in a group of the editor's own. */
export function make_preview(
  group: ScreenGroup,
  view: ViewDefinition,
  search: SearchState,
  navigate: Navigate = false,
): Screen | false {
  return add_screen(group, view, { navigate: navigate || undefined, search, titles: {} });
}
