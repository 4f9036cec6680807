import { AppState } from 'react-native';

/** True also while the system covers the app for a moment, for example with a permission dialog. */
export const in_foreground = () => AppState.currentState !== 'background';

/** Calls `run` when the user leaves the app. The system may end it from then on. */
export function on_leaving(run: () => void): () => void {
  const subscription = AppState.addEventListener('change', state => state !== 'active' && run());
  return () => subscription.remove();
}

/** Milliseconds. After a shorter break, what the app shows still counts as up to date. */
const short_break = 60_000;
/** In ms after the end of a touch: its press begins first, and nothing moves under the finger. */
const after_press = 100;

/** When the user last did anything. By the clock on the wall: other clocks stand still while the device sleeps. */
let seen_at = Date.now();
const waiting = new Set<(returned_at: number) => void>();

/** Call this for each key that the user presses. The app must not read data again while they type. */
export function note_typing() {
  seen_at = Date.now();
}

/** Call this at the end of each touch, and when the user comes back to the app. */
export function note_user() {
  const now = Date.now();
  const is_return = now - seen_at >= short_break;
  seen_at = now;
  if (is_return)
    setTimeout(() => {
      for (const run of waiting) run(now);
    }, after_press);
}

/** Calls `run` when the user comes back after a minute or more, from another app or to a device that lay open. */
export function on_return(run: (returned_at: number) => void): () => void {
  waiting.add(run);
  const subscription = AppState.addEventListener('change', state => state === 'active' && note_user());
  return () => {
    waiting.delete(run);
    subscription.remove();
  };
}

/** In ms: how often an open list is loaded again. */
export const list_interval = 15_000;

/**
 * Calls `run` now, then every `interval` ms while the app is in the foreground, and at once when it returns there.
 * Without an interval, `run` is called now and on each return.
 */
export function poll_in_foreground(run: () => void, interval?: number): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;
  const stop = () => {
    clearInterval(timer);
    timer = undefined;
  };
  const start = () => {
    stop();
    run();
    if (interval) timer = setInterval(run, interval);
  };
  if (in_foreground()) start();
  const subscription = AppState.addEventListener('change', state => (state === 'active' ? start() : stop()));
  return () => {
    stop();
    subscription.remove();
  };
}
