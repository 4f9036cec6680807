import type { Doubt, SentRecords } from '../connection/requests';
import { is_session_over, type Owner } from '../session-owner';
import type { RequestArgs } from '../types';
import { failed_at_network, is_object } from './answers';
import { Failure, is_lost, message_of_lost, tell_failure } from './failures';
import { as_read, type Shape } from './reading';

export type WriteMethod = 'POST' | 'PUT' | 'PATCH' | 'DELETE';

export interface WriteOptions {
  /**
   * What to tell the user when no answer came. The write may have been done all the same.
   *
   * - "repeat": it can be sent again, like the save of a record by its id.
   * - "unreachable": the same, but no changes wait for it, as with a deletion.
   * - "uncertain": sending it again would do it twice, like a mail.
   * - "caller": nothing. The caller finds out whether it was done, and tells the user.
   */
  if_lost?: 'repeat' | 'unreachable' | 'uncertain' | 'caller';
  /** Shows no failures to the user. For writes that the app sends by itself. */
  silent?: boolean;
  /** Gives the `Response`, even of a refusal. The caller reads it and tells the user. */
  raw?: boolean;
  /** Milliseconds to wait for an answer before it counts as lost. */
  timeout?: number;
  /** The records that the write concerns: see `DispatchOptions`. */
  about?: SentRecords;
  /** For a creation that may have been done: see `DispatchOptions`. */
  doubt?: Doubt;
  /** For offline work: see `DispatchOptions`. */
  context?: string;
  /** Only for questions that change nothing on the server. */
  abort?: AbortController;
}

/**
 * All writes go through this function. It gives the server's answer, or a `Failure` that the user has been told of. A
 * write isn't sent after its session has ended, because the server would take it for the next user's.
 *
 *     const saved = await write(this, 'POST', '/labels/save', { name }, is_label);
 *     if (saved instanceof Failure) return; // the typed name stays
 */
export async function write<T>(
  owner: Owner,
  method: WriteMethod,
  path: string,
  body: RequestArgs,
  fits: Shape<T>,
  {
    if_lost = method === 'DELETE' ? 'unreachable' : 'repeat',
    silent = false,
    raw = false,
    timeout,
    about,
    doubt,
    context,
    abort,
  }: WriteOptions = {},
): Promise<T | Failure> {
  if (is_session_over(owner)) return new Failure('ended');
  const { connection } = owner;
  const options = { fits, silent, timeout, about, doubt, context };
  const given = await connection.dispatch(method, path, { ...body }, raw, false, false, abort, options);
  const answer = as_outcome(given, fits);
  if (answer instanceof Failure && is_session_over(owner)) {
    // A write that was done counts even after its session. A caller who handles lost answers learns of this one.
    return is_lost(answer) && if_lost === 'caller' ? answer : new Failure('ended');
  }
  if (is_lost(answer) && !silent && if_lost !== 'caller')
    tell_failure(owner, message_of_lost(answer, if_lost));
  return answer;
}

/** The device may answer instead of the server. Its failures are converted here. */
function as_outcome<T>(answer: unknown, fits: Shape<T>): T | Failure {
  if (answer instanceof Failure) return answer;
  if (fits(answer)) return as_read(answer, fits);
  if (is_object(answer) && answer.error && !failed_at_network(answer))
    return new Failure('refused', String(answer.error), answer);
  // False means that the user has been told why.
  return new Failure(answer === false ? 'refused' : 'unreachable');
}
