import { useEffect, useMemo, useState } from 'react';
import { url_decoded } from '../core/expr/common/urls';
import type { Navigation } from '../core/session/contexts';
import { remove_screen } from '../core/session/open-screens/screen-group';
import { search_of_address } from '../core/session/open-screens/search-state';
import { ask_before_leaving, unsaved_in } from '../core/session/unsaved-work';
import type { Screen, SearchState } from '../core/web';

/** The page that the window shows. `visit` grows with each navigation, also to the same address. */
export interface Place {
  path: string;
  search: SearchState;
  visit: number;
}

/** The index of the current page in the browser's history. */
const position = (): number => window.history.state?.position ?? 0;

/** The screen of the current page. Navigation asks about its unsaved edits first. */
let shown_screen: Screen | undefined;
export function set_shown_screen(screen?: Screen) {
  shown_screen = screen;
}
/** The screen is reused for other records, so dialogs about the current record must close with the page. */
function close_dialogs() {
  for (const dialog of [...(shown_screen?.modal_childs.screens.values() ?? [])]) void dialog.back_to_list();
}
function leave(go_on: () => void) {
  const screen = shown_screen;
  if (!screen) return go_on();
  ask_before_leaving(screen, go_on, () => {
    close_dialogs();
    remove_screen(screen);
    shown_screen = undefined;
  });
}

export function useAddress(): Place & { navigation: Navigation } {
  const [visit, set_visit] = useState(0);
  const steps = useMemo(() => {
    let shown = position();
    let returns = false;
    const show = (stays?: unknown) => {
      if (!stays) close_dialogs();
      shown = position();
      set_visit(before => before + 1);
    };
    return {
      /** With `stays` the address changes without a new step in the browser's history. */
      push(path: string, stays?: unknown) {
        // The origin in front keeps a path such as "//example.com" on this server.
        const address =
          window.location.origin + (path.startsWith('?') ? window.location.pathname : '') + path;
        leave(() => {
          if (stays) window.history.replaceState({ position: shown }, '', address);
          else window.history.pushState({ position: shown + 1 }, '', address);
          show(stays);
        });
      },
      /** After "Back" or "Forward". With unsaved edits the browser returns to the page, which then asks about them. */
      arrive() {
        const distance = position() - shown;
        if (returns) returns = false;
        else if (!distance || !shown_screen || !unsaved_in(shown_screen).length) show();
        else {
          returns = true;
          window.history.go(-distance);
          leave(() => window.history.go(distance));
        }
      },
    };
  }, []);
  useEffect(() => {
    window.addEventListener('popstate', steps.arrive);
    return () => window.removeEventListener('popstate', steps.arrive);
  }, [steps]);
  const path = window.location.pathname.replace(/^\/+/, '');
  const search = useMemo(() => search_of_address(new URLSearchParams(window.location.search)), [visit]);
  return { path: url_decoded(path), search, visit, navigation: steps };
}
