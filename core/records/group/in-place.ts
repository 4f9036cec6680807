import { runInAction } from 'mobx';
import { and_domains } from '../../expr/domain/join';
import type { Clause, Domain } from '../../expr/types';
import { ids_at_once } from '../../session/requests/portions';
import { has_changes, next_moment } from '../record/edits';
import type { Record } from '../record/record';
import { is_overtaken, take_row } from '../record/reload';
import type { RecordGroup } from '../record-group';
import type { LoadOptions, RecordId } from '../types';

/** A list with more rows than this first reads only those that were pressed, unless it has pages. */
const short = 50;

/**
 * True if a press on so many rows should first read these, and not the whole list. Without any, all rows may have changed.
 * Groups are always read whole, because their totals may have changed. So are lists that mix models, which
 * can't search their rows by id.
 */
export const is_long = ({ pagination_enabled, records, screen }: RecordGroup, changed: number): boolean =>
  records.length > (changed ? short : ids_at_once) &&
  changed <= ids_at_once &&
  !pagination_enabled &&
  screen.data_origin !== 'model_mixin' &&
  !records.some(record => record.grouped_by);

/**
 * Reads the rows that were worked on, and the records that are new. Rows that the list's search no longer finds leave the
 * list. New ones appear below the last of the rows that were worked on.
 */
export async function read_changed(
  group: RecordGroup,
  ids: ReadonlySet<RecordId>,
  options: LoadOptions,
): Promise<boolean> {
  const asked_at = next_moment();
  const newest = group.records.reduce((highest, { id }) => Math.max(highest, id), 0);
  const is_new: Clause = ['id', '>', newest];
  const wanted: Domain = ids.size ? ['OR', ['id', 'in', [...ids]], is_new] : [is_new];
  const search = and_domains(group.get_args().search, wanted);
  const rows = await group.loadData(false, false, { ...options, partial: true, search });
  if (!rows) return false;
  const found = new Map(rows.map(row => [row.id, row]));
  const is_gone = (row: Record) => ids.has(row.id) && !found.has(row.id) && !has_changes(row);
  runInAction(() => {
    for (const record of group.records) {
      const row = ids.has(record.id) && found.get(record.id);
      if (row && !is_overtaken(record, asked_at)) take_row(record, row, true, asked_at);
    }
    const before = group.records.length;
    const missing = rows.filter(({ id }) => !group.get_record_by_id(id));
    group.insertRows(missing, group.records.findLastIndex(({ id }) => ids.has(id)) + 1);
    group.deselect(is_gone);
    group.records = group.records.filter(row => !is_gone(row));
    if (group.show_records_count && (missing.length || group.records.length < before))
      void group.getRecordsCount();
  });
  return true;
}
