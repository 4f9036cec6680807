import { AppState } from 'react-native';

/** True also while the system covers the app for a moment, for example with a permission dialog. */
export const in_foreground = () => AppState.currentState !== 'background';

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
