import type { Connection } from '../session/connection/connection';
import { is_object } from '../session/requests/answers';
import { Failure } from '../session/requests/failures';
import {
  type AskOptions,
  ask,
  is_id,
  is_text,
  object_with,
  object_with_list,
  optional,
  or_empty,
  type Shape,
} from '../session/requests/reading';
import { sound_row, sound_rows } from '../session/requests/rows';
import { path_of } from './sessions';
import type { TasksAnswer } from './task-watcher';
import type {
  AgentDefinition,
  AgentSessionDetail,
  AgentSessionRecord,
  BackgroundTaskRecord,
  ChatRoomSession,
  ChatUser,
  ConversationEntry,
  HitlOption,
  HitlStep,
  PlanPlace,
  PlanSummary,
  SessionEvent,
} from './types';

// Checks for the server's answers about agents and rooms. Transcripts can be long, so only their outline is checked.

const is_list = <T>(value: unknown): value is T[] => Array.isArray(value);

export const is_session = object_with<AgentSessionRecord>({ uuid: is_text });
export const is_detail = object_with<AgentSessionDetail>({
  session: is_session,
  conversation: optional(is_list<SessionEvent>),
});
export const is_sessions = object_with_list<{ sessions: AgentSessionRecord[] }>('sessions');
const are_agents = object_with_list<{ agents: AgentDefinition[] }>('agents');
export const is_events = object_with_list<{ events: SessionEvent[] }>('events');
/** Null stands for an empty list. An answer without the member says nothing about the tasks. */
export const is_tasks = object_with<TasksAnswer>({ tasks: optional(is_list<BackgroundTaskRecord>) });

export const is_room = object_with<ChatRoomSession>({ uuid: is_text });
export const is_rooms = or_empty(is_list<ChatRoomSession>);
/** The id may be a number or a text. */
export const is_message: Shape<ConversationEntry> = (value): value is ConversationEntry =>
  is_object(value) && !value.error && is_id(value.id);
export interface RoomMessages {
  messages: ConversationEntry[];
  plan_ref?: PlanPlace | null;
  plan_refs?: PlanSummary[];
  server_time?: string;
}
export const is_messages = object_with_list<RoomMessages>('messages');

// Rows hold what agents and people wrote, so any member can have a wrong type, which would break the view that draws
// it. The readers below remove or convert such members.

const entry_texts = [
  ...(['id', 'type', 'role', 'kind', 'content', 'content_type', 'status', 'status_state'] as const),
  ...(['timestamp', 'cursor_ts', 'author_name', 'agent_session_uuid', 'runtime_status'] as const),
  ...(['attachment_name', 'mime_type', 'summary', 'url', 'plan_view_key'] as const),
  ...(['action_type', 'method_name', 'icon', 'success_message', 'tool_name', 'tool_used'] as const),
  ...(['tool', 'tool_usage_id', 'turn_step_id', 'thought', 'tool_calls_summary'] as const),
  ...(['child_session_uuid', 'delegation_target'] as const),
];
const entry_lists = ['questions', 'options', 'domain', 'entries'] as const;

type RecordLink = NonNullable<ChatRoomSession['record_link']>;

const read_options = (options: unknown) => sound_rows<HitlOption>(options, ['label']);
const read_steps = (steps: unknown) =>
  sound_rows<HitlStep>(steps, ['id', 'key', 'question'], ['options']).map(step =>
    step.options ? { ...step, options: read_options(step.options) } : step,
  );

export function read_entry<T extends SessionEvent | ConversationEntry>(row: T): T {
  const read: SessionEvent = sound_row<SessionEvent>(row, entry_texts, entry_lists);
  const { options, questions, entry, entries } = read;
  if (!options && !questions && !entry && !entries) return read as T;
  return {
    ...read,
    ...(options && { options: read_options(options) }),
    ...(questions && { questions: read_steps(questions) }),
    ...(entry && { entry: read_entries([entry])[0] }),
    ...(entries && { entries: read_entries(entries) }),
  } as T;
}
export const read_entries = <T extends SessionEvent | ConversationEntry>(rows?: readonly T[] | null): T[] =>
  (Array.isArray(rows) ? rows : []).filter(is_object).map(row => read_entry(row as unknown as T));

export const read_sessions = (rows: unknown) =>
  sound_rows<AgentSessionRecord>(rows, ['uuid', 'title', 'agent_name', 'bound_model', 'runtime_status']);
const read_detail = ({ session, conversation }: AgentSessionDetail): AgentSessionDetail => ({
  session: read_sessions([session])[0] ?? null,
  conversation: read_entries(conversation),
});
/** Reads an agent session with its conversation. */
export async function ask_session(
  connection: Connection,
  uuid: string,
  options?: AskOptions,
): Promise<AgentSessionDetail | Failure> {
  const answer = await ask(connection, path_of(uuid), {}, is_detail, options);
  return answer instanceof Failure ? answer : read_detail(answer);
}
/** Stands for a session that doesn't exist, or that was deleted. */
export const no_session: AgentSessionDetail = { session: null, conversation: [] };
/** The server doesn't know the session or no longer has it, so reading it again can't help. */
export const is_gone = (answer: unknown) => answer instanceof Failure && answer.status === 404;
export const read_tasks = (rows: unknown) =>
  sound_rows<BackgroundTaskRecord>(rows, ['uuid', 'name', 'status', 'cancel_reason', 'error_message']);
export const read_rooms = (rows: unknown) =>
  sound_rows<ChatRoomSession>(rows, ['uuid', 'name', 'kind'], ['participants'])
    .filter(is_room)
    .map(room => ({
      ...room,
      participants: sound_rows<ChatUser>(room.participants, ['name', 'email']),
      record_link: sound_rows<RecordLink>([room.record_link], ['route', 'record_name'])[0],
    }));

/** Reads the agents that the user may talk to. */
export async function ask_agents(
  connection: Connection,
  abort?: AbortController,
): Promise<AgentDefinition[] | Failure> {
  const answer = await ask(connection, '/ai/agents', {}, are_agents, { abort });
  return answer instanceof Failure
    ? answer
    : sound_rows(answer.agents, ['name', 'description', 'presentation_message'], ['teams', 'levels']);
}

/** Servers answer an upload with the id of the new file, or with an object that has this `id`. */
export const is_upload = (value: unknown): value is object | number | string =>
  Number(is_object(value) ? value.id : typeof value === 'boolean' ? 0 : value) > 0;

/** For callers that don't need to know why a read failed. */
export const or_false = <T>(answer: T | Failure): T | false => (answer instanceof Failure ? false : answer);
