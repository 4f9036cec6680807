import { runInAction } from 'mobx';
import type { Connection } from '../connection/connection';
import type { RequestArgs } from '../types';
import { Failure, is_lost } from './failures';
import { is_done, type Shape } from './reading';
import { write } from './writing';

/** A screen, or a part of one. */
interface Designed {
  id?: number | string;
  connection: Connection;
  main_screen?: Designed | false;
}

/** Changes a view itself. Cached answers about it are dropped, even if it isn't known whether the change was made. */
export async function write_design<T = unknown>(
  screen: Designed,
  path: string,
  body: RequestArgs,
  fits: Shape<T> = is_done as Shape<T>,
): Promise<T | Failure> {
  const owner: Designed = screen.main_screen || screen;
  const answer = await write(owner, 'POST', path, body, fits);
  if (!(answer instanceof Failure) || is_lost(answer)) {
    runInAction(() => {
      owner.connection.cache?.clear();
      owner.connection.full_definitions?.delete(String(owner.id));
    });
  }
  return answer;
}
