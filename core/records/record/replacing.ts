import { runInAction } from 'mobx';
import { is_set } from '../../expr/common/is-set';
import { type_of } from '../../expr/field-types';
import type { Screen } from '../../screens/screen/screen';
import { translated } from '../../session/language/translated';
import { is_object, same_id } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { own } from '../by-name';
import { condition_value } from '../holders/binary-value';
import type { RecordGroup } from '../record-group';
import { known_to_server, saved_somewhere } from '../record-ids';
import type { RecordId, RecordValues } from '../types';
import { field_of } from './edits';
import { is_one2many } from './field-index';
import { identity_of } from './new-rows';
import type { Record } from './record';

/** A save puts a new `Record` object in place of the saved one. Here, holders of the old object find the new one. */
const successors = new WeakMap<Record, Record>();

/** The new object of the same record. Undefined if another record has taken its place, such as a copy. */
export function successor_of(record: Record): Record | undefined {
  const next = successors.get(record);
  return next && !names_other(record, { id: next.id }) ? next : undefined;
}

export function latest_record(record: Record): Record {
  const next = successors.get(record);
  return next ? latest_record(next) : record;
}

export const latest_records = (records: readonly Record[]): Record[] => records.map(latest_record);

/** For a saved record, the next new record that its form has begun. */
const next_records = new WeakMap<Record, Record>();

/** After a save, a form on a dashboard begins the next record. Late key presses and taps belong to that one. */
export const go_on_to = (next: Record, saved: Record) => next_records.set(saved, next);

/** The record that a form shows now in place of the given one. */
export function record_in_form(held: Record): Record {
  const record = latest_record(held);
  const next = next_records.get(record);
  return next ? record_in_form(next) : record;
}

/**
 * The `Record` object that the user sees now. Call this after an await: a save or a reload makes a new object of the
 * record, and sorting moves it.
 */
export const shown_record = (held: Record): Record => as_loaded(record_in_form(held));

/** Like `shown_record`, but stays with a saved record whose form has begun the next one. */
export function as_loaded(held: Record): Record {
  const record = latest_record(held);
  const { screen } = record;
  const id = identity_of(record)?.id ?? record.id;
  if (!saved_somewhere(id) || screen.loaded_records.includes(record)) return record;
  // The server may have created it from a save of this device, and the list read it with its new id.
  const created = screen.connection.db_handler?.pending.created.get(id);
  return screen.get_record_by_id(id) ?? screen.get_record_by_id(created ?? id) ?? record;
}

export function replace_record(screen: Screen, record: Record, values: RecordValues): Record {
  return replace_all(screen, new Map([[record, values]])).get(record)!;
}

/** A method may answer another record in place of the given one, such as its copy. */
export const names_other = ({ id }: Record, row: RecordValues): boolean =>
  known_to_server(id) && known_to_server(row.id) && !same_id(id, row.id);

export function tell_not_shown({ screen }: Record, { id, rec_name }: RecordValues) {
  const text = '"{name}" is not shown, because you have unsaved changes here.';
  const message = translated(screen.connection.locale, text, { name: String(rec_name || `#${id}`) });
  screen.notifications.addSnack({ message, level: 'info' });
}

/**
 * Leaves out other records that were answered for records with later edits: the other record would take over what was
 * typed, and drop new rows of lists.
 */
function without_edited(given: ReadonlyMap<Record, RecordValues>): Map<Record, RecordValues> {
  const is_edited = (record: Record) =>
    record.changed_since_sent().length > 0 || Object.keys(record.get_changed_childs_records()).length > 0;
  return new Map(
    [...given].filter(([record, row]) => {
      if (!names_other(record, row_in_list(record, row)) || !is_edited(record)) return true;
      tell_not_shown(record, row);
      return false;
    }),
  );
}

