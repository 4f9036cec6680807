import type { RecordValues } from '../../records/types';
import { is_object } from '../answers';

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
