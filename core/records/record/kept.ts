import { runInAction } from 'mobx';
import { emptied } from '../../expr/dependencies';
import type { Field } from '../../fields/field/field';
import { is_same_value } from '../../session/requests/alike';
import { is_object } from '../../session/requests/answers';
import { own } from '../by-name';
import { BinaryValue, condition_value } from '../holders/binary-value';
import { NewCalculatedValue } from '../holders/calculated-value';
import { known_to_server, saved_somewhere } from '../record-ids';
import type { RecordId, RecordValues } from '../types';
import { type EditHistory, field_of } from './edits';
import { field_index } from './field-index';
import { type Identity, identity_of, next_row_id, type Sent } from './new-rows';
import { note_unanswered, still_asked } from './on-change';
import type { Record } from './record';
import { names_to_save, shown_lists } from './values';
import { note_waiting_row, noted_changes, noted_fields } from './waiting-rows';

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
  unanswered: [name: string, edit: number][];
  /** What stood there before changes without a network. Missing in copies of older versions. */
  emptied?: RecordValues;
  /** The server's values of the fields that the user has edited since. */
  before: RecordValues;
  /** All that was sent of these fields. The server may have any of it. */
  sent_values: { [field_name: string]: readonly unknown[] };
  /** For a new record: later edits were not sent. */
  sent_at?: number;
  /** For a new row: what was sent of it, if the server may have it. */
  sent?: KeptSent;
}
export interface KeptSent extends Omit<Sent, 'known' | 'saving'> {
  known: unknown[];
}

/** Marks a row in a value, and has the names of its changed fields. */
const changed_in_row = '_kept_changes';

function plain(given: unknown): unknown {
  const value = given instanceof BinaryValue ? given.get_value() : given;
  // The field computes it again.
  if (value instanceof NewCalculatedValue) return undefined;
  return Array.isArray(value) ? value.map(plain_row) : value;
}
function plain_row(row: unknown): unknown {
  const changed = is_object(row) && noted_changes(row);
  if (!changed) return row;
  return { ...each_value(without_secrets(row, noted_fields(row)), plain), [changed_in_row]: changed };
}

const each_value = (values: RecordValues, change: (value: unknown) => unknown): RecordValues =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [name, change(value)]));

/** Passwords are never stored. */
const without_secrets = (values: RecordValues, fields?: ReadonlyMap<string, Field>): RecordValues =>
  Object.fromEntries(Object.entries(values).filter(([name]) => !fields?.get(field_of(name))?.hide_value));

const plain_values = ({ screen }: Pick<Record, 'screen'>, values: RecordValues): RecordValues =>
  each_value(without_secrets(values, field_index(screen).by_name), plain);

/** Leaves out the `lists`, whose rows are kept one by one. */
export function keep_record(record: Record, lists: readonly string[] = []): KeptRecord {
  const { before = {}, edits, sent_at, sent_values = {} } = record.work;
  const is_stored = saved_somewhere(record.id);
  const in_lists = Object.fromEntries(lists.map(name => [name, true as const]));
  const sent = new Set([...names_to_save(record), ...edits.filled_by(in_lists)]);
  const apart = new Set(['id', ...(is_stored ? shown_lists(record).map(({ name }) => name) : lists)]);
  const is_kept = (name: string) => !apart.has(name) && (!is_stored || sent.has(field_of(name)));
  const names = Object.keys(record._values).filter(is_kept);
  const values = plain_values(record, Object.fromEntries(names.map(name => [name, record.get_value(name)])));
  return {
    id: is_stored ? record.id : 0,
    values,
    changed: Object.keys(record._changed).filter(name => Object.hasOwn(values, name)),
    edits: edits.history.filter(([name]) => Object.hasOwn(values, name)),
    unanswered: [...still_asked(record)],
    emptied: plain_values(record, Object.fromEntries(edits.emptied)),
    before: is_stored
      ? plain_values(record, { ...files_before(record), ...each_value(before, as_stored) })
      : {},
    sent_values: is_stored ? (plain_values(record, sent_values) as KeptRecord['sent_values']) : {},
    sent_at: is_stored ? undefined : sent_at,
    sent: kept_sent(record, identity_of(record)),
  };
}

const as_stored = (value: unknown) => (value instanceof BinaryValue ? (value.former ?? null) : value);
/** What the server has of files, because the user may have chosen others since. */
const files_before = (record: Record): RecordValues =>
  Object.fromEntries(
    record.binary_fields.flatMap(({ name }) => {
      const file = record.get_value(name);
      return file instanceof BinaryValue && file.former !== undefined ? [[name, file.former]] : [];
    }),
  );

