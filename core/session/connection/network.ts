import { uptime } from '../../expr/clock';
import { is_object } from '../answers';
import { Retry } from '../retry';
import { is_session_over, this_session } from '../session-owner';
import { translated } from '../translated';
import type { Connection } from './connection';
import { last_large_move } from './transfer';

export const browser_is_online = async () => globalThis.navigator?.onLine ?? true;

/**
 * The host's own getter says for certain that there is no network, and that it is back. A network that doesn't lead
 * to the server is no better than none: see `ServerSearch`.
 */
export async function check(connection: Connection): Promise<boolean> {
  const { status_getter, server_search } = connection;
  if (status_getter === browser_is_online) return !connection.offline_mode;
  const connected = await status_getter().catch(() => undefined);
  if (connected === false && !connection.offline_mode) connection.setOfflineMode(true);
  if (connected && connection.offline_mode && !server_search.is_away) connection.setOfflineMode(false);
  return !connection.offline_mode;
}

/** Milliseconds. Nobody waits longer for an answer without asking whether the server is there at all. */
const patience = 4000;
const probe_patience = 6000;
/** The same behind a photo that fills the line, and as long after it has moved. So often the line is looked at again. */
const patience_behind_large = 30_000;
const longest_pause = 15_000;

/**
 * Whoever has copies on the device works with them while the server is out of reach, and goes back to it as soon as
 * it answers.
 */
export class ServerSearch {
  is_away = false;
  private probing?: Promise<boolean>;
  private seen_at = Number.NEGATIVE_INFINITY;
  private readonly again = new Retry(longest_pause);

  constructor(private readonly connection: Connection) {}

  /** After a request that came to nothing. False once the device works alone, where it can. */
  async is_there(): Promise<boolean> {
    const { connection } = this;
    const { db_handler } = connection;
    if (!(await connection.checkConnection())) return false;
    if (uptime() - this.seen_at < patience) return true;
    const session = this_session(connection);
    if (await this.probe()) return true;
    // The session may have ended meanwhile, or the network have changed.
    if (connection.db_handler !== db_handler || is_session_over(session)) return true;
    if (db_handler && !this.is_away) this.leave();
    return false;
  }

  /** Gives up a request that waits for a server out of reach: `give_up` ends it. */
  async watch<T>(request: Promise<T>, give_up: () => void): Promise<T> {
    const look = async () => (await this.is_there()) || give_up();
    // Who has no copies on the device has nothing else to go on with, and waits.
    const timer = this.connection.db_handler && setTimeout(look, patience);
    const again = setInterval(() => last_large_move() && look(), patience_behind_large);
    try {
      return await request;
    } finally {
      clearTimeout(timer);
      clearInterval(again);
    }
  }

  private leave() {
    const { connection } = this;
    this.is_away = true;
    connection.setOfflineMode(true);
    const message = "The server can't be reached. You work with what is on this device.";
    connection.notifications.addSnack({
      message: translated(connection.locale, message),
      level: 'warning',
    });
    this.look_later();
  }
  private look_later() {
    this.again.later(async () => {
      await this.look();
      if (this.is_away) this.look_later();
    });
  }
  /** At once, for those who have something on the screen that only the server can tell. */
  async look(): Promise<void> {
    if (this.is_away && (await this.probe()) && this.is_away) this.connection.setOfflineMode(false);
  }
  stop() {
    this.is_away = false;
    this.again.stop();
  }

  private probe(): Promise<boolean> {
    this.probing ??= answers(this.connection).finally(() => {
      this.probing = undefined;
    });
    return this.probing;
  }
  /** The server has answered. */
  note_answer() {
    this.seen_at = uptime();
  }
}

/** What a hotel's network or a gateway says in the server's place doesn't count. */
async function answers(connection: Connection): Promise<boolean> {
  const abort = new AbortController();
  const asked_at = uptime();
  const look = () => {
    const moved = last_large_move();
    const left = moved && Math.max(asked_at, moved) + patience_behind_large - uptime();
    if (left > 0) timer = setTimeout(look, left);
    else abort.abort();
  };
  let timer = setTimeout(look, probe_patience);
  try {
    const address = `${connection.getPath('/auth/login_view')}?lang=en`;
    const answer = await fetch(address, { mode: 'cors', signal: abort.signal });
    if (!is_object(await answer.json()) || answer.status >= 502) return false;
    connection.server_search.note_answer();
    return true;
  } catch {
    return false;
  } finally {
    clearTimeout(timer);
  }
}
