import { runInAction } from 'mobx';
import { failedAtNetwork, succeeded } from './answers';
import type { Connection } from './connection/connection';
import { tellNetworkFailure } from './network-failure';
import { write } from './own-session';
import type { RequestArgs } from './types';

/** A screen, or a part of one. */
interface Designed {
  id?: number | string;
  connection: Connection;
  main_screen?: Designed | false;
}

/**
 * A change of a view itself. Answers what the server said; the user has been told of a failure. What was read of
 * the view before holds no longer, also when the answer got lost.
 */
export async function write_design(
  screen: Designed,
  path: string,
  body: RequestArgs,
  fits?: (answer: unknown) => boolean,
): Promise<unknown> {
  const owner: Designed = screen.main_screen || screen;
  const { connection } = owner;
  const answer = await write(owner, 'POST', path, body, false, false, fits && { fits });
  if (succeeded(answer) || answer === null || failedAtNetwork(answer)) {
    runInAction(() => {
      connection.cache?.clear();
      connection.full_definitions?.delete(String(owner.id));
    });
  }
  return tellNetworkFailure(connection, answer);
}