function kept_sent(at: Pick<Record, 'screen'>, row: Identity | undefined): KeptSent | undefined {
  if (!row?.sent) return undefined;
  const { saving: _, known, values, ...sent } = row.sent;
  // After a restart, provisional ids say nothing.
  return { ...sent, known: [...known].filter(saved_somewhere), values: plain_values(at, values) };
}

/** Changed values that the record awaited are `undefined`, so the stored JSON lacks them. */
const with_awaited = (values: RecordValues, changed: readonly string[]): RecordValues => ({
  ...emptied(changed.filter(name => !Object.hasOwn(values, name))),
  ...values,
});

/** Rows that were new get another provisional id, because this run of the app may have given theirs to others. */
function live(value: unknown): unknown {
  if (!Array.isArray(value)) return value;
  return value.map(row => {
    if (!is_object(row) || !Array.isArray(row[changed_in_row])) return row;
    const { [changed_in_row]: changed, ...values } = each_value(row, live);
    const again: RecordValues = {
      ...with_awaited(values, changed as string[]),
      id: saved_somewhere(row.id) ? Number(row.id) : next_row_id(),
    };
    note_waiting_row(again, '', changed as string[]);
    return again;
  });
}
/** A new row as its list adds it. */
export const live_row = (values: RecordValues, changed: readonly string[] = []): RecordValues =>
  (live([{ ...values, [changed_in_row]: changed }]) as RecordValues[])[0]!;

/** Makes the record what it was when it was kept. Ask again about the edits without an answer afterwards. */
export function take_kept(record: Record, kept: KeptRecord) {
  const { changed, edits, unanswered, sent_at } = kept;
  runInAction(() => {
    record.store(each_value(with_awaited(kept.values, changed), live));
    for (const field of record.binary_fields)
      if (Object.hasOwn(kept.values, field.name)) record.set_binary_value(field as never);
    record.mark_changed(changed);
    record.work.edits.repeat(edits);
    for (const [name, value] of Object.entries(kept.emptied ?? {}))
      record.work.edits.emptied.set(name, value);
    record.work.before = { ...kept.before, ...record.work.before };
    record.work.sent_values = { ...kept.sent_values, ...record.work.sent_values };
    if (sent_at !== undefined) record.work.sent_at = sent_at;
    if (changed.length && record.group) record.group.setChanged(true);
  });
  note_unanswered(record, new Map(unanswered));
}

/** What was sent of a row, for `note_sent_before`. */
export const sent_before = ({ known, ...sent }: KeptSent): Sent => ({ ...sent, known: new Set(known) });

/** The fields that the user has changed, without those that the server has filled in since. */
export const typed_names = ({ edits }: KeptRecord): string[] =>
  edits.flatMap(([name, , , asked]) => (asked ? [] : name));

const is_same = (one: unknown, other: unknown) =>
  JSON.stringify(one ?? null) === JSON.stringify(other ?? null);

/**
 * Leaves out what the server has already, and the fields that a colleague has changed since, with all that follows from
 * them. Also returns these fields. What the server had worked out from the others is asked again if it has changed.
 */
export function without_changed(record: Record, kept: KeptRecord): { kept: KeptRecord; missed: string[] } {
  if (!known_to_server(record.id)) return { kept, missed: [] };
  const { values, before, sent_values } = kept;
  const shown = (name: string) => plain(condition_value(record.get_value(name)));
  const is_news = (name: string) => {
    const is_unchanged = Object.hasOwn(before, name)
      ? is_same_value(before[name], shown(name))
      : !record.get_field(name)?.has_value(record);
    const is_own = own(sent_values, name)?.some(sent => is_same_value(sent, shown(name)));
    return !is_unchanged && !is_own && !is_same(shown(name), values[name]);
  };
  // What the user has typed since is newer.
  const is_typed = (name: string) => record.work.edits.is_typed(name);
  const missed = typed_names(kept).filter(name => !is_typed(name) && is_news(name));
  const is_out = (name: string) => is_typed(name) || missed.includes(name);
  const follows = kept.edits.flatMap(([name, , , asked]) => (asked?.some(is_out) ? name : []));
  // The server has worked these out from other values than it has now, such as a total before a colleague added a line.
  const outdated = kept.edits.flatMap(([name, edit, , asked]) =>
    asked && is_news(name) ? asked.map((changed): [string, number] => [changed, edit]) : [],
  );
  const is_left = (name: string) =>
    !is_out(name) && !follows.includes(name) && !is_same(shown(name), own(values, name));
  const left = Object.fromEntries(Object.entries(values).filter(([name]) => is_left(field_of(name))));
  return {
    missed,
    kept: {
      ...kept,
      values: left,
      changed: kept.changed.filter(is_left),
      edits: kept.edits.filter(([name]) => is_left(name)),
      unanswered: [...outdated, ...kept.unanswered].filter(([name]) => !missed.includes(name)),
    },
  };
}
