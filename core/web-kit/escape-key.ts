import { useEffect, useRef } from 'react';

type Handler = (event: KeyboardEvent) => unknown;

/** The last handler is the newest. Only that one gets the key, so Escape closes what was opened last. */
const handlers: Handler[] = [];

function on_key(event: KeyboardEvent) {
  const is_escape = event.key === 'Escape' || event.key === 'Esc' || event.keyCode === 27;
  if (is_escape && !event.defaultPrevented) handlers.at(-1)?.(event);
}

/** Returns a function that removes the handler. */
export function pushEscapeHandler(handler: unknown): () => void {
  if (typeof handler !== 'function') return () => undefined;
  if (!handlers.length) window.addEventListener('keydown', on_key);
  handlers.push(handler as Handler);
  let is_there = true;
  return () => {
    if (!is_there) return;
    is_there = false;
    handlers.splice(handlers.lastIndexOf(handler as Handler), 1);
    if (!handlers.length) window.removeEventListener('keydown', on_key);
  };
}

export function useEscapeKey(active: boolean, handler: Handler | undefined) {
  const latest = useRef(handler);
  latest.current = handler;
  const listens = active && !!handler;
  useEffect(() => {
    if (listens) return pushEscapeHandler((event: KeyboardEvent) => latest.current?.(event));
  }, [listens]);
}
