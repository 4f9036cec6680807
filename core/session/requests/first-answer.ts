import { uptime } from '../../expr/clock';
import { at_most } from '../../expr/common/at-most';
import type { Connection } from '../connection/connection';
import { usual_silence } from '../connection/timeout';
import { last_large_move } from '../connection/transfer';
import { is_session_over, type Owner } from '../session-owner';
import { Failure, is_lost, may_succeed_later } from './failures';

/** Milliseconds. */
export const shortest_wait = 8000;
/** How long each server has for an answer before a question is sent again. */
const waits = new WeakMap<Connection, number>();

/** A server that needs long for its answers must not get each question twice. Quick answers shorten the wait again. */
function note_answer_time(connection: Connection, time: number) {
  const wait = waits.get(connection) ?? shortest_wait;
  waits.set(connection, Math.max(shortest_wait, 1.5 * time, 0.95 * wait));
}

/** Options for `ask` and `write`. */
interface Attempt {
  abort: AbortController;
  timeout?: number;
}

/**
 * For questions that change nothing on the server. On a weak line, a request can get lost without an error, which shows only
 * after a minute. So the question is sent once more after some seconds, and the first answer counts, also a refusal. A
 * question that is no longer wanted by then is given up.
 */
export async function first_answer<T extends object | null>(
  owner: Owner,
  send: (attempt: Attempt) => Promise<T | Failure>,
  is_wanted = () => true,
): Promise<T | Failure> {
  const { connection } = owner;
  const wait = waits.get(connection) ?? shortest_wait;
  const abort = new AbortController();
  const began = uptime();
  const first = send({ abort }).then(answer => {
    if (!is_lost(answer) && !abort.signal.aborted) note_answer_time(connection, uptime() - began);
    return answer;
  });
  const early = await at_most(wait, first);
  if (early !== undefined) return early;
  if (!is_wanted()) abort.abort();
  // Behind a large file, answers are late, and another request would make them later.
  const is_late = last_large_move() > 0;
  if (abort.signal.aborted || is_late || connection.offline_mode || is_session_over(owner)) return first;

  const both = [first, send({ abort, timeout: usual_silence - wait })];
  let answer = await Promise.race(both);
  // The other request may still be answered. Offline, the user doesn't wait for that.
  const has_failed = (each: unknown) => each instanceof Failure && may_succeed_later(each);
  if (has_failed(answer) && !connection.offline_mode)
    answer = (await Promise.all(both)).find(each => !has_failed(each)) ?? answer;
  abort.abort();
  return answer;
}
