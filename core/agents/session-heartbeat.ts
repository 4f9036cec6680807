import { in_background } from '../session/background';
import type { Connection } from '../session/connection/connection';

/** Gives what tells the server that somebody looks at the session. It falls silent when the person has signed out. */
export function session_heartbeat(connection: Connection, session_uuid: string): () => void {
  const path = `/ai/sessions/${encodeURIComponent(session_uuid)}/heartbeat`;
  const { token } = connection;
  return () => {
    if (!connection.token || connection.token !== token) return;
    in_background(connection.dispatch('POST', path, {}, false, false, false, false, { silent: true }));
  };
}
