import type { User } from '../data/users.ts';
import type { Values } from '../http.ts';

/** Models whose finished transactions don't name the records that they changed. */
export const unnamed = new Set(['task']);

/**
 * A finished offline transaction. Some servers keep only its status, for which they have their own word, and perhaps the
 * ids of its records.
 */
export function done_in_their_way(user: User, done: Values): Values {
  if (!user.other_ways || done.status !== 'done') return done;
  const { _id, _rev, user: by, doc_type, args, update_records } = done;
  const { model } = args as Values;
  const named = !unnamed.has(String(model)) && { update_records };
  return { _id, _rev, status: 'stored', user: by, doc_type, ...named };
}
