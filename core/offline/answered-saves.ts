import type { StoredRow } from '../records/types';
import { NotOffline } from '../session/connection/answer-offline';
import { in_background } from '../session/requests/background';
import type { Model } from './copies/models';
import type { Database } from './database';
import { follow_plan, type Stored, send_refused } from './saves/carry-out/follow-plan';
import { owners_of, type Part, split, take_ids, written_names } from './saves/lines';
import { with_links } from './saves/saving';
import { rows_of } from './saves/values';

/** What was sent with a network, and the server's rows of these records. */
interface AnsweredSave {
  model: Model;
  sent: readonly StoredRow[];
  rows: readonly StoredRow[];
  /** The value of `Pool.writes` when the server answered. */
  answered_at: number;
}

/** How many answers are stored at once. In between, other work gets its turn. */
const at_once = 500;

/** Updates the copies with the server's answers to saves. An action on many rows gets thousands of them in a few seconds. */
export class AnsweredSaves {
  /** The oldest comes first. */
  private waiting: AnsweredSave[] = [];

  constructor(private readonly store: Database) {}

  /** Each answer asks for a turn, and the first turn stores all that have come until then. */
  keep(answer: AnsweredSave): Promise<void> {
    this.waiting.push(answer);
    return this.store.exclusively(() => this.keep_next());
  }

  private async keep_next(): Promise<void> {
    const { records } = this.store;
    const next = this.take_next();
    // The user may have switched to another company since.
    const own = next.filter(({ model }) => model.local_db === records);
    if (!own.length) return;
    try {
      await keep_together(this.store, own);
    } catch (error) {
      if (own.length === 1) throw error;
      // One that can't be stored must not take the others with it.
      const ends = [];
      for (const each of own) ends.push(...(await Promise.allSettled([keep_together(this.store, [each])])));
      for (const end of ends) if (end.status === 'rejected') throw end.reason;
    }
  }

  /** Rows in the list of a record may be in a later answer, too, so such a record goes by itself. */
  private take_next(): AnsweredSave[] {
    const has_lists = ({ sent }: AnsweredSave) => sent.some(record => rows_of(record).length > 0);
    const first = this.waiting.slice(0, at_once).findIndex(has_lists);
    return this.waiting.splice(0, first < 0 ? at_once : first || 1);
  }
}

async function keep_together(store: Database, answers: readonly AnsweredSave[]): Promise<void> {
  const { pool } = store;
  await pool.save(
    answers.flatMap(({ model, rows, answered_at }) =>
      rows.map(values => ({ model: model.name, values, answered_at })),
    ),
  );
  // The answers don't contain the changed rows of lists. Some servers don't offer them offline.
  const made: Part[] = [];
  const stored: Part[] = [];
  const lines: Part[] = [];
  for (const { model, sent, rows, answered_at } of answers)
    for (const [at, record] of sent.entries()) {
      const parts = await parts_of(store, model.name, { ...record, id: rows[at]?.id ?? record.id });
      const [own, ...others] = parts;
      if (!(record.id > 0)) made.push(own!);
      made.push(...parts.filter(({ values }) => !(values.id > 0)));
      await take_ids(store, parts, rows[at]);
      const is_known = ({ values }: Part) => values.id > 0;
      stored.push(...parts.filter(is_known));
      lines.push(...others.filter(is_known).map(line => ({ ...line, answered_at })));
    }
  await send_refused(store, await stored_in(store, stored));
  await pool.save(await with_links(store, lines));
  // Similar records that were made offline must not get the ids of these.
  for (const { model, values } of made) store.pending.taken.add(store.get_record_id(model, values.id));
  await follow_plan(store);
  // The answer shows a part of a new record, and perhaps not which rows are new.
  for (const name of new Set(made.map(({ model }) => model)))
    in_background(pool.models[name]?.catch_up().catch(() => store.renewal.renew()));
}

/** The record of a save, and the changed rows of its lists, unless the server doesn't offer these offline. */
export const parts_of = (store: Database, model: string, record: StoredRow): Promise<Part[]> =>
  split(store, model, record).catch(error => {
    if (error instanceof NotOffline) return [{ model, values: record }];
    throw error;
  });

/** The values of records that the server has just stored, or deleted. */
export const stored_in = (store: Database, parts: readonly Part[]): Promise<Stored[]> =>
  Promise.all(
    parts.map(async part => ({
      copy: store.get_record_id(part.model, part.values.id),
      names: written_names(part),
      owners: await owners_of(store, part.model, part.values),
      at: Number.POSITIVE_INFINITY,
    })),
  );
