import { runInAction } from 'mobx';
import { and_domains } from '../../expr/domain/join';
import type { Domain } from '../../expr/types';
import { Failure } from '../../session/requests/failures';
import { ids_at_once, portions_of } from '../../session/requests/portions';
import { ask, is_number } from '../../session/requests/reading';
import { has_changes } from '../record/edits';
import { groups_above, read_childs } from '../record/group-row';
import type { Record } from '../record/record';
import { take_row } from '../record/reload';
import type { RecordGroup } from '../record-group';
import type { LoadOptions, RecordId, StoredRow } from '../types';
import { find_again } from './apart';

/** True if the list has no pages and no groups, so that only new records can be missing. */
const has_all = ({ pagination_enabled, records }: RecordGroup): boolean =>
  !pagination_enabled && !records.some(record => record.grouped_by);

/** A list of thousands of rows without pages is too long to be read again after each press. */
export const is_long = (group: RecordGroup): boolean => group.records.length > ids_at_once && has_all(group);

/**
 * Reads the list again after a press on a button in the given rows. Adds new rows, and updates the totals of groups.
 * All rows stay where they are, or the next press could hit another one.
 */
export async function refresh_in_place(
  group: RecordGroup,
  pressed: readonly Record[],
  options: LoadOptions,
): Promise<void> {
  const groups = [...new Set(pressed.flatMap(groups_above))];
  const inner = groups.map(parent => read_childs(parent, {}, options));
  const [top, ...others] = await Promise.all([read_top(group, options), ...inner]);
  // The first answers may be outdated by the time of the last one.
  if (options.is_too_late?.()) return;
  runInAction(() => {
    for (const [at, rows] of [top, ...others].entries()) add_rows(group, rows || [], pressed, groups[at - 1]);
  });
  if (group.show_records_count) await group.getRecordsCount();
}

/**
 * Takes those of the rows off the list that its search no longer finds. Only the changed rows of a long list are checked,
 * and few of them are read.
 */
export async function remove_moved(
  group: RecordGroup,
  changed: readonly Record[],
  { again, is_too_late }: LoadOptions,
): Promise<void> {
  for (const rows of portions_of(changed)) {
    const args = group.get_count_args();
    if (!args || !again) return;
    const search = and_domains(args.search as Domain, [['id', 'in', rows.map(({ id }) => id)]]);
    const count = await ask(group.connection, '/data/get', { ...args, search }, is_number, { again });
    if (count === rows.length) continue;
    const found = count instanceof Failure ? count : await find_again(group, rows, again);
    if (found instanceof Failure || is_too_late?.()) return;
    const gone = new Set(rows.filter(row => !found.has(row.id) && !has_changes(row)).map(({ id }) => id));
    runInAction(() => {
      group.records = group.records.filter(({ id }) => !gone.has(id));
      group.deselect(({ id }) => gone.has(id));
    });
  }
}

function read_top(group: RecordGroup, options: LoadOptions) {
  const newest = group.records.reduce((highest, { id }) => Math.max(highest, id), 0);
  const only_new = {
    search: and_domains(group.get_args().search, [['id', '>', newest]]),
    limit: ids_at_once,
  };
  return group.loadData(false, false, { ...options, partial: true, ...(has_all(group) && only_new) });
}

/** Adds the rows that the list lacks, each below the one that it follows in the answer, but never above `pressed`. */
function add_rows(
  group: RecordGroup,
  rows: readonly StoredRow[],
  pressed: readonly Record[],
  parent?: Record,
) {
  // A closed group shows no rows. One that is being opened, or that a reload has replaced, gets them from that load.
  if (parent && !(group.records.includes(parent) && parent.groupby_expanded && !parent.work.childs_load))
    return;
  const key_of = (id: RecordId, domain?: Domain) => (domain ? JSON.stringify(domain) : id);
  const shown = parent ? parent.groupby_childs : group.records.filter(record => !record.groupby_parent);
  const by_key = new Map(shown.map(record => [key_of(record.id, record.groupby_childs_domain), record]));
  /** The place below a row and all rows inside it. */
  const below = (row: Record) =>
    1 +
    (row.groupby_expanded
      ? group.records.findLastIndex(each => each === row || groups_above(each).includes(row))
      : group.records.indexOf(row));
  const ids = new Set(pressed.map(({ id }) => id));
  const own = group.records.filter(({ id }) => ids.has(id));
  const held = new Set(own.flatMap(row => [row, ...groups_above(row)]));
  const last = shown.findLast(row => held.has(row)) ?? parent;
  let place = last ? below(last) : 0;
  for (const row of rows) {
    const found = by_key.get(key_of(row.id, row._childs_domain));
    if (found) {
      if (found.grouped_by) take_row(found, { ...row, id: found.id }, true);
      place = Math.max(place, below(found));
    } else if (!group.get_record_by_id(row.id)) group.insertRows([row], place++, parent?.id);
  }
}
