const handlers: (() => boolean)[] = [];

const is_window_open = () => !!document.querySelector('[aria-modal="true"]');
const go_back = () => handlers.toReversed().some(handler => handler());

/** True while Escape is held down. False if a window is open: only that window must close on the release. */
let is_pressed = false;
function key_down(event: KeyboardEvent) {
  if (event.key === 'Escape') is_pressed = !event.defaultPrevented && !is_window_open();
}
function key_up(event: KeyboardEvent) {
  if (event.key !== 'Escape' || !is_pressed) return;
  is_pressed = false;
  // Other listeners would close the menu as well, or a window that opens now.
  event.stopPropagation();
  go_back();
}

/**
 * The app's screens have no addresses, so the browser's back button would leave the app. An extra history entry catches
 * it, and is added again each time the app has used it up.
 */
const add_history_entry = () => history.pushState({ inside: true }, '');

function back_pressed() {
  if (history.state?.inside) return;
  // Windows close on the release of Escape.
  const within = is_window_open();
  if (within) document.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape', bubbles: true }));
  if (within || go_back()) add_history_entry();
  else history.back();
}

/** Treats Escape and the browser's back button as the phone's back key. */
export function on_back(handler: () => boolean): () => void {
  if (!handlers.length) {
    addEventListener('keydown', key_down);
    addEventListener('keyup', key_up, true);
    addEventListener('popstate', back_pressed);
    if (!history.state?.inside) add_history_entry();
  }
  handlers.push(handler);
  return () => {
    const place = handlers.indexOf(handler);
    if (place >= 0) handlers.splice(place, 1);
    if (handlers.length) return;
    removeEventListener('keydown', key_down);
    removeEventListener('keyup', key_up, true);
    removeEventListener('popstate', back_pressed);
  };
}