/** Returns the new records by the old ones. All in one go, because an action may run on thousands. */
function replace_all(screen: Screen, rows: ReadonlyMap<Record, RecordValues>): Map<Record, Record> {
  const replaced = new Map<Record, Record>();
  if (!rows.size) return replaced;
  const shown = new Set(screen.loaded_records);
  let by_id: Map<RecordId, Record> | undefined;
  /** Other objects of the same records, which a reload has made meanwhile. The user may have edited these, too. */
  const twins = new Map<Record, Record>();
  /** Records with a later save that was answered first. This answer is older, and lacks what was typed in between. */
  const overtaken = new Set<Record>();
  const places = new Map<RecordGroup, Map<Record, Record>>();
  const give_place = (former: Record, saved: Record) => {
    successors.set(former, saved);
    if (!former.is_untouched) hand_on_work(former, saved);
    // The answer lacks these. They don't apply if it is the row of another record, such as a copy.
    if (former.id === saved.id) {
      saved.set_chat_unread(former.chat_unread);
      saved.set_resources_count(former.resources_count);
    }
    const group = screen.group_of(former);
    places.set(group, (places.get(group) ?? new Map()).set(former, saved));
  };
  for (const [record, values] of rows) {
    const data = screen.group_of(record);
    // `record.ts` imports this module, so its class can't be imported here.
    const Row = record.constructor as typeof Record;
    const left_out = values_left_out(record, values);
    const answered = row_in_list(record, values);
    const is_other = names_other(record, answered);
    const row = is_other ? answered : { ...left_out, ...answered };
    const saved = new Row(row, screen, data);
    // The server may omit a value because it is now empty, so read the record again to be sure.
    if (rows.size === 1 && Object.keys(left_out).length)
      in_background(saved.reload_values({ keep_changes: true }));
    // The embedded lists stay, with their unsaved rows, and belong to the new object from now on. If that is another
    // record, it has rows of its own.
    for (const field of data.o2m_fields.filter(({ current_record }) => current_record === record)) {
      if (is_other) field.release();
      else {
        field.current_record = saved;
        field.list_screen?.data.loads.keep_for_next_search();
      }
    }
    const list = screen.single_record && screen.field_instance;
    if (is_other && list && is_one2many(list)) list.edit_other_row(saved);
    replaced.set(record, saved);
    if (successors.has(record)) overtaken.add(record);
    give_place(record, saved);
    if (shown.has(record) || !saved_somewhere(record.id)) continue;
    by_id ??= new Map([...shown].map(each => [each.id, each]));
    const twin = by_id.get(record.id);
    if (!twin) continue;
    twins.set(record, twin);
    give_place(twin, saved);
  }
  for (const [group, records] of places) group.replaceRecords(records);
  for (const [record, saved] of replaced) {
    // The answer lacks what was typed during the request. If a later save was answered first, the record that it left
    // has those edits already.
    if (!overtaken.has(record)) saved.adopt_edits(record, record.changed_since_sent());
    const twin = twins.get(record);
    if (!twin) continue;
    const { edits, sent_at = 0 } = record.work;
    // Of the twin's edits, keep those that the request didn't include.
    const is_news = (name: string) => twin.work.edits.edit_of(name) > Math.min(sent_at, edits.edit_of(name));
    saved.adopt_edits(twin, Object.keys(twin._changed).filter(is_news));
    if (overtaken.has(record)) keep_saved(saved, twin, Object.keys(record._changed));
  }
  return replaced;
}

/**
 * The next save must still find out what a lost save has done, and wait for the same values and uploads. A date that its
 * limit has cleared can still return.
 */
function hand_on_work({ work }: Record, saved: Record) {
  if (work.lost) saved.work.lost = work.lost;
  for (const [name, date] of work.edits.cleared) saved.work.edits.cleared.set(name, date);
  for (const coming of work.late ?? []) saved.note_coming('late', coming);
  for (const coming of work.uploads ?? []) saved.note_coming('uploads', coming);
}

/** Keeps the values that a later save has stored, because this answer is older. */
function keep_saved(record: Record, { _values }: Record, typed: readonly string[]) {
  const names = typed.filter(name => !own(record._changed, name));
  const is_kept = ([name]: [string, unknown]) => names.includes(field_of(name));
  record.store(Object.fromEntries(Object.entries(_values).filter(is_kept)));
  // Values that the server derives from these are outdated, too.
  in_background(record.reload_values({ keep_changes: true }));
}

const is_mixed = ({ data_origin }: Screen) => data_origin === 'model_mixin';

/** The id that the server uses. In a list that mixes models, records of two models may share one. */
export const server_id = (screen: Screen, record: Record): unknown =>
  is_mixed(screen) ? record.get_value('real_id') : record.id;

const identifying = new Set(['id', 'real_id', 'real_model', 'model', 'type']);

