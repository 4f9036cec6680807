/*
 * Passes chat requests on to `world.rooms`, which keeps the rooms and messages. Handlers give it
 * the signed-in user along with the room's uuid and convert arguments on the way, such as lists of
 * ids and flags. Files take two steps: `upload` stores one and returns its id, and a message sent
 * later refers to it. The two mention routes read the lists of users and agents directly.
 */
import { agents } from '../data/agents.ts';
import { users } from '../data/users.ts';
import { type Call, structured } from '../http.ts';
import { routes } from '../router.ts';
import { read_file } from './rows.ts';

/**
 * Reads a list of ids from a request, with an empty list as the fallback, so callers needn't
 * handle a missing one.
 */
const numbers = (value: unknown) => structured<number[]>(value, []);

/** Stores a file, which a later message attaches by its id. */
function upload({ world, args, params, session }: Call) {
  world.rooms.messages(session.user, params.uuid, '9'); // throws if the user may not see the room
  // Comes after the check above, so a refused user leaves no stored file behind. The file's `name`
  // is kept as `filename`.
  const { name, ...content } = read_file(args);
  return { id: world.db.insert('attachment', { ...content, filename: name }).id };
}

function people({ args }: Call) {
  // An empty query is part of any text and so lists all users.
  const text = String(args.query ?? '').toLowerCase();
  return users
    .filter(user => `${user.name} ${user.email}`.toLowerCase().includes(text))
    .map(({ id, name, email }) => ({ id, name, email }));
}

export const chat_routes = routes({
  'GET /chat/rooms': ({ world, session, args }) =>
    world.rooms.of_anchor(session.user, { ...args, record_ids: numbers(args.record_ids) }),
  'POST /chat/rooms': ({ world, session, args }) => world.rooms.open(session.user, args),
  'GET /chat/inbox': ({ world, session, args }) =>
    world.rooms.inbox(session.user, ['1', 'true'].includes(String(args.archived))),
  'GET /chat/unread': ({ world, session, args }) =>
    world.rooms.unread(session.user, args.view_id, numbers(args.record_ids)),
  'PATCH /chat/sessions/:uuid': ({ world, session, args, params }) =>
    world.rooms.rename(session.user, params.uuid, String(args.name)),
  'DELETE /chat/sessions/:uuid': ({ world, session, params }) => {
    // The room's own result is not passed on. The fixed reply is reached only if nothing was
    // thrown, here and in the handlers below that answer `done`.
    world.rooms.remove(session.user, params.uuid);
    return { success: true };
  },
  'POST /chat/sessions/:uuid/archive': ({ world, session, params, args }) => {
    world.rooms.archive(session.user, params.uuid, !!args.archived);
    return { done: true };
  },
  'POST /chat/sessions/:uuid/read': ({ world, session, params }) => {
    world.rooms.mark_read(session.user, params.uuid);
    return { done: true };
  },
  'POST /chat/rooms/:uuid/participants': ({ world, session, params, args }) =>
    world.rooms.change_participants(session.user, params.uuid, numbers(args.add), numbers(args.remove)),
  'GET /chat/sessions/:uuid/messages': ({ world, session, params, args }) =>
    world.rooms.messages(session.user, params.uuid, args.since),
  'POST /chat/sessions/:uuid/messages': ({ world, session, params, args }) =>
    world.rooms.send(session.user, params.uuid, args as Parameters<typeof world.rooms.send>[2]),
  'POST /chat/rooms/:uuid/attachments': upload,
  'POST /chat/rooms/:uuid/plan_action': ({ world, session, params, args }) => {
    world.rooms.decide(session.user, params.uuid, args);
    return { done: true };
  },
  'GET /chat/mention/users': people,
  'GET /chat/mention/agents': () => agents.map(({ id, name }) => ({ id, name })),
});
