import { runInAction } from 'mobx';
import { and_domains } from '../../expr/domain/join';
import type { Domain } from '../../expr/types';
import { Unreachable } from '../../session/requests/answers';
import { tell_failure } from '../../session/requests/failures';
import type { GroupingOptions, LoadOptions, StoredRow } from '../types';
import { has_changes } from './edits';
import type { Record } from './record';
import { take_row } from './reload';

/** Opens or closes a group row. If `expanded` is true, it opens in any case. Its rows arrive later. */
export function set_expanded(record: Record, expanded: boolean | undefined, options: GroupingOptions) {
  const open = expanded || !record.groupby_expanded;
  runInAction(() => {
    if (!open || record.groupby_expanded) record.removeChilds();
    record.groupby_expanded = open;
  });
  if (open)
    void read_opened(record, options).then(is_read => is_read || tell_failure(record.screen, 'unreachable'));
}

/** Reads the rows of a group that was just opened. False if that failed, and has closed the group again. */
export async function read_opened(record: Record, options: GroupingOptions = {}): Promise<boolean> {
  const { work } = record;
  const load = record.loadChilds(options);
  try {
    await load;
  } catch {
    if (work.childs_load !== load) return true;
    // An open group without rows would look empty.
    record.groupby_expanded = false;
    return false;
  }
  return true;
}

export function get_domain(record: Record): Domain {
  const own = record.groupby_childs_domain;
  if (!own) return [];
  const above = groups_above(record);
  return above.length ? and_domains(own, ...above.map(group => group.groupby_childs_domain)) : own;
}

/**
 * The rows of the groups that contain this row, the innermost first. The list ends also where a server or a script says
 * that a group contains itself.
 */
export function groups_above(record: Record): Record[] {
  const path = [record];
  for (const { group, groupby_parent } of path) {
    const above = group && groupby_parent ? group.get_record_by_id(groupby_parent) : undefined;
    if (above && !path.includes(above)) path.push(above);
  }
  return path.slice(1);
}

/** The rows directly in this group. */
export function rows_in(record: Record): Record[] {
  const { group, id } = record;
  if (!group) return [];
  const outside = [record, ...groups_above(record)];
  return group.records.filter(row => row.groupby_parent === id && !outside.includes(row));
}

/** Puts other `Record` objects in place of rows, and into their groups: a reload may have given a group another id. */
export function in_place_of(rows: readonly Record[], find: (row: Record) => Record | undefined): Record[] {
  return rows.map(row => {
    const other = find(row);
    if (other) other.groupby_parent = row.groupby_parent;
    return other ?? row;
  });
}

export function load_childs(record: Record, options: GroupingOptions): Promise<void> {
  const { work } = record;
  const load = insert_childs(record, options, () => work.childs_load === load);
  work.childs_load = load;
  return load;
}

/** Reads the rows directly in this group, whatever page the list is on. Undefined if a newer search has begun. */
export async function read_childs(
  record: Record,
  { domain, current_grouping = record.grouped_by }: GroupingOptions = {},
  more: LoadOptions = {},
): Promise<StoredRow[] | undefined> {
  const { group, screen } = record;
  const own = domain ?? record.get_group_by_domain();
  if (!group || !own.length) return undefined;
  const search = domain ? own : and_domains(screen.current_search, own);
  const request = { search, current_grouping, partial: true, limit: undefined, offset: undefined, ...more };
  const rows = await group.loadData(false, false, request);
  if (rows === false) throw new Unreachable('The rows of the group were not read');
  return rows;
}

async function insert_childs(record: Record, options: GroupingOptions, is_wanted: () => boolean) {
  const { group } = record;
  const rows = await read_childs(record, options);
  // The group was closed or opened again meanwhile.
  if (!is_wanted()) return;
  record.work.childs_load = undefined;
  // A reload may have replaced the group.
  if (!group || !rows || !group.records.includes(record)) return;
  const ids = new Set(rows.map(({ id }) => id));
  const edited = group.records.filter(row => ids.has(row.id) && has_changes(row));
  runInAction(() => {
    // Some rows of this group may be elsewhere in the list: edited ones, and those whose own button has moved them.
    group.records = group.records.filter(row => row.grouped_by || !ids.has(row.id));
    group.insertRows(rows, group.records.indexOf(record) + 1, options.remove_parent ? false : record.id);
    for (const row of edited) {
      const read = group.get_record_by_id(row.id)!;
      take_row(row, read._values, true);
      group.records = in_place_of(group.records, each => (each === read ? row : undefined));
    }
  });
}

export function remove_childs(record: Record) {
  const { group, work } = record;
  work.childs_load = undefined;
  if (!group) return;
  const below = new Set<number>([record.id]);
  // The rows of a group always come after the group's own row.
  const removed = group.records.filter(child => {
    const inside = child !== record && !!child.groupby_parent && below.has(child.groupby_parent);
    if (inside) below.add(child.id);
    return inside;
  });
  if (removed.length) group.removeRecords(removed);
}

export async function get_leaf_records(record: Record): Promise<Record[]> {
  if (!record.grouped_by) return [record];
  if (record.groupby_expanded) {
    // The group may have been opened just now, so wait for its rows.
    await record.work.childs_load;
  } else {
    await record.loadChilds();
    record.groupby_expanded = true;
  }
  const leaves: Record[] = [];
  for (const child of record.groupby_childs) leaves.push(...(await child.get_leaf_records()));
  return leaves;
}
