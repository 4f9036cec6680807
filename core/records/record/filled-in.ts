import { compareStructural, runInAction } from 'mobx';
import { is_set } from '../../expr/common/is-set';
import type { Screen } from '../../screens/screen/screen';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { own } from '../by-name';
import { BinaryValue } from '../holders/binary-value';
import { known_to_server, saved_somewhere } from '../record-ids';
import type { RecordValues } from '../types';
import { field_of, has_changes } from './edits';
import type { Record } from './record';
import { reload_rows, take_row } from './reload';
import {
  latest_record,
  latest_records,
  names_other,
  replace_record,
  row_in_list,
  server_id,
  shown_record,
  tell_not_shown,
} from './replacing';
import { differing_values } from './values';

/*
 * Some methods get the values of a form without a save. The server may store these values, or only compute others from
 * them, such as an address from a postcode. The answer doesn't tell which. So all values stay unsaved until the server
 * shows that it has them.
 */

/**
 * Shows what such a method has answered, by record id. What was typed after `sent_at` stays. `sent` names the values that the
 * method got. If it is empty, the method got all values.
 */
export async function take_filled_in(
  screen: Screen,
  records: readonly Record[],
  answer: unknown,
  sent_at: number,
  sent: readonly string[],
): Promise<Record[]> {
  const rows = is_object(answer) ? answer : {};
  const { data } = screen;
  const was_changed = data._changed;
  const filled = runInAction(() =>
    records.flatMap(record => {
      const row = own(rows, String(server_id(screen, record)));
      if (!is_object(row) || !Object.keys(row).length) return [];
      const given = sent.length ? without_unsent(shown_record(record), row, sent) : row;
      return fill_in(record, given, sent_at, sent);
    }),
  );
  const stored = filled.filter(({ id }) => known_to_server(id));
  if (stored.length) await reload_rows(data, stored, forget_stored);
  if (!was_changed && !data.records.some(has_changes)) data.setChanged(false);
  return latest_records(records);
}

/**
 * The method may answer the whole record. For edits that it did not get, it mostly repeats the values from before. If it
 * gives another value, it has worked that out.
 */
function without_unsent(record: Record, answer: RecordValues, sent: readonly string[]): RecordValues {
  const { edits } = record.work;
  const is_unsent = ([name]: [string, unknown]) =>
    !sent.includes(name) && edits.is_typed(name) && !is_news(record, name, answer);
  const unsent = Object.fromEntries(Object.entries(record._changed).filter(is_unsent));
  const kept = [...Object.keys(unsent), ...edits.filled_by(unsent).filter(name => !sent.includes(name))];
  return Object.fromEntries(Object.entries(answer).filter(([name]) => !kept.includes(field_of(name))));
}

/** Whether the answer differs from the value that the record had before the user edited it. */
function is_news({ work: { before = {} } }: Record, name: string, answer: RecordValues): boolean {
  const [former, given] = [own(before, name), own(answer, name)];
  if (!Object.hasOwn(before, name) || given === undefined || former instanceof BinaryValue) return false;
  return (is_set(former) || is_set(given)) && !compareStructural(former, given);
}

/** Whether the record or its lists have edits that the method did not get. */
function has_unsent(record: Record, sent_at: number, sent: readonly string[]): boolean {
  const { edits, is_saving } = record.work;
  const is_sent = (name: string) => !sent.length || sent.includes(name);
  const is_unsent = (name: string) =>
    edits.edit_of(name) > sent_at || (!is_sent(name) && edits.is_typed(name));
  const lists = Object.entries(record.get_changed_childs_records());
  return (
    !!is_saving ||
    Object.keys(record._changed).some(is_unsent) ||
    lists.some(([name, rows]) => !is_sent(name) || rows.some(row => row.work.edits.position > sent_at))
  );
}

function fill_in(
  sent: Record,
  answer: RecordValues,
  sent_at: number,
  asked: readonly string[] = [],
): Record | [] {
  // A save was answered meanwhile, so this answer may be older than what the record shows.
  if (latest_record(sent) !== sent) {
    in_background(shown_record(sent).reload_values({ keep_changes: true }));
    return [];
  }
  if (names_other(sent, row_in_list(sent, answer))) {
    if (!has_unsent(sent, sent_at, asked)) return replace_record(sent.screen, sent, answer);
    tell_not_shown(sent, answer);
    return [];
  }
  if (!saved_somewhere(sent.id) && saved_somewhere(answer.id)) {
    const created = replace_record(sent.screen, sent, answer);
    created.adopt_edits(
      sent,
      Object.keys(sent._changed).filter(name => !Object.hasOwn(answer, name)),
    );
    return created;
  }
  const record = shown_record(sent);
  const row = { ...row_in_list(record, answer), id: record.id };
  const given = record.work.edits.without_later(differing_values(record, row), sent_at);
  take_row(record, { ...record._values, ...row }, true);
  const field_for = ([name]: [string, unknown]) => record.get_field(field_of(name));
  const filled = Object.entries(given).filter(each => field_for(each)?.type !== 'one2many');
  // `take_row` leaves out values that are to be saved. Some of them are read-only: the server has worked them out.
  record.store(Object.fromEntries(filled));
  record.set_values(Object.fromEntries(filled.filter(each => !field_for(each)?.readonly)));
  // The user has not typed these values, so the next answer may replace them.
  if (asked.length)
    record.work.edits.note_answer(
      filled.map(([name]) => name),
      sent_at,
      asked,
    );
  return record;
}

/** Edits that the server has stored need no save. */
function forget_stored(record: Record, row: RecordValues, asked_at: number) {
  if (record.work.is_saving) return;
  const stored = Object.keys(record._changed).map(name => [name, row[name] ?? null]);
  const differing = differing_values(record, Object.fromEntries(stored));
  const is_unsaved = (name: string) =>
    Object.hasOwn(differing, name) || record.work.edits.edit_of(name) > asked_at;
  record._changed = Object.fromEntries(Object.entries(record._changed).filter(([name]) => is_unsaved(name)));
}
