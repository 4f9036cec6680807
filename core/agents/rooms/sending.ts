import { runInAction } from 'mobx';
import type { LiveContext } from '../../screens/screen/chat';
import { is_session_over } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { refusal } from '../conversation';
import { client_id } from '../entries';
import type { ComposerSubmitOptions } from '../types';
import { room_key } from '../unsent/keys';
import { OwnMessage } from '../unsent/written';
import type { ChatRoomManager } from './manager';
import { room_for_message } from './new-room';
import type { RoomMessage } from './outbox';
import { own_name } from './people';

export interface SendOptions {
  mentions?: ComposerSubmitOptions['mentions'];
  attachment_ids?: number[] | null;
}

const may_mention_agents = (mentions: SendOptions['mentions']) =>
  !!(mentions?.agents.length || mentions?.typed?.length);

/** Shows a message in the room and sends it. See `ChatRoomManager.send`. */
export async function send_message(
  manager: ChatRoomManager,
  text: string,
  { mentions = null, attachment_ids }: SendOptions,
): Promise<unknown> {
  const content = text.trim();
  if (!content) return undefined;
  const id = client_id('cmsg');
  const timestamp = new Date().toISOString();
  const context = may_mention_agents(mentions) ? manager._live_context() : null;
  const in_room = manager.active_session?.participants?.map(user => user.id);
  const body = {
    content,
    client_msg_id: id,
    mentions: mentions?.typed && in_room ? { ...mentions, in_room } : mentions,
    ...(attachment_ids?.length && { attachment_ids }),
    ...(context && { context }),
  };
  // The view groups a user's messages by the author's name, so the new one gets the name of the earlier ones.
  const earlier = manager.entries.findLast(({ role }) => role === 'user');
  const author_name = earlier ? earlier.author_name : own_name(manager.connection);
  const echo = {
    id,
    db_id: null,
    kind: 'human',
    role: 'user',
    content,
    content_type: 'text',
    ...(author_name && { author_name }),
    timestamp,
    cursor_ts: timestamp,
  };
  const message = new OwnMessage<RequestArgs>(id, body, [echo], manager.event_bus?.last_since);
  manager.unsent.add(message);
  const answer = await deliver(manager, message);
  if (answer === refusal) message.drop();
  return answer;
}

export async function resend_message(manager: ChatRoomManager, id?: string): Promise<unknown> {
  const message = manager.unsent.failed(id);
  if (!message) return undefined;
  const answer = await deliver(manager, message as RoomMessage);
  if (answer === refusal) runInAction(() => (message.status = 'failed'));
  return answer;
}

/** Puts a message into the outbox of its room, which may have to be created first. */
async function deliver(manager: ChatRoomManager, message: RoomMessage): Promise<unknown> {
  const { unsent_store, clock } = manager;
  runInAction(() => (message.status = 'sending'));
  manager._count_sending(1);
  try {
    const room = await room_for_message(manager);
    if (!room || is_session_over(manager)) return refusal;
    unsent_store.in_conversation(room_key(room)).add(message);
    const answer = await unsent_store.outbox.send(room, message, clock);
    const { mentions, attachment_ids } = message.body as SendOptions;
    // The server adds entries for files, and agents answer at once.
    const is_followed = may_mention_agents(mentions) || attachment_ids?.length;
    if (is_followed && manager.active_session_uuid === room) await manager.event_bus?.flush();
    return answer;
  } finally {
    manager._count_sending(-1);
  }
}

/** Describes what the screen shows, for agents that a message mentions. */
export function live_context(manager: ChatRoomManager): Partial<LiveContext> | null {
  const { anchor_kind, record_id, screen } = manager;
  let context: Partial<LiveContext> | null = null;
  try {
    context = screen?.get_live_context?.() ?? null;
  } catch {
    // Send the message without its context.
  }
  const is_about_record = anchor_kind === 'record' && record_id;
  return is_about_record ? { ...context, active_record: record_id } : context;
}
