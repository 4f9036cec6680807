import { AppState } from 'react-native';

/** An app that the system only covers for a moment still counts as in front. */
export const in_foreground = () => AppState.currentState !== 'background';

/** How often a list shows what is new, while it is looked at. */
export const list_interval = 15_000;

/**
 * Runs now and then again and again, as long as the app is in front; at once when it comes back.
 * Without an interval it runs only now and on each return.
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
