import { uptime } from '../../expr/clock';
import { translated } from '../language/translated';
import { is_html } from '../requests/answers';
import { Retry } from '../requests/retry';
import { is_session_over, this_session } from '../session-owner';
import type { Connection } from './connection';
import { over_https } from './over-https';
import { last_large_move } from './transfer';

export const browser_is_online = async () => globalThis.navigator?.onLine ?? true;

/**
 * Tells whether requests can be sent, and updates `offline_mode`. The host's `status_getter` knows whether there is a
 * network, but not whether it leads to the server: see `ServerSearch`.
 */
export async function check(connection: Connection): Promise<boolean> {
  const { status_getter, server_search } = connection;
  if (status_getter === browser_is_online) return !connection.offline_mode;
  const connected = await status_getter().catch(() => undefined);
  if (connected === false && !connection.offline_mode) connection.setOfflineMode(true);
  if (connected && connection.offline_mode && !server_search.is_away) connection.setOfflineMode(false);
  return !connection.offline_mode;
}

/** Milliseconds. A request without an answer for this long checks whether the server can be reached at all. */
const check_after = 4000;
const probe_timeout = 6000;
/**
 * Milliseconds. Other answers wait behind a large photo that is being sent. Checking the server then lasts until this
 * long after the photo's last progress, and is repeated at this interval.
 */
const large_transfer_timeout = 30_000;
const longest_pause = 15_000;

/** Notices when the server can't be reached. A device with copies then works offline until the server answers. */
export class ServerSearch {
  is_away = false;
  private probing?: Promise<boolean>;
  private seen_at = Number.NEGATIVE_INFINITY;
  private readonly again = new Retry(longest_pause);

  constructor(private readonly connection: Connection) {}

  /** Checks whether the server can be reached, after a lost request. If not, a device with copies goes offline. */
  async check_server(): Promise<boolean> {
    const { connection } = this;
    const { db_handler } = connection;
    if (!(await connection.checkConnection())) return false;
    if (uptime() - this.seen_at < check_after) return true;
    const session = this_session(connection);
    if (await this.probe()) return true;
    // The session may have ended during the check. Its result no longer matters then.
    if (connection.db_handler !== db_handler || is_session_over(session)) return true;
    if (db_handler && !this.is_away) this.go_offline();
    return false;
  }

  /** Waits for a request, and calls `give_up` once the server turns out to be unreachable. */
  async watch<T>(request: Promise<T>, give_up: () => void): Promise<T> {
    const look = async () => (await this.check_server()) || give_up();
    // Without copies on the device there is nothing to fall back on, so the request isn't given up this early.
    const timer = this.connection.db_handler && setTimeout(look, check_after);
    const again = setInterval(() => last_large_move() && look(), large_transfer_timeout);
    try {
      return await request;
    } finally {
      clearTimeout(timer);
      clearInterval(again);
    }
  }

  private go_offline() {
    const { connection } = this;
    this.is_away = true;
    connection.setOfflineMode(true);
    const message = "The server can't be reached. You work with what is on this device.";
    connection.notifications.addSnack({
      message: translated(connection.locale, message),
      level: 'warning',
    });
    this.check_later();
  }
  private check_later() {
    this.again.later(async () => {
      await this.check_now();
      if (this.is_away) this.check_later();
    });
  }
  /** Checks at once whether the server is back, for screens that show something only the server knows. */
  async check_now(): Promise<void> {
    if (this.is_away && (await this.probe()) && this.is_away) this.connection.setOfflineMode(false);
  }
  stop() {
    this.is_away = false;
    this.again.stop();
  }

  private probe(): Promise<boolean> {
    this.probing ??= server_answers(this.connection).finally(() => {
      this.probing = undefined;
    });
    return this.probing;
  }
  note_answer() {
    this.seen_at = uptime();
  }
}

/**
 * Asks the server for its sign-in form. Servers without one may answer anything, so every answer counts, but for those
 * of a gateway and of a network's own sign-in page.
 */
async function server_answers(connection: Connection): Promise<boolean> {
  const abort = new AbortController();
  const asked_at = uptime();
  const look = () => {
    const moved = last_large_move();
    const left = moved && Math.max(asked_at, moved) + large_transfer_timeout - uptime();
    if (left > 0) timer = setTimeout(look, left);
    else abort.abort();
  };
  let timer = setTimeout(look, probe_timeout);
  try {
    const address = `${connection.getPath('/auth/login_view')}?lang=en`;
    const answer = await fetch(await over_https(address, abort.signal), {
      mode: 'cors',
      signal: abort.signal,
    });
    const text = await answer.text();
    if (answer.status >= 502 || (answer.ok && is_html(text))) return false;
    connection.server_search.note_answer();
    return true;
  } catch {
    return false;
  } finally {
    clearTimeout(timer);
  }
}
