import type { Connection } from '../connection/connection';
import { is_html, is_object } from '../requests/answers';
import { is_done, type Shape } from '../requests/reading';
import { LOGIN_INFO_STORAGE_KEY } from '../storage';

/** Accepts every answer except nothing, a refusal, and the sign-in page of a network. */
export const is_granted: Shape<unknown> = (value): value is unknown =>
  is_done(value) && value !== null && value !== '' && !is_html(value);

/** The values of the last sign-in on this server, without secrets. */
type LoginInfo = { [name: string]: unknown };

export async function read_login_info(connection: Connection): Promise<LoginInfo | false> {
  try {
    const info = JSON.parse(await connection.readScopedItem(LOGIN_INFO_STORAGE_KEY, true));
    return is_object(info) && info;
  } catch {
    return false;
  }
}

/** Never rejects. Details that can't be stored are typed again. */
export async function write_login_info(connection: Connection, info: LoginInfo): Promise<void> {
  try {
    await connection.writeScopedItem(LOGIN_INFO_STORAGE_KEY, JSON.stringify(info));
  } catch (error) {
    console.warn('The sign-in details could not be stored', error);
  }
}
