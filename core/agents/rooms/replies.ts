import { translated } from '../../session/language/translated';
import { same_id } from '../../session/requests/answers';
import { is_lost, plain_answer, tell_failure } from '../../session/requests/failures';
import { is_done } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { refusal } from '../conversation';
import { is_pending } from '../entries';
import { answer_text } from '../question-steps';
import type { ChatEntryClick } from '../types';
import { room_path } from './event-bus';
import type { ChatRoomManager } from './manager';

/**
 * Sends the answer to an agent's question as a message. It begins with the agent's name, because agents in a room only
 * read messages that mention them.
 */
export async function answer_question(room: ChatRoomManager, click: ChatEntryClick): Promise<unknown> {
  const { id, author_name } = click;
  if (!author_name) return tell_how_to_answer(room);
  const text = answer_text(click);
  // A second quick press comes before the view has closed the question.
  if (!text || !is_pending(room.entries.find(entry => entry.id === id)?.status)) return refusal;
  const sent = await room.submit(`@${author_name} ${text}`);
  return sent === refusal ? refusal : { done: true };
}

function tell_how_to_answer({ connection }: ChatRoomManager) {
  const message = translated(connection.locale, 'Write your answer below, and mention the agent with @.');
  connection.notifications.addSnack({ message, level: 'info' });
  return refusal;
}

/** Sends the user's decision about an agent's plan. */
export async function decide(room: ChatRoomManager, click: ChatEntryClick): Promise<unknown> {
  const { agent_session_uuid, hitl_action, reason = '', feedback = '', db_id = null } = click;
  const uuid = room.active_session_uuid;
  if (!uuid || !agent_session_uuid || !hitl_action) return undefined;
  const was_decided = () => {
    const entry = room.entries.find(({ id }) => same_id(id, click.id));
    return !!entry && !is_pending(entry.status) && entry.status !== click.status;
  };
  // A colleague may have decided since the last poll.
  await room.event_bus?.flush();
  if (room.active_session_uuid !== uuid || was_decided()) return refusal;
  if (room.load_failed) {
    tell_failure(room, 'unreachable');
    return refusal;
  }
  const body = { agent_session_uuid, action: hitl_action, reason, feedback, message_db_id: db_id };
  const path = `${room_path(uuid)}/plan_action`;
  const answer = await write(room, 'POST', path, body, is_done, { if_lost: 'caller' });
  if (room.active_session_uuid !== uuid) return plain_answer(answer);
  await room.event_bus?.flush();
  if (!is_lost(answer)) return plain_answer(answer);
  // The answer was lost. The entry's status in the room tells whether the decision arrived.
  if (was_decided()) return { done: true };
  tell_failure(room, room.load_failed ? 'uncertain' : 'repeat');
  return plain_answer(answer);
}
