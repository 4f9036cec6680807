import { runInAction } from 'mobx';
import type { Json } from '../../expr/types';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { RecordGroup } from '../record-group';
import type { RecordId, RecordValues } from '../types';
import type { Record } from './record';
import { embedded_list } from './values';

/** A list of child rows on its way to the server with the record that holds it. */
export interface SentList {
  name: string;
  list: RecordGroup;
  /** How often the list had changed by then. */
  changes: number;
  rows: readonly Record[];
  /** Rows that the server had before. */
  known: Set<Json>;
}

export function sent_lists(record: Record): SentList[] {
  return Object.entries(record.get_changed_childs_records()).map(([name, rows]) => {
    for (const row of rows) row.note_sent();
    const list = embedded_list(record.get_field(name) as One2ManyField)!;
    const before = record.get_value(name);
    return {
      name,
      list,
      changes: list.changes,
      rows,
      known: new Set([...(Array.isArray(before) ? before : []), ...rows.map(({ id }) => id)]),
    };
  });
}

/** The rows are stored. What was edited since the request left is still to be saved. */
export function lists_saved(sent: readonly SentList[], saved: RecordValues | undefined) {
  runInAction(() => {
    for (const { name, list, changes, rows, known } of sent) {
      for (const row of rows) {
        row._changed = Object.fromEntries(row.changed_since_sent().map(field => [field, true as const]));
      }
      const created = rows.filter(({ id }) => id <= 0);
      if (created.length) name_rows(list, created, new_ids(saved?.[name], known));
      if (list.changes === changes) list.setChanged(false);
    }
  });
}

export function has_created_rows({ rows }: SentList): boolean {
  return rows.some(({ id }) => id <= 0);
}

/** Names the rows that turn out to be stored after all. Without any the save never reached the server. */
export function rows_found(sent: readonly SentList[], stored: RecordValues) {
  runInAction(() => {
    for (const { name, list, rows, known } of sent) {
      const created = rows.filter(({ id }) => id <= 0);
      const ids = new_ids(stored[name], known);
      if (created.length && ids.length) name_rows(list, created, ids);
    }
  });
}

/** The server creates rows in the order of the list. */
function new_ids(value: Json, known: Set<Json>): RecordId[] {
  if (!Array.isArray(value)) return [];
  return value.filter(id => typeof id === 'number' && !known.has(id)).sort((one, other) => one - other);
}

/**
 * A row that kept its provisional id would be created once more by the next save. Where the answer doesn't tell
 * which is which, the new rows leave the list until it is read again.
 */
function name_rows(list: RecordGroup, created: readonly Record[], ids: readonly RecordId[]) {
  if (ids.length !== created.length) {
    list.removeRecords(created);
    return;
  }
  created.forEach((row, at) => {
    row.id = ids[at]!;
    row.store({ id: row.id });
  });
}
