/*
 * Checks how a room's messages and participants are told apart from the signed-in user, here id 1,
 * "Ana Weller".
 */
import { expect, test } from 'vitest';
import type { Connection } from '../../session/connection/connection';
import { read_rooms } from '../reading';
import { others_in, tell_colleagues } from './people';

const connection = { user_context: { base_values: { id: 1, name: 'Ana Weller' } } } as unknown as Connection;
const said = (role: string, author_name: string) => ({ kind: 'human', role, author_name, content: 'Hello' });

test('a message of the reader stays their own where the room has another name for them and its people are unknown', () => {
  const rows = [said('user', 'Ana'), said('assistant', 'Ben Tanaka')];
  // Ben's role "assistant" means the roles differ, so names don't decide, and "Ana" isn't taken
  // for a colleague.
  const is_colleague = tell_colleagues(rows, undefined, connection);
  expect(rows.map(is_colleague)).toEqual([false, false]);
});

test('a user is alone in a room only if the server says so', () => {
  const [ana, ben] = [1, 2].map(id => ({ id, name: `User ${id}` }));
  // A list with only the reader gives [], but a missing one must stay undefined.
  const rooms = read_rooms([[ana], [ana, ben], undefined].map(participants => ({ uuid: 'r', participants })));
  expect(rooms.map(room => others_in(room, connection))).toEqual([[], [ben], undefined]);
});
