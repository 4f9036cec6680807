import { refusal_of } from '../session/requests/answers';
import { Failure } from '../session/requests/failures';
import { type AskOptions, ask, type Shape } from '../session/requests/reading';
import { is_session_over, type Owner } from '../session/session-owner';
import type { RequestArgs } from '../session/types';

/** The error text that an editor shows: the server's message, if it sent one. */
export function reason_of({ kind, error }: Failure, otherwise: string): string {
  if (kind === 'unreachable') return 'Request failed';
  return kind === 'refused' && error !== kind ? error : otherwise;
}

/** Returns an answer that has the expected shape. Otherwise throws an error with a message for the user. */
export function expect_answer<T>(answer: unknown, fits: Shape<T>, otherwise: string): T {
  if (answer instanceof Failure) throw new Error(reason_of(answer, otherwise));
  if (fits(answer)) return answer;
  throw new Error(refusal_of(answer) || otherwise);
}

/** Like `ask`, but sends nothing if the owner's session has ended. The caller may have waited for other work. */
export async function read<T>(
  owner: Owner,
  path: string,
  args: RequestArgs,
  fits: Shape<T>,
  options?: AskOptions,
): Promise<T | Failure> {
  return is_session_over(owner) ? new Failure('ended') : ask(owner.connection, path, args, fits, options);
}
