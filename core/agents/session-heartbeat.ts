import type { Connection } from '../session/connection/connection';
import { one_at_a_time } from '../session/requests/background';
import { is_done } from '../session/requests/reading';
import { write } from '../session/requests/writing';
import { this_session } from '../session/session-owner';
import { path_of } from './sessions';

/**
 * Makes a function that tells the server that the user is looking at an agent session. After a sign-out it does
 * nothing.
 */
export function session_heartbeat(connection: Connection, session_uuid: string): () => void {
  const path = `${path_of(session_uuid)}/heartbeat`;
  const session = this_session(connection);
  return one_at_a_time(() => write(session, 'POST', path, {}, is_done, { silent: true }));
}
