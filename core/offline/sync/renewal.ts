import { made_once } from '../../expr/common/made-once';
import type { RecordId } from '../../records/types';
import { is_in_sight, screens_of, with_opened } from '../../session/open-screens/in-sight';
import { in_background } from '../../session/requests/background';
import { ids_at_once } from '../../session/requests/portions';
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
  /**
   * Reads the copies again of the records in sight, which the user may need without a network at any moment. A colleague may
   * have changed them since the last load. The screens themselves stay as they are.
   */
  async renew_shown(): Promise<void> {
    const { connection, pool } = this.store;
    // A late answer ends the offline mode for a moment. Reading then would bring the next answer, and so on.
    if (!(await connection.checkConnection())) return;
    const ids = new Map<string, Set<RecordId>>();
    for (const screen of screens_of(connection.main_screen_group).flatMap(with_opened).filter(is_in_sight)) {
      const known = made_once(ids, screen.model, () => new Set());
      for (const { id } of screen.loaded_records) if (id > 0) known.add(id);
    }
    for (const [model, shown] of ids)
      if (shown.size && shown.size <= ids_at_once) await pool.models[model]?.getUpdatedRecords([...shown]);
  }
  stop() {
    this.is_over = true;
    this.again.stop();
  }
}
