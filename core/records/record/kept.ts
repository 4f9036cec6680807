import { runInAction } from 'mobx';
import { is_object } from '../../session/requests/answers';
import { own } from '../by-name';
import { BinaryValue } from '../holders/binary-value';
import { NewCalculatedValue } from '../holders/calculated-value';
import { known_to_server, saved_somewhere } from '../record-ids';
import type { RecordId, RecordValues } from '../types';
import { type EditHistory, field_of } from './edits';
import { next_row_id } from './new-rows';
import { ask_again, note_unanswered, still_asked } from './on-change';
import type { Record } from './record';
import { names_to_save, shown_lists } from './values';
import { note_waiting_row, noted_changes } from './waiting-rows';

/*
 * An unsaved record as plain data, which outlives the app. It has all that the app knows of the edits, so that the record
 * is the same again at once: nothing is filled in, worked out or asked anew because of values that are put back.
 */

export interface KeptRecord {
  /** 0 for a new record. */
  id: RecordId;
  /** All values of a new record. For a stored one, those that a save would send. */
  values: RecordValues;
  changed: string[];
  edits: EditHistory;
  /** Edits that the server has not answered yet. */
  unanswered: string[];
  /** The server's values of the fields that the user has edited since. */
  before: RecordValues;
}

/** Marks a row in a value, and has the names of its changed fields. */
const changed_in_row = '_kept_changes';

type Plain = (value: unknown) => unknown;

/** `keep_file` gives what stands for a chosen file. */
const plain_with = (keep_file: (file: RecordValues) => unknown): Plain => {
  const plain: Plain = given => {
    const value = given instanceof BinaryValue ? given.get_value() : given;
    // The field computes it again.
    if (value instanceof NewCalculatedValue) return undefined;
    if (is_object(value) && value.data_changed && value.data) return keep_file(value);
    return Array.isArray(value)
      ? value.map(row => plain_row(row, is_object(row) && noted_changes(row)))
      : value;
  };
  const plain_row = (row: unknown, changed: string[] | undefined | false) =>
    is_object(row) && changed ? { ...each_value(row, plain), [changed_in_row]: changed } : row;
  return plain;
};

const each_value = (values: RecordValues, change: Plain): RecordValues =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [name, change(value)]));

/** The values of a record with the rows of its lists. Passwords are never stored. */
function shown_values(record: Record, names = Object.keys(record._values)): RecordValues {
  const is_kept = (name: string) => name !== 'id' && !record.get_field(field_of(name))?.hide_value;
  const values = names
    .flatMap(name => (name.endsWith('.') ? name : [name, `${name}.`]))
    .filter(name => is_kept(name) && Object.hasOwn(record._values, name))
    .map(name => [name, record.get_value(name)]);
  const lists = shown_lists(record).map(field => [field.name, field.getRecords().map(as_row)]);
  return { ...Object.fromEntries(values), ...Object.fromEntries(lists) };
}
function as_row(row: Record): RecordValues {
  const values = { ...shown_values(row), id: row.id };
  note_waiting_row(values, row.screen.model, names_to_save(row));
  return values;
}

/** For a stored record, leaves out the `lists`, whose rows are kept one by one. */
export function keep_record(
  record: Record,
  keep_file: (file: RecordValues) => unknown,
  lists: readonly string[] = [],
): KeptRecord {
  const { before = {}, edits } = record.work;
  const plain = plain_with(keep_file);
  const is_stored = saved_somewhere(record.id);
  const in_lists = Object.fromEntries(lists.map(name => [name, true as const]));
  const sent = [...new Set([...names_to_save(record), ...edits.filled_by(in_lists)])];
  const names = is_stored ? sent.filter(name => !lists.includes(name)) : undefined;
  const values = each_value(shown_values(record, names), plain);
  if (is_stored) for (const { name } of shown_lists(record)) delete values[name];
  const is_kept = (name: string) => Object.hasOwn(values, name);
  return {
    id: is_stored ? record.id : 0,
    values,
    changed: [...new Set([...Object.keys(record._changed), ...lists])].filter(is_kept),
    edits: edits.history.filter(([name]) => is_kept(name)),
    unanswered: [...still_asked(record).keys()],
    before: is_stored ? each_value(before, plain) : {},
  };
}

/** Rows that were new get another provisional id, because this run of the app may have given theirs to others. */
function live(value: unknown): unknown {
  if (!Array.isArray(value)) return value;
  return value.map(row => {
    if (!is_object(row) || !Array.isArray(row[changed_in_row])) return row;
    const { [changed_in_row]: changed, ...values } = each_value(row, live);
    const again: RecordValues = { ...values, id: saved_somewhere(row.id) ? Number(row.id) : next_row_id() };
    note_waiting_row(again, '', changed as string[]);
    return again;
  });
}
/** A new row as its list adds it. */
export const live_row = ({ values, changed }: KeptRecord): RecordValues =>
  (live([{ ...values, [changed_in_row]: changed }]) as RecordValues[])[0]!;

/** Makes the record what it was when it was kept. */
export function take_kept(record: Record, kept: KeptRecord) {
  const { edits, unanswered } = kept;
  const changed = kept.changed.filter(name => Object.hasOwn(kept.values, name));
  runInAction(() => {
    record.store(each_value(kept.values, live));
    for (const field of record.binary_fields)
      if (Object.hasOwn(kept.values, field.name)) record.set_binary_value(field as never);
    record.mark_changed(changed);
    record.work.edits.repeat(edits);
    record.work.before = { ...kept.before };
    if (changed.length && record.group) record.group.setChanged(true);
  });
  const { edits: log } = record.work;
  note_unanswered(record, new Map(unanswered.map(name => [name, log.edit_of(name)])));
  void ask_again(record);
}

const is_same = (one: unknown, other: unknown) =>
  JSON.stringify(one ?? null) === JSON.stringify(other ?? null);

/**
 * Leaves out what the server has already, and the fields that a colleague has changed since, with all that follows from
 * them. Also returns these fields.
 */
export function without_changed(record: Record, kept: KeptRecord): { kept: KeptRecord; missed: string[] } {
  if (!known_to_server(record.id)) return { kept, missed: [] };
  const { values, before } = kept;
  const plain = plain_with(file => file);
  const shown = (name: string) => plain(record.get_value(name));
  const is_news = (name: string) => {
    // The former file of a field is unknown, so a file is only put back into an empty field.
    const is_unchanged = Object.hasOwn(before, name)
      ? is_same(shown(name), before[name])
      : !record.get_field(name)?.has_value(record);
    return !is_unchanged && !is_same(shown(name), values[name]);
  };
  const typed = kept.edits.flatMap(([name, , asked]) => (asked ? [] : name));
  const missed = typed.filter(is_news);
  const follows = kept.edits.flatMap(([name, , asked]) =>
    asked?.some(each => missed.includes(each)) ? name : [],
  );
  const is_left = (name: string) =>
    !missed.includes(name) && !follows.includes(name) && !is_same(shown(name), own(values, name));
  const left = Object.fromEntries(Object.entries(values).filter(([name]) => is_left(field_of(name))));
  return {
    missed,
    kept: {
      ...kept,
      values: left,
      changed: kept.changed.filter(is_left),
      edits: kept.edits.filter(([name]) => is_left(name)),
      unanswered: kept.unanswered.filter(name => !missed.includes(name)),
    },
  };
}
