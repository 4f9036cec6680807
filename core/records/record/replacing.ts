import { runInAction } from 'mobx';
import type { Screen } from '../../screens/screen/screen';
import { is_object } from '../../session/answers';
import { in_background } from '../../session/background';
import { own } from '../by-name';
import { condition_value } from '../holders/binary-value';
import type { RecordGroup } from '../record-group';
import { saved_somewhere } from '../record-ids';
import type { RecordId, RecordValues } from '../types';
import { field_of } from './edits';
import type { Record } from './record';

/** A saved record gives its place to a new one; who still holds the old one finds the new one here. */
const successors = new WeakMap<Record, Record>();

export function latest_record(record: Record): Record {
  const next = successors.get(record);
  return next ? latest_record(next) : record;
}

/** The records that stand today where the given ones stood. */
export const latest_records = (records: readonly Record[]): Record[] => records.map(latest_record);

/** New records that a form has begun in the place of those that it has saved. */
const next_records = new WeakMap<Record, Record>();

/** What is still typed or pressed there is meant for the next one. */
export const go_on_to = (next: Record, saved: Record) => next_records.set(saved, next);

/** The record that a form offers today in the place of the given one. */
export function record_in_form(held: Record): Record {
  const record = latest_record(held);
  const next = next_records.get(record);
  return next ? record_in_form(next) : record;
}

/**
 * The record in which a person sees what was meant when somebody began to wait: saving and reading again make it anew,
 * and sorting moves it.
 */
export function shown_record(held: Record): Record {
  const record = record_in_form(held);
  const { screen, id } = record;
  if (!saved_somewhere(id) || screen.loaded_records.includes(record)) return record;
  return screen.get_record_by_id(id) ?? record;
}

export function replace_record(screen: Screen, record: Record, values: RecordValues): Record {
  return replace_all(screen, new Map([[record, values]])).get(record)!;
}

/** Answers the new records by the former ones. All at once: thousands may have been chosen for one action. */
function replace_all(screen: Screen, rows: ReadonlyMap<Record, RecordValues>): Map<Record, Record> {
  const replaced = new Map<Record, Record>();
  if (!rows.size) return replaced;
  const shown = new Set(screen.loaded_records);
  let by_id: Map<RecordId, Record> | undefined;
  const twins = new Map<Record, Record>();
  /** A later save was answered before: this answer doesn't know what was typed in between. */
  const overtaken = new Set<Record>();
  const places = new Map<RecordGroup, Map<Record, Record>>();
  const give_place = (former: Record, saved: Record) => {
    successors.set(former, saved);
    if (!former.is_untouched) hand_on_work(former, saved);
    const group = screen.group_of(former);
    places.set(group, (places.get(group) ?? new Map()).set(former, saved));
  };
  for (const [record, values] of rows) {
    const data = screen.group_of(record);
    // The class by way of the record: it saves itself by this module.
    const Row = record.constructor as typeof Record;
    const left_out = values_left_out(record, values);
    const row = { ...left_out, ...row_in_list(record, values) };
    const saved = new Row(row, screen, data, record.groupby_parent);
    // It may have left them out because they are empty now.
    if (rows.size === 1 && Object.keys(left_out).length)
      in_background(saved.reload_values({ keep_changes: true }));
    // The child lists stay, with what was typed into them since, and belong to the new record.
    for (const field of data.o2m_fields) {
      if (field.current_record !== record) continue;
      field.current_record = saved;
      field.list_screen?.data.loads.keep_for_next_search();
    }
    replaced.set(record, saved);
    if (successors.has(record)) overtaken.add(record);
    give_place(record, saved);
    // A reload may have put another one in its place meanwhile, into which a person has typed.
    if (shown.has(record) || !saved_somewhere(record.id)) continue;
    by_id ??= new Map([...shown].map(each => [each.id, each]));
    const twin = by_id.get(record.id);
    if (!twin) continue;
    twins.set(record, twin);
    give_place(twin, saved);
  }
  for (const [group, records] of places) group.replaceRecords(records);
  for (const [record, saved] of replaced) {
    // What was typed while the request was on its way is not in the answer. Of one that was answered before, it has gone on
    // to the record shown since, and may be saved there.
    if (!overtaken.has(record)) saved.adopt_edits(record, record.changed_since_sent());
    const twin = twins.get(record);
    if (!twin) continue;
    const { edits, sent_at = 0 } = record.work;
    const is_news = (name: string) => twin.work.edits.edit_of(name) > Math.min(sent_at, edits.edit_of(name));
    saved.adopt_edits(twin, Object.keys(twin._changed).filter(is_news));
    if (overtaken.has(record)) keep_saved(saved, twin, Object.keys(record._changed));
  }
  return replaced;
}

/** What the next save has to find out first, or to wait for. */
function hand_on_work({ work }: Record, saved: Record) {
  if (work.lost) saved.work.lost = work.lost;
  for (const coming of work.late ?? []) saved.note_coming('late', coming);
  for (const coming of work.uploads ?? []) saved.note_coming('uploads', coming);
}

