import type { Clause } from '../expr/types';
import { failed_at_network, is_object } from './answers';
import type { SentRecords } from './connection/requests';
import { Failure, is_lost, message_of_lost, tell_failure } from './failures';
import { as_read, type Shape } from './reading';
import { is_session_over, type Owner } from './session-owner';
import type { RequestArgs } from './types';

export type WriteMethod = 'POST' | 'PUT' | 'PATCH' | 'DELETE';

export interface WriteOptions {
  /**
   * What it means that no answer came, for who might press again. "repeat": it does nothing twice, as a record that
   * is saved by its id. "unreachable": neither does it, and no changes wait, as of a deletion. "uncertain": it would be
   * done twice, as a mail that is sent. "caller": who called looks first whether it was done, and tells the user.
   */
  if_lost?: 'repeat' | 'unreachable' | 'uncertain' | 'caller';
  /** Nobody asked for it: its failures show no message. */
  silent?: boolean;
  /** Answers the `Response`, also that of a refusal: who called reads it, and tells the user. */
  raw?: boolean;
  /** Milliseconds to wait for an answer, which then counts as lost. */
  patience?: number;
  /** The records that it is about: see `DispatchOptions`. */
  about?: SentRecords;
  /** For a creation that may have been done: see `DispatchOptions`. */
  doubt?: Clause[];
  /** Of waiting work: see `DispatchOptions`. */
  context?: string;
}

/**
 * The way of every write. It answers what the server said, or a `Failure` of which the user has been told. What still
 * waited for something when its session ended doesn't go out under the name of whoever signs in next.
 *
 *     const saved = await write(this, 'POST', '/labels/save', { name }, is_label);
 *     if (saved instanceof Failure) return; // what was typed stays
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
    patience,
    about,
    doubt,
    context,
  }: WriteOptions = {},
): Promise<T | Failure> {
  if (is_session_over(owner)) return new Failure('ended');
  const { connection } = owner;
  const options = { fits, silent, patience, about, doubt, context };
  const given = await connection.dispatch(method, path, { ...body }, raw, false, false, false, options);
  const answer = as_outcome(given, fits);
  if (answer instanceof Failure && is_session_over(owner)) {
    // What was done counts, whoever is there by now. What may have been done is for who looks first to remember.
    return is_lost(answer) && if_lost === 'caller' ? answer : new Failure('ended');
  }
  if (is_lost(answer) && !silent && if_lost !== 'caller')
    tell_failure(owner, message_of_lost(answer, if_lost));
  return answer;
}

/** The device may answer in the server's place, in its own words. */
function as_outcome<T>(answer: unknown, fits: Shape<T>): T | Failure {
  if (answer instanceof Failure) return answer;
  if (fits(answer)) return as_read(answer, fits);
  if (is_object(answer) && answer.error && !failed_at_network(answer))
    return new Failure('refused', String(answer.error), answer);
  // False: it has said why.
  return new Failure(answer === false ? 'refused' : 'unreachable');
}
