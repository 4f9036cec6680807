import type { Json } from '../expr/types';
import { isRecord, succeeded } from '../session/answers';
import type { Connection } from '../session/connection/connection';
import type {
  AgentSessionDetail,
  AgentSessionRecord,
  BackgroundTaskRecord,
  ChatRoomSession,
  ConversationEntry,
  SessionEvent,
} from './types';

/** Sends a request that a later event may have to abandon. */
export function ask(
  connection: Connection,
  method: string,
  path: string,
  args: Json = {},
  request = new AbortController(),
): Promise<Json> {
  return connection.dispatch(method, path, args, false, false, false, request);
}

/** The same for what nobody asked for: its failures are not told. */
export function poll(
  connection: Connection,
  path: string,
  args: Json = {},
  request = new AbortController(),
): Promise<Json> {
  return connection.dispatch('GET', path, args, false, false, false, request, { silent: true });
}

/** What a failed or abandoned read gives is no answer; nobody is told. */
export const quietly = <T>(answer: Promise<T>): Promise<T | undefined> => answer.catch(() => undefined);

// One reader for each kind of answer: what it should be, or nothing.

const records = <T>(list: unknown): T[] | undefined =>
  Array.isArray(list) ? (list.filter(isRecord) as T[]) : undefined;
const member = <T>(answer: unknown, name: string): T[] | undefined =>
  isRecord(answer) ? records<T>(answer[name]) : undefined;
const identified = <T>(answer: unknown): T | undefined =>
  isRecord(answer) && answer.uuid && !answer.error ? (answer as T) : undefined;

export const read_session = (answer: unknown) => identified<AgentSessionRecord>(answer);
export const read_room = (answer: unknown) => identified<ChatRoomSession>(answer);
export const read_rooms = (answer: unknown) => records<ChatRoomSession>(answer);
export const read_sessions = (answer: unknown) => member<AgentSessionRecord>(answer, 'sessions');
export const read_events = (answer: unknown) => member<SessionEvent>(answer, 'events');
export const read_tasks = (answer: unknown) => member<BackgroundTaskRecord>(answer, 'tasks');
export const read_messages = (answer: unknown) => member<ConversationEntry>(answer, 'messages');

export function read_detail(answer: unknown): AgentSessionDetail | undefined {
  const session = isRecord(answer) && read_session(answer.session);
  return session ? { session, conversation: member<SessionEvent>(answer, 'conversation') ?? [] } : undefined;
}

/** An upload answers the id, or an object with it. */
export function read_attachment_id(answer: unknown): number {
  const id = Number((isRecord(answer) ? answer.id : answer) || Number.NaN);
  if (Number.isNaN(id) || typeof answer === 'boolean')
    throw new Error('Upload failed: no attachment id returned');
  return id;
}

/** A server that has nothing to say (204) has done it all the same. */
export const was_done = (answer: unknown): boolean => answer === null || succeeded(answer);
