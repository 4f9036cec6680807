/*
 * Lets a test steer and inspect the server's world over HTTP: set faults, refill the data, read
 * requests and the outbox, query records by domain and send notifications. The `/__dev` handlers
 * act on the same `world` that they are given, so what one call changes is there for the next.
 */
import { users } from '../data/users.ts';
import { matcher, read_domain } from '../db/domain.ts';
import type { Fault } from '../faults.ts';
import { type Call, Refusal } from '../http.ts';
import { routes } from '../router.ts';

/** Controls for tests and for trying things out, outside the business server's own paths. */
export const dev_routes = routes(
  {
    'GET /__dev/faults': ({ world }) => world.faults.list(),
    'POST /__dev/faults': ({ world, args }) => {
      if (typeof args.path !== 'string') throw new Refusal(400, 'A fault needs a path');
      world.faults.add(args as Fault);
      return world.faults.list();
    },
    'DELETE /__dev/faults': ({ world, args }) => {
      world.faults.clear(args.path);
      return [];
    },
    'POST /__dev/reset': ({ world }) => {
      world.refill();
      return { done: true };
    },
    'GET /__dev/requests': ({ world, args }) =>
      world.requests.filter(request => !args.path || request.path.startsWith(args.path)),
    'GET /__dev/records/:model': ({ world, params, args }) =>
      world.db
        .all(params.model ?? '')
        .filter(row =>
          matcher(read_domain(args.search), world.today)(path => world.db.value(params.model!, row, path)),
        ),
    'GET /__dev/outbox': ({ world }) => world.outbox,
    'POST /__dev/settle': ({ world, args }) => {
      // Paces are set before anything is settled or advanced, so the new values are in place for
      // the work below.
      Object.assign(world.workflows.pace, args.pace);
      // Compared with undefined so that a pace of 0 is taken as a value. One number serves both
      // agents and rooms.
      if (args.pace?.agents !== undefined) world.agents.pace = world.rooms.pace = args.pace.agents;
      if (args.pace?.queue !== undefined) world.agents.queue = args.pace.queue;
      world.workflows.settle();
      world.agents.advance(Number.POSITIVE_INFINITY);
      world.rooms.advance(Number.POSITIVE_INFINITY);
      return { done: true };
    },
    'POST /__dev/sign_out': ({ world, args }) => {
      world.sign_out(args.user);
      return { done: true };
    },
    'POST /__dev/notify': ({ world, args }) => {
      // An empty body is enough: it sends the title Hello to user 1.
      const { user = 1, title = 'Hello', ...more } = args;
      return world.notify(user, { ...more, title });
    },
    // The authentication proxy: which hosts an e-mail address may sign in to.
    'GET /mid/v1/user/hosts': ({ args, origin }: Call) => {
      const user = users.find(each => each.email === args.email);
      if (!user) return [];
      // Both names lead to the same origin; the second one gives users with the language es a
      // choice of hosts.
      const names = user.lang === 'es' ? ['Harbour', 'Harbour (second entrance)'] : ['Harbour'];
      return names.map(name => ({ address: origin, name }));
    },
  },
  true,
);
