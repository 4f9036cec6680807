import { refusalOf } from '../session/answers';
import { Failure } from '../session/failures';
import { type AskOptions, ask, type Shape } from '../session/reading';
import { is_session_over, type Owner } from '../session/session-owner';
import type { RequestArgs } from '../session/types';

/** What an editor shows in its own place for errors: the server's words, where it gave any. */
export function reason_of({ kind, error }: Failure, otherwise: string): string {
  if (kind === 'unreachable') return 'Request failed';
  return kind === 'refused' && error !== kind ? error : otherwise;
}

/** What a path answers. Anything else throws, with the reason to show. */
export function expect_answer<T>(answer: unknown, fits: Shape<T>, otherwise: string): T {
  if (answer instanceof Failure) throw new Error(reason_of(answer, otherwise));
  if (fits(answer)) return answer;
  throw new Error(refusalOf(answer) || otherwise);
}

/** A read for a screen or a package, which may have waited for something: nothing is asked once its session is over. */
export async function read<T>(
  owner: Owner,
  path: string,
  args: RequestArgs,
  fits: Shape<T>,
  options?: AskOptions,
): Promise<T | Failure> {
  return is_session_over(owner) ? new Failure('ended') : ask(owner.connection, path, args, fits, options);
}