function keep_saved(record: Record, { _values }: Record, typed: readonly string[]) {
  const names = typed.filter(name => !own(record._changed, name));
  const is_kept = ([name]: [string, unknown]) => names.includes(field_of(name));
  record.store(Object.fromEntries(Object.entries(_values).filter(is_kept)));
  // What follows from them, too.
  in_background(record.reload_values({ keep_changes: true }));
}

const is_mixed = ({ data_origin }: Screen) => data_origin === 'model_mixin';

/** The id by which the server knows the record. In a list of several models it knows another one by it as well. */
export const server_id = (screen: Screen, record: Record): unknown =>
  is_mixed(screen) ? record.get_value('real_id') : record.id;

const identity = new Set(['id', 'real_id', 'real_model', 'model', 'type']);

/**
 * In a list of several models the answer may be the real record's own row. What says which record the list means
 * stays then, and so do the columns that only the list has.
 */
function row_in_list(record: Record, values: RecordValues): RecordValues {
  if (!is_mixed(record.screen) || !record.get_value('real_id')) return { id: record.id, ...values };
  const is_own = ([name, value]: [string, unknown]) =>
    identity.has(name) ||
    (!Object.hasOwn(values, field_of(name)) && !(is_object(value) && 'get_value' in value));
  return { ...values, ...Object.fromEntries(Object.entries(record._values).filter(is_own)) };
}

/** Types whose values the server stores as they are. Lists have rows of their own, and the rest is computed. */
const stored_types = new Set(
  [
    'char text html integer float boolean date datetime time selection multi_selection dict',
    'many2one multi_link reference multi_reference binary attachment attachments',
  ].flatMap(names => names.split(' ')),
);

/** Some servers answer no more than what an action has changed: a form would lose the rest. */
function values_left_out(record: Record, values: RecordValues): RecordValues {
  const names = record.screen.fields
    .filter(({ name, type }) => stored_types.has(type) && !Object.hasOwn(values, name))
    .flatMap(({ name }) => [name, `${name}.`]);
  const has_value = (value: unknown) => value !== null && value !== undefined && value !== '';
  return Object.fromEntries(
    names
      .map(name => [name, condition_value(own(record._values, name))])
      .filter(([, value]) => has_value(value)),
  );
}

/** Records and rows that the server calls by one id, in the order in which they came. */
function by_server_id<Item>(items: readonly (readonly [unknown, Item])[]): Map<string, Item[]> {
  const found = new Map<string, Item[]>();
  for (const [id, item] of items) found.set(String(id), [...(found.get(String(id)) ?? []), item]);
  return found;
}

/** Puts the rows of the answers, each an object of one record id and its values, in the records' places. */
export function map_new_records(screen: Screen, records: readonly Record[], answers: unknown): Record[] {
  if (!Array.isArray(answers)) return [...records];
  const rows = by_server_id(answers.filter(is_object).flatMap(answer => Object.entries(answer).slice(0, 1)));
  const given = new Map<Record, RecordValues>();
  for (const [id, same] of by_server_id(records.map(record => [server_id(screen, record), record]))) {
    const found = rows.get(id) ?? [];
    same.forEach((record, place) => {
      // The first answer for a record holds. Several with one id are of several models.
      const named = (row: unknown) => is_object(row) && row.model === record.get_value('model');
      const own_place = found.length === same.length ? found[place] : undefined;
      const values = same.length > 1 ? (found.find(named) ?? own_place) : found[0];
      // An empty row says nothing: the form would show it.
      if (is_object(values) && Object.keys(values).length) given.set(record, values);
    });
  }
  const replaced = runInAction(() => replace_all(screen, given));
  return records.map(record => replaced.get(record) ?? record);
}

/** The same for one object of record ids and values. Answers those that it has replaced. */
export function replace_named(screen: Screen, records: readonly Record[], answer: unknown): Record[] {
  const by_id = new Map(records.map(record => [String(record.id), record]));
  const given = Object.entries(is_object(answer) ? answer : {}).flatMap(
    ([id, values]): [Record, RecordValues][] => {
      const record = by_id.get(id);
      return record && is_object(values) ? [[record, values]] : [];
    },
  );
  return runInAction(() => [...replace_all(screen, new Map(given)).values()]);
}

/** The server has created the record, by this id. */
export function name_record(record: Record, id: RecordId) {
  record.id = id;
  record.store({ id });
}

/** What somebody has typed into a record since it was sent. Its answer may have made another object of it. */
export const typed_since = (record: Record): string[] =>
  record.work.sent_at === undefined ? Object.keys(record._changed) : record.changed_since_sent();

/** The server has the record as it was sent. What was typed since is still to be saved. */
export function note_saved(record: Record) {
  record._changed = Object.fromEntries(record.changed_since_sent().map(name => [name, true as const]));
}

/**
 * Nothing that was sent of a record has arrived, as far as anybody knows. The answer to other work must not take it away,
 * or has done so meanwhile: then the record that it has put there gets it back.
 */
export function note_unsaved(record: Record) {
  record.work.sent_at = 0;
  const shown = latest_record(record);
  const is_lost = (name: string) => shown.work.edits.edit_of(name) < record.work.edits.edit_of(name);
  if (shown !== record) shown.adopt_edits(record, Object.keys(record._changed).filter(is_lost));
}
