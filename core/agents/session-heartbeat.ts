import { one_at_a_time } from '../session/background';
import type { Connection } from '../session/connection/connection';
import { is_done } from '../session/reading';
import { this_session } from '../session/session-owner';
import { write } from '../session/writing';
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
