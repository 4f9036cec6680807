import type { Screen } from '../screens/screen/screen';
import { failedAtNetwork, isRecord, Unreachable } from '../session/answers';
import { tellUnsent } from '../session/network-failure';
import { is_session_over, write } from '../session/own-session';
import type { Shape } from '../session/reading';
import { expect_answer } from './files/package';
import { message_of } from './tasks';

const failed = 'Request failed';

/** A write without an answer: the server may have done it all the same. */
export class LostAnswer extends Error {}

export interface RequestOptions {
  /** What is wrong when something else is answered than the path answers. */
  otherwise?: string;
  /** Nobody asked for it: its failures show no message. */
  silent?: boolean;
}

/** A request of an editor. It answers what fits, or fails with the words to show. */
export async function request<T>(
  screen: Screen,
  method: 'GET' | 'POST',
  path: string,
  args: object,
  fits: Shape<T>,
  { otherwise = failed, silent = false }: RequestOptions = {},
): Promise<T> {
  if (is_session_over(screen)) throw new Error(failed);
  const answer =
    method === 'GET'
      ? await screen.connection.dispatch('GET', path, { ...args }, false, false, false, false, {
          tell_refusal: true,
        })
      : await write(screen, method, path, { ...args }, false, false, { fits: isRecord, silent });
  if (failedAtNetwork(answer)) {
    if (!silent) tellUnsent(screen.connection);
    throw new LostAnswer(failed);
  }
  if (answer === false) throw new Error(failed);
  return expect_answer(answer, fits, otherwise);
}

/** What an editor shows in its own place for errors. */
export const reason_of = (error: unknown, otherwise: string) =>
  error instanceof Unreachable ? failed : message_of(error) || otherwise;
