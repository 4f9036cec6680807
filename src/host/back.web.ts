const handlers: (() => boolean)[] = [];

const is_window_open = () => !!document.querySelector('[aria-modal="true"]');
const go_back = () => handlers.toReversed().some(handler => handler());

/**
 * An open window closes by the release of the same key: what lies below stays. Nobody else hears of one that goes back:
 * the menu would close by itself as well, and so would a window that opens now.
 */
let is_pressed = false;
function key_down(event: KeyboardEvent) {
  if (event.key === 'Escape') is_pressed = !event.defaultPrevented && !is_window_open();
}
function key_up(event: KeyboardEvent) {
  if (event.key !== 'Escape' || !is_pressed) return;
  is_pressed = false;
  event.stopPropagation();
  go_back();
}

/**
 * The browser's own way back would leave the app, whose screens have no addresses. An entry of the history stands
 * before it and is put back each time it was used up within the app.
 */
const stand_guard = () => history.pushState({ inside: true }, '');

function back_pressed() {
  if (history.state?.inside) return;
  // Windows listen for the key's release.
  const within = is_window_open();
  if (within) document.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape', bubbles: true }));
  if (within || go_back()) stand_guard();
  else history.back();
}

/** Escape and the browser's way back stand for the phone's back key. */
export function on_back(handler: () => boolean): () => void {
  if (!handlers.length) {
    addEventListener('keydown', key_down);
    addEventListener('keyup', key_up, true);
    addEventListener('popstate', back_pressed);
    if (!history.state?.inside) stand_guard();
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
