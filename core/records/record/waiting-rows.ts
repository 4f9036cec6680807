import { is_object } from '../../session/answers';
import { saved_somewhere } from '../record-ids';
import type { RecordValues } from '../types';

/**
 * Rows of a list wait as plain values while no screen shows them. Which of their values were changed goes with
 * them: the others may be out of date by the time they are saved.
 */
const changed = new WeakMap<RecordValues, string[]>();

export function note_changed(values: RecordValues, names: string[]) {
  changed.set(values, names);
}
/** Undefined for a row that was never a record, such as one that the server has proposed. */
export const noted_changes = (values: RecordValues): string[] | undefined => changed.get(values);

/** Of a row that the server has, only what was changed. */
export function rows_to_save(value: unknown): unknown {
  if (!Array.isArray(value)) return value;
  return value.map(row => {
    const names = is_object(row) && saved_somewhere(row.id) && changed.get(row);
    if (!names) return row;
    return Object.fromEntries(['id', ...names].map(name => [name, rows_to_save(row[name])]));
  });
}
