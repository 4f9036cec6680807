/*
 * Calls the server at an interval for one session, but only while the page is in front of the
 * user. Visibility, focus and blur events all lead to the same check, which starts or stops the
 * timer, and the effect's cleanup ends both the timer and the listeners.
 */
import { useEffect } from 'react';
import type { Connection } from '../../session/connection/connection';
import { session_heartbeat } from '../session-heartbeat';

const is_active = () =>
  typeof document !== 'undefined' && !document.hidden && (document.hasFocus ? document.hasFocus() : true);

/** Tells the server that the user is looking at the session, while the page is visible and has the focus. */
export function useSessionHeartbeat(
  connection: Connection | null | undefined,
  session_uuid: string | null | undefined,
  { intervalMs = 5000 } = {},
) {
  useEffect(() => {
    if (!connection || !session_uuid) return;
    const tell = session_heartbeat(connection, session_uuid);
    let timer: ReturnType<typeof setInterval> | undefined;
    const beat = () => {
      if (is_active()) tell();
    };
    const stop = () => {
      clearInterval(timer);
      timer = undefined;
    };
    const test = () => {
      if (!is_active()) return stop();
      // Focus and visibility events can come together. A second timer would overwrite the handle
      // of the first, which could then no longer be stopped.
      if (timer !== undefined) return;
      timer = setInterval(beat, intervalMs);
      // An interval first fires after `intervalMs`, so the first beat is sent by hand.
      beat();
    };
    const listeners = new AbortController();
    const { signal } = listeners;
    document.addEventListener('visibilitychange', test, { signal });
    window.addEventListener('focus', test, { signal });
    window.addEventListener('blur', test, { signal });
    test();
    return () => {
      stop();
      listeners.abort();
    };
  }, [connection, session_uuid, intervalMs]);
}
