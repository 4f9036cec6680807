import { in_background } from '../../session/requests/background';
import { Retry } from '../../session/requests/retry';
import type { Database } from '../database';

/** Milliseconds. After a shorter time, only what is new on the server is read. */
const fresh_for = 10 * 60_000;

/** Renews the copies whenever the user comes back to the app, or the network returns. */
export class Renewal {
  private readonly again = new Retry();
  private is_over = false;

  constructor(private readonly store: Database) {}

  async renew(): Promise<void> {
    const { connection, pool, status } = this.store;
    // A session that is being opened loads the records as soon as it knows their models.
    if (!Object.keys(pool.models).length || !(await connection.checkConnection())) return;
    const since = Date.now() - fresh_for;
    if (pool.not_loaded_since(since).length && status.records !== 'syncing')
      return this.store.load_records(since);
    try {
      await pool.catch_up();
      this.again.stop();
    } catch (error) {
      if (!this.is_over) this.again.later(() => in_background(this.renew()));
      throw error;
    }
  }
  stop() {
    this.is_over = true;
    this.again.stop();
  }
}