/**
 * In a list that mixes models, the answer may be the plain row of the real record. Then keep the values that identify
 * the record in this list, and the columns that only the list has.
 */
export function row_in_list(record: Record, values: RecordValues): RecordValues {
  if (!is_mixed(record.screen) || !record.get_value('real_id')) return { id: record.id, ...values };
  const is_own = ([name, value]: [string, unknown]) =>
    identifying.has(name) ||
    (!Object.hasOwn(values, field_of(name)) && !(is_object(value) && 'get_value' in value));
  return { ...values, ...Object.fromEntries(Object.entries(record._values).filter(is_own)) };
}

/** The stored values that an answer omits: some servers return only what an action has changed. */
function values_left_out(record: Record, values: RecordValues): RecordValues {
  const names = record.screen.fields
    .filter(({ name, type }) => !type_of(type).shows && !Object.hasOwn(values, name))
    .flatMap(({ name }) => [name, `${name}.`]);
  return Object.fromEntries(
    names
      .map(name => [name, condition_value(own(record._values, name))])
      .filter(([, value]) => is_set(value)),
  );
}

/** Groups the items by server id and keeps their order. */
function by_server_id<Item>(items: readonly (readonly [unknown, Item])[]): Map<string, Item[]> {
  const found = new Map<string, Item[]>();
  for (const [id, item] of items) found.set(String(id), [...(found.get(String(id)) ?? []), item]);
  return found;
}

/** Replaces the records by the rows of the answers. Each answer is an object of one record id and its values. */
export function map_new_records(screen: Screen, records: readonly Record[], answers: unknown): Record[] {
  if (!Array.isArray(answers)) return [...records];
  const rows = by_server_id(answers.filter(is_object).flatMap(answer => Object.entries(answer).slice(0, 1)));
  const given = new Map<Record, RecordValues>();
  for (const [id, same] of by_server_id(records.map(record => [server_id(screen, record), record]))) {
    const found = rows.get(id) ?? [];
    same.forEach((record, place) => {
      // Records that share an id belong to different models. Otherwise the first answer for a record counts.
      const named = (row: unknown) => is_object(row) && row.model === record.get_value('model');
      const own_place = found.length === same.length ? found[place] : undefined;
      const values = same.length > 1 ? (found.find(named) ?? own_place) : found[0];
      // Skip an empty row, or the form would show an empty record.
      if (is_object(values) && Object.keys(values).length) given.set(record, values);
    });
  }
  const replaced = runInAction(() => replace_all(screen, without_edited(given)));
  return records.map(record => replaced.get(record) ?? record);
}

/** Like `map_new_records`, for one object with all rows by record id. Returns only the replaced records. */
export function replace_named(screen: Screen, records: readonly Record[], answer: unknown): Record[] {
  const by_id = new Map(records.map(record => [String(record.id), record]));
  const given = Object.entries(is_object(answer) ? answer : {}).flatMap(
    ([id, values]): [Record, RecordValues][] => {
      const record = by_id.get(id);
      return record && is_object(values) ? [[record, values]] : [];
    },
  );
  return runInAction(() => [...replace_all(screen, without_edited(new Map(given))).values()]);
}

/** Gives a record the id under which the server has created it. */
export function name_record(record: Record, id: RecordId) {
  record.id = id;
  record.store({ id });
}

/** The fields that the user has changed since the record was sent, or all changed ones if it never was. */
export const typed_since = (record: Record): string[] =>
  record.work.sent_at === undefined ? Object.keys(record._changed) : record.changed_since_sent();

/** Call this after a successful save: only fields changed during the request still count as changed. */
export function note_saved(record: Record) {
  record._changed = Object.fromEntries(record.changed_since_sent().map(name => [name, true as const]));
}

/**
 * Call this after a failed save: all edits that it sent are unsaved again. If another answer has replaced the record
 * meanwhile, the new object gets them back.
 */
export function note_unsaved(record: Record) {
  // A later save is sending these edits, too.
  if (record.work.is_saving) return;
  record.work.sent_at = 0;
  const shown = latest_record(record);
  const is_lost = (name: string) => shown.work.edits.edit_of(name) < record.work.edits.edit_of(name);
  if (shown !== record) shown.adopt_edits(record, Object.keys(record._changed).filter(is_lost));
}
