import { runInAction } from 'mobx';
import { and_domains } from '../../expr/domain/join';
import type { Domain } from '../../expr/types';
import { Failure } from '../../session/requests/failures';
import { ids_at_once, portions_of } from '../../session/requests/portions';
import { ask, is_number } from '../../session/requests/reading';
import { has_changes } from '../record/edits';
import type { Record } from '../record/record';
import type { RecordGroup } from '../record-group';
import type { LoadOptions } from '../types';
import { find_again } from './apart';

/** A list of thousands of rows without pages and groups is too long to be read again after each press. */
export const is_long = ({ pagination_enabled, records }: RecordGroup): boolean =>
  records.length > ids_at_once && !pagination_enabled && !records.some(record => record.grouped_by);

/** Adds the records that the list lacks because they are new, below the last of the rows that were worked on. */
export async function add_new(
  group: RecordGroup,
  changed: readonly Record[],
  options: LoadOptions,
): Promise<void> {
  const newest = group.records.reduce((highest, { id }) => Math.max(highest, id), 0);
  const search = and_domains(group.get_args().search, [['id', '>', newest]]);
  const rows = await group.loadData(false, false, { ...options, partial: true, search, limit: ids_at_once });
  if (!rows || options.is_too_late?.()) return;
  const ids = new Set(changed.map(({ id }) => id));
  const place = group.records.findLastIndex(({ id }) => ids.has(id)) + 1;
  const missing = rows.filter(({ id }) => !group.get_record_by_id(id));
  runInAction(() => group.insertRows(missing, place));
  if (group.show_records_count) await group.getRecordsCount();
}

/**
 * Takes those of the rows off the list that its search no longer finds. Only the changed rows of a long list are checked,
 * and few of them are read. False if some could not be checked.
 */
export async function remove_moved(
  group: RecordGroup,
  changed: readonly Record[],
  { again, is_too_late }: LoadOptions,
): Promise<boolean> {
  for (const rows of portions_of(changed)) {
    const args = group.get_count_args();
    if (!args || !again) return false;
    const search = and_domains(args.search as Domain, [['id', 'in', rows.map(({ id }) => id)]]);
    const count = await ask(group.connection, '/data/get', { ...args, search }, is_number, { again });
    if (count === rows.length) continue;
    const found = count instanceof Failure ? count : await find_again(group, rows, again);
    if (found instanceof Failure || is_too_late?.()) return false;
    const gone = new Set(rows.filter(row => !found.has(row.id) && !has_changes(row)).map(({ id }) => id));
    runInAction(() => {
      group.records = group.records.filter(({ id }) => !gone.has(id));
      group.deselect(({ id }) => gone.has(id));
    });
  }
  return true;
}
