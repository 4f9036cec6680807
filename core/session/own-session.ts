import type { Connection } from './connection/connection';
import type { DispatchOptions } from './connection/requests';
import type { RequestArgs } from './types';

interface Owner {
  connection: Connection;
}

/** The token under which each screen was opened. Kept here, as scripts see the members of a screen. */
const tokens = new WeakMap<Owner, string>();

/** Sessions that the same person has gone on with: the token of each, and the one that took its place. */
const successors = new Map<string, string>();

export function renew_session(former: string, token: string) {
  successors.set(former, token);
  successors.delete(token);
}

function current_token(token: string): string {
  const next = successors.get(token);
  return next ? current_token(next) : token;
}

export function begin_in_session(screen: Owner) {
  tokens.set(screen, screen.connection.token);
}

/** Whether the person who opened the screen has signed out since. */
export function is_session_over(screen: Owner): boolean {
  const token = tokens.get(screen);
  return !!token && current_token(token) !== screen.connection.token;
}

/**
 * A write of a screen. Answers false once its session is over: what still waited for something then must not go out
 * under the name of whoever signs in next.
 */
export async function write(
  screen: Owner,
  method: string,
  path: string,
  args: RequestArgs,
  raw_response = false,
  abort?: AbortController | false,
  options?: DispatchOptions,
): Promise<unknown> {
  if (is_session_over(screen)) return false;
  return screen.connection.dispatch(method, path, args, raw_response, false, false, abort, options);
}
