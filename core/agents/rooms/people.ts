import type { Connection } from '../../session/connection/connection';
import type { Missing } from '../../session/connection/recovery';
import { same_id } from '../../session/requests/answers';
import { Failure } from '../../session/requests/failures';
import { ask, or_empty } from '../../session/requests/reading';
import { sound_rows } from '../../session/requests/rows';
import type { ChatRoomSession, ChatUser, ConversationEntry, MentionSuggestion } from '../types';

const are_people = or_empty<ChatUser>(Array.isArray);

/**
 * Reads a list of people or agents. If one has no name, the mail address stands for it. Gives a failure only if the
 * server can't be reached.
 */
async function ask_named(
  connection: Connection,
  path: string,
  args: { query?: string } = {},
  again?: Missing,
): Promise<ChatUser[] | Failure> {
  const answer = await ask(connection, path, args, are_people, { again });
  if (answer instanceof Failure) return answer.kind === 'unreachable' ? answer : [];
  return sound_rows<ChatUser>(answer, ['name', 'email'])
    .map(user => ({ ...user, name: user.name || user.email || '' }))
    .filter(({ name }) => name);
}

const me = ({ user_context }: Connection) => (user_context ? user_context.base_values : {});

/**
 * Whether another person or an agent wrote the message. Some servers give the role "user" to the messages of all
 * people, so the author's name is compared, too.
 */
export const is_from_others = ({ role, author_name }: ConversationEntry, connection: Connection) =>
  role !== 'user' || (!!author_name && author_name !== me(connection).name);

/** The id of the signed-in user. */
export const own_id = (connection: Connection): unknown => me(connection).id;

/**
 * The participants of a room besides the signed-in user. Undefined if they are unknown: the user is one of them, so a
 * room without any is one whose participants the server has left out.
 */
export const others_in = ({ participants }: ChatRoomSession, connection: Connection) =>
  participants?.length ? participants.filter(({ id }) => !same_id(id, own_id(connection))) : undefined;

/** The name of the signed-in user, if it is known. */
export const own_name = (connection: Connection) => {
  const { name } = me(connection);
  return typeof name === 'string' && name ? name : undefined;
};

/**
 * Makes a test for messages of colleagues. They are participants of the room, or have joined after the participants
 * were read.
 */
export function tell_colleagues(
  rows: readonly ConversationEntry[],
  people: readonly ChatUser[] = [],
  connection: Connection,
) {
  const is_reader = ({ id }: ChatUser) => same_id(id, own_id(connection));
  const own = new Set([own_name(connection), people.find(is_reader)?.name]);
  const others = new Set(
    people.filter(user => !is_reader(user) && !own.has(user.name)).map(({ name }) => name),
  );
  // The role "user" normally marks the signed-in user's own messages, even if this room has another name for that user.
  // If all people have this role, the author's name decides. A single author may be the user under that other name,
  // unless the room's people are unknown: then the room isn't in the user's list.
  const authors = new Set(rows.flatMap(({ kind, author_name }) => (kind === 'human' && author_name) || []));
  const have_one_role = rows.every(({ role, kind }) => role === 'user' || kind !== 'human');
  const are_unknown = !people.length && !!own_name(connection);
  const name_decides = have_one_role && (authors.size > 1 || are_unknown);
  return ({ role, author_name }: ConversationEntry) =>
    !!author_name && (others.has(author_name) || (role === 'user' && name_decides && !own.has(author_name)));
}

const shown = new WeakMap<ConversationEntry, ConversationEntry>();

/** Gives a colleague's message the role and the kind that views expect. The same entry always gives the same object. */
export function as_colleague(entry: ConversationEntry): ConversationEntry {
  if (entry.role !== 'user' && entry.kind === 'human') return entry;
  const known = shown.get(entry) ?? { ...entry, role: 'assistant', kind: 'human' };
  shown.set(entry, known);
  return known;
}

const or_none = <T>(found: T[] | Failure): T[] => (found instanceof Failure ? [] : found);
const ask_users = (connection: Connection, query: string, again?: Missing) =>
  ask_named(connection, '/chat/mention/users', { query: query.trim() }, again);

/** Empty if the server can't be reached; `again` then runs once it can. */
export const search_users = async (
  connection: Connection,
  query: string,
  again?: Missing,
): Promise<ChatUser[]> => or_none(await ask_users(connection, query, again));

/** The suggestions after an "@". Empty if the server can't be reached. */
export const search_mentions = async (connection: Connection, query: string): Promise<MentionSuggestion[]> =>
  or_none(await find_mentions(connection, query));

/** The agents and people whose names contain the query, agents first. */
export async function find_mentions(
  connection: Connection,
  query: string,
): Promise<MentionSuggestion[] | Failure> {
  const text = query.trim().toLowerCase();
  const { user_context } = connection;
  const [users, agents] = await Promise.all([
    ask_users(connection, query),
    user_context && user_context.ai_enabled ? ask_named(connection, '/chat/mention/agents') : [],
  ]);
  if (users instanceof Failure) return users;
  if (agents instanceof Failure) return agents;
  return [
    ...agents
      .filter(({ name }) => name.toLowerCase().includes(text))
      .map(({ id, name }) => ({ type: 'agent' as const, id, label: name })),
    ...users.map(({ id, name, email }) => ({ type: 'user' as const, id, label: name, email })),
  ];
}
