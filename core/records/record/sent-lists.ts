import { runInAction } from 'mobx';
import { Failure } from '../../session/failures';
import { read_rows_apart } from '../group/apart';
import type { RecordGroup } from '../record-group';
import { saved_somewhere } from '../record-ids';
import type { RecordId, RecordValues } from '../types';
import { is_one2many } from './field-index';
import { is_like } from './lost-creation';
import type { Record } from './record';
import { name_record, note_saved } from './replacing';
import { embedded_list } from './values';

/** An embedded list whose rows are sent together with their record. */
export interface SentList {
  name: string;
  list: RecordGroup;
  /** `list.changes` at the time of the request. */
  changes: number;
  rows: readonly Record[];
  /** The new rows, with the values that were sent of them. */
  created: Map<Record, RecordValues>;
  /** The rows that the list had before the request. Any other id in the answer belongs to a new row. */
  known: Set<unknown>;
}

export function sent_lists(record: Record): SentList[] {
  return Object.entries(record.get_changed_childs_records()).flatMap(([name, rows]) => {
    for (const row of rows) row.note_sent();
    const field = record.get_field(name);
    const list = field && is_one2many(field) && embedded_list(field);
    if (!list) return [];
    const before = record.get_value(name);
    return {
      name,
      list,
      changes: list.changes,
      rows,
      created: new Map(
        rows.filter(({ id }) => !saved_somewhere(id)).map(row => [row, row.get_o2m_save_values()]),
      ),
      known: new Set([...(Array.isArray(before) ? before : []), ...rows.map(({ id }) => id)]),
    };
  });
}

/** Call this after a successful save. New rows get their ids, and what was edited during the request stays unsaved. */
export function lists_saved(sent: readonly SentList[], saved: RecordValues | undefined) {
  runInAction(() => {
    for (const { name, list, changes, rows, known } of sent) {
      rows.forEach(note_saved);
      const created = rows.filter(({ id }) => !saved_somewhere(id));
      if (created.length) name_rows(list, created, new_ids(saved?.[name], known));
      if (list.changes === changes) list.setChanged(false);
    }
  });
}

export function has_created_rows({ rows }: SentList): boolean {
  return rows.some(({ id }) => !saved_somewhere(id));
}

/**
 * Looks on the server for the new rows of a lost save, and gives them their ids. Other rows that are new there come
 * from colleagues. False if the server can't answer.
 */
export async function find_rows(sent: readonly SentList[], stored: RecordValues): Promise<boolean> {
  for (const { name, list, created, known } of sent) {
    const ids = new_ids(stored[name], known);
    const waiting = [...created].filter(([row]) => !saved_somewhere(row.id));
    if (!waiting.length || !ids.length) continue;
    const found = await read_rows_apart(list, [['id', 'in', ids]], { limit: ids.length });
    if (found instanceof Failure) return false;
    const free = [...found].sort((one, other) => one.id - other.id);
    runInAction(() => {
      for (const [row, values] of waiting) {
        const at = free.findIndex(candidate => is_like(row, values, candidate));
        if (at >= 0) name_record(row, free.splice(at, 1)[0].id);
      }
    });
  }
  return true;
}

/** The ids of new rows, in the order of the list: the server creates them in that order. */
function new_ids(value: unknown, known: Set<unknown>): RecordId[] {
  if (!Array.isArray(value)) return [];
  return value.filter(id => typeof id === 'number' && !known.has(id)).sort((one, other) => one - other);
}

/**
 * Gives new rows their ids, or the next save would create them again. If the ids don't match the rows, the new rows
 * leave the list until it is read again.
 */
function name_rows(list: RecordGroup, created: readonly Record[], ids: readonly RecordId[]) {
  if (ids.length !== created.length) {
    list.removeRecords(created);
    return;
  }
  for (const [at, row] of created.entries()) name_record(row, ids[at]);
}
