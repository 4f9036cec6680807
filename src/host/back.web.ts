const handlers: (() => boolean)[] = [];

function key_down(event: KeyboardEvent) {
  if (event.key !== 'Escape' || event.defaultPrevented) return;
  // An open window closes by the same key, and what lies below must stay.
  if (document.querySelector('[aria-modal="true"]')) return;
  if (handlers.toReversed().some(handler => handler())) event.preventDefault();
}

/** Escape stands for the phone's back key. */
export function on_back(handler: () => boolean): () => void {
  if (!handlers.length) addEventListener('keydown', key_down);
  handlers.push(handler);
  return () => {
    const place = handlers.indexOf(handler);
    if (place >= 0) handlers.splice(place, 1);
    if (!handlers.length) removeEventListener('keydown', key_down);
  };
}
