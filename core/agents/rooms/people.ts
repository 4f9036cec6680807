import type { Connection } from '../../session/connection/connection';
import { Failure } from '../../session/failures';
import { ask, type Shape } from '../../session/reading';
import { sound_rows } from '../../session/rows';
import type { ChatUser, MentionSuggestion } from '../types';

const is_list: Shape<ChatUser[]> = Array.isArray;

/** Who has no name goes by their address. */
async function ask_named(connection: Connection, path: string, args: { query?: string } = {}) {
  const answer = await ask(connection, path, args, is_list);
  if (answer instanceof Failure) return [];
  return sound_rows<ChatUser>(answer, ['name', 'email'])
    .map(user => ({ ...user, name: user.name || user.email || '' }))
    .filter(({ name }) => name);
}

export const search_users = (connection: Connection, query: string): Promise<ChatUser[]> =>
  ask_named(connection, '/chat/mention/users', { query: query.trim() });

/** Whom an "@" may mean: agents first. */
export async function search_mentions(connection: Connection, query: string): Promise<MentionSuggestion[]> {
  const text = query.trim().toLowerCase();
  const { user_context } = connection;
  const [users, agents] = await Promise.all([
    search_users(connection, query),
    user_context && user_context.ai_enabled ? ask_named(connection, '/chat/mention/agents') : [],
  ]);
  return [
    ...agents
      .filter(({ name }) => name.toLowerCase().includes(text))
      .map(({ id, name }) => ({ type: 'agent' as const, id, label: name })),
    ...users.map(({ id, name, email }) => ({ type: 'user' as const, id, label: name, email })),
  ];
}
