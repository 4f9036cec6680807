import type { ScreenEditor } from '../design/screen-editor';
import { environment } from '../expr/environment';
import type { Screen } from './screen/screen';
import { screen_services } from './services';
import type { SubScreen } from './sub-screen';
import type { ViewDefinition } from './types';

/** Creates the design mode of a screen, or of a part of one. Only browser hosts have it. */
export function make_editor(
  screen: Screen | SubScreen,
  { view_edition_access }: ViewDefinition,
  main_screen?: Screen,
): ScreenEditor | false {
  if (environment() !== 'web' || (main_screen && !main_screen.editor)) return false;
  return (
    screen_services.make_editor?.(screen, view_edition_access, main_screen ? main_screen.editor : false) ||
    false
  );
}
