import { is_object } from '../answers';
import type { Connection } from '../connection/connection';
import { is_done, type Shape } from '../reading';
import { LOGIN_INFO_STORAGE_KEY } from '../storage';

/** Whatever a server says is a yes, but for nothing and the page of somebody else. */
export const is_granted: Shape<unknown> = (value): value is unknown =>
  is_done(value) && value !== null && !(typeof value === 'string' && /^\s*(<|$)/.test(value));

/** What the last sign-in on this server was filled in with, secrets left out. */
type LoginInfo = { [name: string]: unknown };

export async function read_login_info(connection: Connection): Promise<LoginInfo | false> {
  try {
    const info = JSON.parse(await connection.readScopedItem(LOGIN_INFO_STORAGE_KEY, true));
    return is_object(info) && info;
  } catch {
    return false;
  }
}

/** Never rejects: what can't be remembered is typed again. */
export async function write_login_info(connection: Connection, info: LoginInfo): Promise<void> {
  try {
    await connection.writeScopedItem(LOGIN_INFO_STORAGE_KEY, JSON.stringify(info));
  } catch (error) {
    console.warn('The sign-in details could not be stored', error);
  }
}
