import { isRecord } from '../session/answers';
import { Failure } from '../session/failures';
import { is_text, object_with, optional, type Shape } from '../session/reading';
import type {
  AgentDefinition,
  AgentSessionDetail,
  AgentSessionRecord,
  BackgroundTaskRecord,
  ChatRoomSession,
  ConversationEntry,
  PlanPlace,
  PlanSummary,
  SessionEvent,
} from './types';

// What the paths of agents and rooms answer. Transcripts can be long: only their outline is checked.

const is_list = <T>(value: unknown): value is T[] => Array.isArray(value);

export const is_session = object_with<AgentSessionRecord>({ uuid: is_text });
export const is_detail = object_with<AgentSessionDetail>({
  session: is_session,
  conversation: optional(is_list<SessionEvent>),
});
export const is_sessions = object_with<{ sessions: AgentSessionRecord[] }>({ sessions: is_list });
export const is_agents = object_with<{ agents: AgentDefinition[] }>({ agents: is_list });
export const is_events = object_with<{ events: SessionEvent[] }>({ events: is_list });
export const is_tasks = object_with<{ tasks: BackgroundTaskRecord[]; session_runtime_status?: string }>({
  tasks: is_list,
});

export const is_room = object_with<ChatRoomSession>({ uuid: is_text });
export const is_rooms: Shape<ChatRoomSession[]> = is_list;
export const is_message = object_with<ConversationEntry>({ id: is_text });
export interface RoomMessages {
  messages: ConversationEntry[];
  plan_ref?: PlanPlace | null;
  plan_refs?: PlanSummary[];
  server_time?: string;
}
export const is_messages = object_with<RoomMessages>({ messages: is_list });

/** An upload answers the id, or an object with it. */
export const is_upload = (value: unknown): value is object | number | string =>
  Number(isRecord(value) ? value.id : typeof value === 'boolean' ? 0 : value) > 0;

/** For readers that only need to know whether something was read. */
export const or_false = <T>(answer: T | Failure): T | false => (answer instanceof Failure ? false : answer);
