import { runInAction } from 'mobx';
import type { Screen } from '../../screens/screen/screen';
import { isRecord, sameId } from '../../session/answers';
import { saved_somewhere } from '../record-ids';
import type { RecordId, RecordValues } from '../types';
import type { Record } from './record';

/** A saved record gives its place to a new one; who still holds the old one finds the new one here. */
const successors = new WeakMap<Record, Record>();

export function current_record(record: Record): Record {
  const next = successors.get(record);
  return next ? current_record(next) : record;
}

/** The records that stand today where the given ones stood. */
export const current_records = (records: readonly Record[]): Record[] => records.map(current_record);

/**
 * The record in which a person sees what was meant when somebody began to wait: saving and reading again make it anew,
 * and sorting moves it.
 */
export function shown_record(held: Record): Record {
  const record = current_record(held);
  const { screen, id } = record;
  if (!saved_somewhere(id) || screen.loaded_records.includes(record)) return record;
  return screen.get_record_by_id(id) ?? record;
}

export function replace_record(screen: Screen, record: Record, values: RecordValues): Record {
  const data = screen.group_of(record);
  // The class by way of the record: it saves itself by this module.
  const Row = record.constructor as typeof Record;
  const saved = new Row({ id: record.id, ...values }, screen, data, record.groupby_parent);
  // The child lists stay, with what was typed into them since, and belong to the new record.
  for (const field of data.o2m_fields) {
    if (field.current_record !== record) continue;
    field.current_record = saved;
    field.list_screen?.data.loads.keep_rows();
  }
  // A reload may have put another one in its place meanwhile, into which a person has typed.
  const known = data.records.includes(record) || !saved_somewhere(record.id);
  const twin = known ? undefined : screen.get_record_by_id(record.id);
  for (const former of twin ? [record, twin] : [record]) {
    successors.set(former, saved);
    screen.group_of(former).replaceRecord(former, saved);
  }
  // What was typed while the request was on its way is not in the answer.
  saved.adopt_edits(record, record.changed_since_sent());
  if (twin) {
    const typed = Object.keys(twin._changed).filter(name => twin.get_value(name) !== saved.get_value(name));
    saved.adopt_edits(twin, typed);
  }
  return saved;
}

const server_key = (screen: Screen, record: Record): unknown =>
  screen.data_origin === 'model_mixin' ? record.get_value('real_id') : record.id;

/** Puts the rows of the answers, each an object of one record id and its values, in the records' places. */
export function map_new_records(screen: Screen, records: readonly Record[], answers: unknown): Record[] {
  if (!Array.isArray(answers)) return [...records];
  return runInAction(() =>
    records.map(record => {
      const answer = answers.find(
        entry => isRecord(entry) && sameId(Object.keys(entry)[0], server_key(screen, record)),
      );
      const [values] = answer ? Object.values(answer) : [];
      // An empty row says nothing: the form would show it.
      return isRecord(values) && Object.keys(values).length ? replace_record(screen, record, values) : record;
    }),
  );
}

/** The same for one object of record ids and values. Answers those that it has replaced. */
export function replace_named(screen: Screen, records: readonly Record[], answer: unknown): Record[] {
  return runInAction(() =>
    Object.entries(isRecord(answer) ? answer : {}).flatMap(([id, values]) => {
      const record = records.find(candidate => String(candidate.id) === id);
      return record && isRecord(values) ? replace_record(screen, record, values) : [];
    }),
  );
}

/** The server has created the record, by this id. */
export function name_record(record: Record, id: RecordId) {
  record.id = id;
  record.store({ id });
}

/** The server has the record as it was sent. What was typed since is still to be saved. */
export function note_saved(record: Record) {
  record._changed = Object.fromEntries(record.changed_since_sent().map(name => [name, true as const]));
}
