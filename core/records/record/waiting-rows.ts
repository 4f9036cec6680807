import { is_object } from '../../session/answers';
import { saved_somewhere } from '../record-ids';
import type { RecordValues } from '../types';

/**
 * While no screen shows a list, its rows are kept as plain values. This remembers which of the values were changed,
 * because the others may be outdated when the rows are saved.
 */
const changed = new WeakMap<RecordValues, string[]>();

export function note_changed(values: RecordValues, names: string[]) {
  changed.set(values, names);
}
/** Undefined for a row that was never a `Record`, such as one that the server has proposed. */
export const noted_changes = (values: RecordValues): string[] | undefined => changed.get(values);

/** Keeps only the changed values of rows that are stored already. */
export function rows_to_save(value: unknown): unknown {
  if (!Array.isArray(value)) return value;
  return value.map(row => {
    const names = is_object(row) && saved_somewhere(row.id) && changed.get(row);
    if (!names) return row;
    return Object.fromEntries(['id', ...names].map(name => [name, rows_to_save(row[name])]));
  });
}
