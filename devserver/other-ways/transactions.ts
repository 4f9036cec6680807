import type { User } from '../data/users.ts';
import type { Values } from '../http.ts';

/** Models whose records nobody names once they are made. */
const unnamed = new Set(['task']);

/** Of work that is done some servers keep no more than that it is done, and perhaps on which records. */
export function done_in_their_way(user: User, done: Values): Values {
  if (!user.other_ways || done.status !== 'done') return done;
  const { _id, _rev, status, user: by, doc_type, args, update_records } = done;
  const { model } = args as Values;
  return { _id, _rev, status, user: by, doc_type, ...(!unnamed.has(String(model)) && { update_records }) };
}
