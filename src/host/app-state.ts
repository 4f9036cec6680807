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

/** Calls `run` when the user comes back to the app after a minute or more. */
export function on_return(run: () => void): () => void {
  // By the clock on the wall: other clocks stand still while the device sleeps.
  let left_at = in_foreground() ? undefined : Date.now();
  const subscription = AppState.addEventListener('change', state => {
    if (state !== 'active') {
      left_at ??= Date.now();
      return;
    }
    const is_long = left_at !== undefined && Date.now() - left_at >= short_break;
    left_at = undefined;
    if (is_long) run();
  });
  return () => subscription.remove();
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
