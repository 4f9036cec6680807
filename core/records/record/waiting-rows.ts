import type { Field } from '../../fields/field/field';
import type { Screen } from '../../screens/screen/screen';
import { is_object } from '../../session/requests/answers';
import { saved_somewhere } from '../record-ids';
import type { RecordValues } from '../types';
import { id_of_row, is_deleted_row } from './new-rows';

type FieldsByName = ReadonlyMap<string, Field>;

/**
 * While no screen shows a list, its rows are kept as plain values. This remembers which of the values were changed,
 * because the others may be outdated when the rows are saved.
 */
const waiting = new WeakMap<RecordValues, { model: string; changed: string[]; fields?: FieldsByName }>();

export function note_waiting_row(
  values: RecordValues,
  model: string,
  changed: string[],
  fields?: FieldsByName,
) {
  waiting.set(values, { model, changed, fields });
}
/** Undefined for a row that was never a `Record`, such as one that the server has proposed. */
export const noted_changes = (values: RecordValues): string[] | undefined => waiting.get(values)?.changed;
export const noted_fields = (values: RecordValues): FieldsByName | undefined => waiting.get(values)?.fields;

/** Values of one-to-many fields. A list of ids doesn't tell whether it names rows or linked records. */
const ids_of_rows = new WeakSet<object>();
export function note_ids_of_rows(value: unknown) {
  if (Array.isArray(value)) ids_of_rows.add(value);
}

/** Rows that were added before the others of their list could be read. */
const incomplete = new WeakSet<unknown[]>();
export function note_incomplete(rows: unknown[]) {
  incomplete.add(rows);
}
export const is_incomplete = (rows: unknown): boolean => Array.isArray(rows) && incomplete.has(rows);

/** The rows that the value holds in full. The server names stored rows by their ids alone. */
export const local_rows = (value: unknown): RecordValues[] =>
  Array.isArray(value) ? value.filter(is_object) : [];

/** The rows of a list without those that were deleted since their values were noted. */
export function rows_left(screen: Screen, rows: unknown): unknown {
  if (!Array.isArray(rows)) return rows;
  const left = rows.filter(row => {
    const noted = is_object(row) && waiting.get(row);
    return !noted || !is_deleted_row(screen, noted.model, row.id);
  });
  if (left.length === rows.length) return rows;
  if (is_incomplete(rows)) note_incomplete(left);
  return left;
}

/**
 * A row without an id is new, even if a script has copied it from another record. So the rows in its own lists are copied,
 * too: with their ids, a save would take them away from the other record.
 */
export function as_new(values: RecordValues, type_of?: (name: string) => string | undefined): RecordValues {
  const is_list = ([name, value]: [string, unknown]) => {
    if (!Array.isArray(value) || name.endsWith('.')) return false;
    const type = type_of?.(name);
    return type
      ? type === 'one2many'
      : ids_of_rows.has(value) || (value.length > 0 && value.every(is_object));
  };
  const lists = Object.entries(values)
    .filter(is_list)
    .map(([name, rows]) => [name, local_rows(rows).map(({ id: _, ...row }) => as_new(row))]);
  return { ...values, ...Object.fromEntries(lists) };
}

/** Keeps only the changed values of rows that are stored already. */
export function rows_to_save(screen: Screen, value: unknown): unknown {
  const rows = rows_left(screen, value);
  if (!Array.isArray(rows)) return rows;
  const value_to_save = (each: unknown) =>
    local_rows(each).some(row => waiting.has(row)) ? rows_to_save(screen, each) : each;
  return rows.map(row => {
    if (is_object(row) && !row.id) return as_new(row);
    const noted = is_object(row) && waiting.get(row);
    if (!noted) return row;
    const id = id_of_row(screen, row.id);
    const names = saved_somewhere(id) ? noted.changed : Object.keys(row);
    const told = names.filter(name => row[name] !== undefined);
    return { ...Object.fromEntries(told.map(name => [name, value_to_save(row[name])])), id };
  });
}
