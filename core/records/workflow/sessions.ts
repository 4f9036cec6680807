/*
 * Brings the agent session of a background step into view, and later marks that step as ended in
 * the knowledge panel. `open_session` tries the shown record's agent first, then the knowledge
 * panel, and last the session's own page. `note_settled` changes `knowledge_record_agent` only if
 * its notice belongs to the step.
 */
import type { AgentSessionRecord } from '../../agents/types';
import { environment } from '../../expr/environment';
import type { Screen } from '../../screens/screen/screen';
import { same_id } from '../../session/requests/answers';
import { Failure } from '../../session/requests/failures';
import { ask, object_with } from '../../session/requests/reading';
import { known_to_server } from '../record-ids';
import type { RecordId, WorkflowWait } from '../types';

const has_session = object_with<{ session?: AgentSessionRecord }>({});

/** Shows the agent session that runs a background step, beside its record if this screen can. */
export async function open_session(
  screen: Screen,
  uuid: string | undefined,
  wait: WorkflowWait | null,
): Promise<boolean> {
  if (!uuid) return false;
  const { connection, model } = screen;
  const path = `/agent-sessions?open=${encodeURIComponent(uuid)}`;
  // The phone has no panel beside a record.
  if (environment() === 'native') {
    connection.linkOpener?.(path);
    return true;
  }
  // A failure leaves `session` undefined, which matches no record of a model, so the session's own
  // page opens instead.
  const answer = await ask(connection, `/ai/sessions/${encodeURIComponent(uuid)}`, {}, has_session);
  const session = !(answer instanceof Failure) ? answer.session : undefined;
  // Model and id must both match, because record 3 of another model is a different record.
  const is_bound_to = (record_id: RecordId) =>
    known_to_server(record_id) &&
    session?.bound_model === model &&
    same_id(session.bound_record_id, record_id);

  const shown = screen.active_record;
  if (shown && is_bound_to(shown.id) && screen.available_agent) {
    screen.request_agent_session(uuid);
    return true;
  }
  const target = screen.dossier_target;
  if (session && target && is_bound_to(target.record_id) && screen.show_session_in_knowledge) {
    screen.show_session_in_knowledge(session, target, wait);
    return true;
  }
  if (environment() === 'web') globalThis.open?.(path, '_blank', 'noopener');
  else connection.linkOpener?.(path);
  return true;
}

/** Updates the knowledge panel if it shows the session of a step that has ended. */
export function note_settled(screen: Screen, wait: WorkflowWait) {
  const agent = screen.knowledge_record_agent;
  const notice = agent?.workflow;
  if (!notice) return;
  // Either the step or its session is enough to recognise the notice.
  const is_same = same_id(notice.wait_id, wait.id) || same_id(notice.session_uuid, wait.session_uuid);
  if (!is_same) return;
  const { message = '', node = notice.node } = wait;
  // Replaces the notice by a copy. A wait without a `node` keeps the one shown, but one without a
  // message clears the former text.
  const settled = { ...notice, state: 'settled' as const, failed: Boolean(wait.failed), message, node };
  screen.knowledge_record_agent = { ...agent, workflow: settled };
}
