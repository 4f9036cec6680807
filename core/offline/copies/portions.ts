import { uptime } from '../../expr/clock';
import type { RecordId, StoredRow } from '../../records/types';
import type { Connection } from '../../session/connection/connection';
import type { OfflineArgs } from '../../session/services';

const first_portion = 50;
/** Milliseconds. A portion should take once or twice as long, because the user's own requests wait behind it. */
const brief = 1000;
/** Each portion repeats the end of the former one, because rows move up when others leave the list meanwhile. */
const overlap = 5;
/** Milliseconds between two looks whether the user still waits for an answer. */
const look_again = 100;
/** Milliseconds. Some answers take minutes, and the copies must not wait for them. */
const longest_wait = 15_000;

/** Reads lists of any length in the background without filling a slow line. */
export class LongReads {
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly connection: Connection) {}

  /**
   * Reads a list in portions, of all lists one at a time, and only while the user waits for nothing. With `at_once`, the
   * first portion doesn't wait. Gives the ids in the order of the list.
   */
  async read(
    ask: (page: Pick<OfflineArgs, 'limit' | 'offset'>) => Promise<readonly StoredRow[]>,
    at_once = false,
  ): Promise<RecordId[]> {
    const ids = new Set<RecordId>();
    let [limit, offset, has_more] = [first_portion, 0, true];
    const read_portion = async () => {
      const known = ids.size;
      const asked_at = uptime();
      const rows = await ask({ limit, offset });
      const time = uptime() - asked_at;
      for (const { id } of rows) ids.add(id);
      // Some servers ignore the limit, and answer with the whole list.
      has_more = rows.length === limit && ids.size > known;
      offset += limit - overlap;
      if (time < brief) limit *= 2;
      else if (time > 2 * brief) limit = Math.max(first_portion, Math.round(limit / 2));
    };
    if (at_once) await read_portion();
    while (has_more) await this.in_turn(read_portion);
    return [...ids];
  }

  private in_turn(work: () => Promise<void>): Promise<void> {
    const run = this.last.then(() => this.others_first()).then(work);
    this.last = run.catch(() => {});
    return run;
  }
  private async others_first() {
    const end = uptime() + longest_wait;
    while (this.connection.reading && uptime() < end)
      await new Promise(resolve => setTimeout(resolve, look_again));
  }
}
