import type { RecordId, StoredRow } from '../../records/types';
import type { ViewId } from '../../screens/types';
import { is_object } from '../../session/requests/answers';
import { ids_at_once, portions_of } from '../../session/requests/portions';
import type { OfflineArgs } from '../../session/services';
import type { RecordCopy } from '../documents';
import type { Model } from './models';
import { same } from './selectors';

/** Views may give different members of a linked record, so only the members that both sides have are compared. */
function differs(shown: unknown, kept: unknown): boolean {
  if (!is_object(shown) || !is_object(kept)) return !same(shown, kept);
  return Object.keys(shown).some(name => Object.hasOwn(kept, name) && differs(shown[name], kept[name]));
}

/**
 * What the user sees with a network must be there without it. Most views show only a part of each record, so a record
 * that a view shows otherwise than its copy is read again as a whole.
 */
export class SeenRows {
  /** Records to read again, until that succeeds. */
  private readonly outdated = new Set<RecordId>();
  /** Rows that differ even from a copy that was just read, because their view writes a value in its own way. */
  private readonly odd = new Map<string, string>();
  /** The revisions of copies that a search still finds only on the device after they were read again. */
  private readonly found_here = new Map<RecordId, unknown>();

  constructor(private readonly model: Model) {}

  /** The rows of a view that differ from their copies. `asked_at` is the value of `Pool.writes` at their request. */
  async differing(
    rows: readonly StoredRow[],
    view: ViewId | undefined,
    asked_at: number,
  ): Promise<StoredRow[]> {
    const { model } = this;
    const found: StoredRow[] = [];
    for (const some of portions_of(rows)) {
      const copies = await model.stored(some.map(({ id }) => model.get_record_id(id)));
      const is_other = (row: StoredRow, copy?: RecordCopy) =>
        !copy || differs(model.with_typed(row, copy), copy);
      found.push(
        ...some.filter(row => {
          const id = model.get_record_id(row.id);
          return !model.is_newer(id, asked_at) && is_other(row, copies.get(id));
        }),
      );
    }
    return found.filter(row => this.odd.get(`${view}:${row.id}`) !== JSON.stringify(row));
  }

  /** Reads the records of these rows again. So many that one request can't name them come with the next load. */
  async read_again(rows: readonly StoredRow[], view: ViewId | undefined): Promise<void> {
    if (!rows.length || rows.length > ids_at_once) return;
    for (const { id } of rows) this.outdated.add(id);
    await this.read_outdated();
    for (const row of await this.differing(rows, view, this.model.pool.writes))
      this.odd.set(`${view}:${row.id}`, JSON.stringify(row));
  }

  /**
   * Reads the records again that a search finds on the device, but that the server's answer lacks. A colleague may have
   * cancelled or deleted them. An answer with a part of a list tells nothing about the others.
   */
  async read_missing(args: OfflineArgs, rows: readonly StoredRow[], asked_at: number): Promise<void> {
    const { limit, offset, group_by, search_text } = args;
    if (offset || (limit && rows.length >= limit) || group_by?.length || search_text) return;
    const { model, outdated, found_here } = this;
    const given = new Set(rows.map(({ id }) => id));
    const may_be_gone = ({ id, _rev }: StoredRow) =>
      id > 0 &&
      !given.has(id) &&
      found_here.get(id) !== _rev &&
      !model.is_newer(model.get_record_id(id), asked_at);
    // Some searches only work on the server.
    const missing = (await model.found_by(args).catch(() => [])).filter(may_be_gone);
    if (!missing.length || missing.length > ids_at_once) return;
    for (const { id } of missing) outdated.add(id);
    await this.read_outdated();
    for (const { id, _rev } of missing) found_here.set(id, _rev);
  }

  async read_outdated(): Promise<void> {
    const ids = [...this.outdated];
    if (!ids.length) return;
    await this.model.refresh(ids);
    for (const id of ids) this.outdated.delete(id);
  }
}
