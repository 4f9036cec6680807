import { useEffect } from 'react';
import type { Connection } from '../../../core';
import { session_heartbeat } from '../../../core/agents/session-heartbeat';
import { poll_in_foreground } from '../../host/app-state';

/** Tells the server every few seconds that the user is looking at the session. */
export function useMobileSessionHeartbeat(
  connection: Connection | null | undefined,
  session_uuid: string | null | undefined,
  { intervalMs = 5000 } = {},
) {
  useEffect(() => {
    if (!connection || !session_uuid) return;
    return poll_in_foreground(session_heartbeat(connection, session_uuid), intervalMs);
  }, [connection, session_uuid, intervalMs]);
}
