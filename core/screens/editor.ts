import { environment } from '../expr/environment';
import type { Json } from '../expr/types';
import { screen_services } from './services';

/** The design mode of a screen or, chained to it, of a part of one. Only browser hosts have it. */
export function make_editor(screen: Json, main_screen?: Json): Json {
  if (environment() !== 'web' || (main_screen && !main_screen.editor)) return false;
  const { view = screen.first_view } = screen;
  return (
    screen_services.make_editor?.(screen, view?.view_edition_access, main_screen?.editor || false) || false
  );
}
