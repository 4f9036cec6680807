import type { RecordValues, StoredRow } from '../../records/types';
import { is_object } from '../answers';
import { rows_of } from './lines';
import { is_lasting } from './pending';

/** Later values replace earlier ones. The rows of a list are merged, because each save carries only their changes. */
function joined(earlier: unknown, later: unknown): unknown {
  if (!Array.isArray(earlier) || !Array.isArray(later)) return later;
  const among = (rows: unknown[], row: unknown) =>
    is_object(row) ? rows.filter(is_object).find(({ id }) => id === row.id) : undefined;
  const kept = earlier.filter(row => is_object(row) && !among(later, row));
  const merged = later.map(row => {
    const former = among(earlier, row);
    return former ? joined_records([former, row as RecordValues]) : row;
  });
  return [...kept, ...merged];
}

/** The saves of one record as a single one, the oldest first. */
export function joined_records(all: readonly RecordValues[]): RecordValues {
  const result: RecordValues = {};
  for (const record of all)
    for (const [name, value] of Object.entries(record)) result[name] = joined(result[name], value);
  return result;
}

export function without_lists(record: RecordValues): RecordValues {
  const lists = new Map(rows_of(record));
  return Object.fromEntries(Object.entries(record).filter(([name]) => !lists.has(name)));
}

/** A save names all rows of its lists. Leaves out those that stay as they are. */
export function without_unchanged(record: RecordValues): RecordValues {
  const lists = new Map(rows_of(record));
  const left = Object.entries(record).flatMap(([name, value]): [string, unknown][] => {
    const rows = lists.get(name)?.filter(row => Object.keys(row).length > 1);
    return rows && !rows.length ? [] : [[name, rows?.map(without_unchanged) ?? value]];
  });
  return Object.fromEntries(left);
}

/** What is left of a save after another save of its record. Rows that only the first one would create stay. */
export function without(save: StoredRow, other: RecordValues): StoredRow {
  const lists = new Map(rows_of(save));
  const left = Object.entries(save).flatMap(([name, value]): [string, unknown][] => {
    if (name === 'id' || !(name in other)) return [[name, value]];
    const others = new Map(rows_of(other)).get(name) ?? [];
    const rows = (lists.get(name) as StoredRow[] | undefined)?.map(row => {
      const twin = others.find(({ id }) => id === row.id);
      return twin ? without(row, twin) : row;
    });
    return rows?.some(row => is_lasting(row.id) || Object.keys(row).length > 1) ? [[name, rows]] : [];
  });
  return Object.fromEntries(left) as StoredRow;
}
