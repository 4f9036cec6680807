import { in_background } from '../../requests/background';
import { Retry } from '../../requests/retry';
import type { Database } from '../database';

/** Milliseconds. After a shorter time, only what is new on the server is read. */
const fresh_for = 10 * 60_000;

/** Renews the copies whenever the user comes back to the app, or the network returns. */
export class Renewal {
  private loaded_at = Number.NEGATIVE_INFINITY;
  private readonly again = new Retry();
  private is_over = false;

  constructor(private readonly store: Database) {}

  /** Called when all records have been loaded. Other clocks than the device's may stand still while a phone sleeps. */
  note_load() {
    this.loaded_at = Date.now();
  }
  /** False also after the device's clock was set back. */
  private get is_fresh(): boolean {
    const age = Date.now() - this.loaded_at;
    return age >= 0 && age < fresh_for;
  }

  async renew(): Promise<void> {
    const { connection, pool, status } = this.store;
    // A session that is being opened loads the records as soon as it knows their models.
    if (!Object.keys(pool.models).length || !(await connection.checkConnection())) return;
    if (!this.is_fresh && status.records !== 'syncing') return this.store.populateModels();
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
