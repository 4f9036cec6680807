import { useEffect } from 'react';
import type { Connection } from '../../../core';
import { poll_in_foreground } from '../../host/app-state';

/** Tells the server that somebody looks at the session, as long as that is so. */
export function useMobileSessionHeartbeat(
  connection: Connection | null | undefined,
  session_uuid: string | null | undefined,
  { intervalMs = 5000 } = {},
) {
  useEffect(() => {
    if (!connection || !session_uuid) return;
    const path = `/ai/sessions/${encodeURIComponent(session_uuid)}/heartbeat`;
    return poll_in_foreground(() => {
      if (!connection.token) return;
      connection
        .dispatch('POST', path, {}, undefined, undefined, undefined, new AbortController())
        .catch(() => undefined);
    }, intervalMs);
  }, [connection, session_uuid, intervalMs]);
}
