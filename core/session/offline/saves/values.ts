import { is_data } from '../../../expr/common/data';
import type { RecordValues, StoredRow } from '../../../records/types';
import { is_object } from '../../requests/answers';
import { is_lasting } from './lasting-ids';

/* The values of saves: each maps the ids of its records to what it writes there. Lists have the rows that it changes. */

export interface SavedRecords {
  [id: string]: StoredRow;
}

/** Stands for a long text, such as a photo, in saves that stay in memory. It is left out of JSON. */
export class LongText {
  constructor(readonly length: number) {}
  toJSON() {}
}

/** About the length of the JSON. Making the JSON of a photo only to measure it would take too long. */
export function length_of(value: unknown): number {
  if (typeof value === 'string' || value instanceof LongText) return value.length + 3;
  if (typeof value !== 'object' || !value) return 6;
  return Object.entries(value).reduce((sum, [name, member]) => sum + name.length + 4 + length_of(member), 2);
}

export const is_row_list = (value: unknown): value is StoredRow[] =>
  Array.isArray(value) && value.some(row => is_object(row));

/** The rows that a record sends in its lists, by field. */
export const rows_of = (record: RecordValues): [string, StoredRow[]][] =>
  Object.entries(record).flatMap(([name, value]) =>
    is_row_list(value) ? [[name, value.filter(row => is_object(row))]] : [],
  );

/** The names of all fields that a record and its rows have, by their ids. */
export function fields_by_id(record: StoredRow, found = new Map<number, Set<string>>()) {
  found.set(record.id, new Set([...(found.get(record.id) ?? []), ...Object.keys(record)]));
  for (const [, rows] of rows_of(record)) for (const row of rows) fields_by_id(row, found);
  return found;
}

/** Later values replace earlier ones. The rows of a list are merged, because each save carries only their changes. */
function joined(earlier: unknown, later: unknown): unknown {
  if (!Array.isArray(earlier) || !Array.isArray(later)) return later;
  const among = (rows: unknown[], row: unknown) =>
    is_object(row) ? rows.filter(is_object).find(({ id }) => id === row.id) : undefined;
  const kept = earlier.filter(row => is_object(row) && !among(later, row));
  const merged = later.map(row => {
    const former = among(earlier, row);
    return former ? joined_records(former, row as RecordValues) : row;
  });
  return [...kept, ...merged];
}

function joined_records(earlier: RecordValues, later: RecordValues): RecordValues {
  const result = { ...earlier };
  for (const [name, value] of Object.entries(later)) result[name] = joined(result[name], value);
  return result;
}

/** Several saves as a single one, the oldest first. */
export function joined_saves(all: readonly SavedRecords[]): SavedRecords {
  const records: SavedRecords = {};
  for (const save of all)
    for (const [id, record] of Object.entries(save))
      records[id] = joined_records(records[id] ?? {}, record) as StoredRow;
  return records;
}

/** Which fields a record writes, also in its rows. */
export const outline_of = (record: StoredRow): StoredRow => ({
  ...Object.fromEntries(
    Object.entries(record).map(([name, value]) => [name, is_row_list(value) ? value.map(outline_of) : true]),
  ),
  id: record.id,
});

/** The record without the fields of an outline. Undefined if nothing is left of it. */
export function without(record: StoredRow, outline: StoredRow): StoredRow | undefined {
  const left = Object.entries(record).flatMap(([name, value]): [string, unknown][] => {
    if (name === 'id' || !(name in outline)) return [[name, value]];
    const former = outline[name];
    if (!is_row_list(value) || !is_row_list(former)) return [];
    const rows = value.flatMap(row => {
      const same = former.find(({ id }) => id === row.id);
      return (same ? without(row, same) : row) ?? [];
    });
    return rows.length ? [[name, rows]] : [];
  });
  return left.length > 1 ? (Object.fromEntries(left) as StoredRow) : undefined;
}

/** The record without these fields of its own, or of the row with the given id. Undefined if nothing is left of it. */
export function without_fields(
  record: StoredRow,
  names: readonly string[],
  row: number | false,
): StoredRow | undefined {
  const fields = Object.fromEntries(names.map(name => [name, true]));
  if (row === false) return without(record, { ...fields, id: record.id });
  const lists = rows_of(record).filter(([, rows]) => rows.some(({ id }) => id === row));
  const outline = lists.map(([name]) => [name, [{ ...fields, id: row }]]);
  return without(record, { ...Object.fromEntries(outline), id: record.id });
}

/**
 * The record without the records in `gone`, which are never created. Undefined if it can't do without them: it is one of
 * them, or a new record that names one.
 */
export function without_records(
  record: StoredRow,
  gone: ReadonlySet<unknown>,
  is_new: (id: number) => boolean,
): StoredRow | undefined {
  if (gone.has(record.id)) return undefined;
  const left: [string, unknown][] = [];
  for (const [name, value] of Object.entries(record)) {
    if (gone.has(value)) {
      if (is_new(record.id)) return undefined;
    } else if (is_row_list(value)) {
      const rows = value.flatMap(row => without_records(row, gone, is_new) ?? []);
      if (rows.length) left.push([name, rows]);
    } else if (Array.isArray(value)) left.push([name, value.filter(each => !gone.has(each))]);
    else left.push([name, value]);
  }
  return Object.fromEntries(left) as StoredRow;
}

/** The records made offline to which the values of a record refer. Its own id and those of its rows aren't among them. */
export function named_in(value: unknown, found = new Set<number>()): Set<number> {
  if (is_lasting(value)) found.add(value);
  else if (Array.isArray(value)) for (const each of value) named_in(each, found);
  else if (is_data(value))
    for (const [name, member] of Object.entries(value)) if (name !== 'id') named_in(member, found);
  return found;
}
