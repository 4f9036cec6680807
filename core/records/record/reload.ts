import { compareStructural, runInAction } from 'mobx';
import type { Clause } from '../../expr/types';
import { is_unread } from '../../offline/copies/unread';
import type { Screen } from '../../screens/screen/screen';
import { missing_in } from '../../session/connection/recovery';
import { Unreachable } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { few_at_once } from '../../session/requests/few-at-once';
import { portions_of } from '../../session/requests/portions';
import { read_apart, read_rows_apart } from '../group/apart';
import type { RecordGroup } from '../record-group';
import { known_to_server } from '../record-ids';
import { is_loaded } from '../same-record';
import type { LoadOptions, RecordValues } from '../types';
import { changes_since, field_of, next_moment } from './edits';
import { field_index, is_one2many, remarks } from './field-index';
import { drop_requests } from './on-change';
import { work_to_show } from './outcomes';
import type { Record } from './record';
import { latest_records, shown_record } from './replacing';
import { embedded_list, names_to_save, note_before, shown_lists } from './values';

/** Reads the record from the server. Undefined if it no longer exists. */
export async function read_row(
  record: Record,
  options?: LoadOptions,
): Promise<RecordValues | undefined | Failure> {
  const { group, screen } = record;
  if (!group) return undefined;
  const mixed = screen.data_origin === 'model_mixin';
  const search: Clause[] = mixed
    ? [
        ['real_id', '=', record.get_value('real_id')],
        ['model', '=', record.get_value('model')],
      ]
    : [['id', '=', record.id]];
  return read_apart(group, search, options);
}

/** Null for each value that the record still has and the new row lacks, because servers omit what is empty. */
function values_gone(record: Record, row: RecordValues): RecordValues {
  const { by_name, row_fields } = field_index(record.screen);
  const is_gone = ([name, value]: [string, unknown]) => {
    if (value === null || Object.hasOwn(row, name)) return false;
    if (remarks.has(name)) return !is_unread(row, name);
    const own_name = field_of(name);
    const field = by_name.get(own_name);
    if (!field || row_fields.includes(field) || is_one2many(field) || is_unread(row, own_name)) return false;
    // The name of a linked record may be omitted, too. If the link has changed, the old name is wrong.
    return !Object.hasOwn(row, own_name) || !compareStructural(row[own_name], record.get_value(own_name));
  };
  const gone = Object.entries(record._values).filter(is_gone);
  return Object.fromEntries(gone.map(([name]) => [name, null]));
}

/** The current object of a record after a search or a save. Undefined if the record is no longer shown. */
const as_shown = (record: Record): Record | undefined =>
  is_loaded(record) ? record : record.screen.get_record_by_id(record.id);

/** True if the record has newer values than those that were requested at `asked_at`. */
export const is_overtaken = ({ work }: Record, asked_at: number) => (work.read_at ?? 0) > asked_at;

/**
 * Rejects if the server can't be reached. The record is then read as soon as the server answers again. With `must_read`, it
 * also rejects if the server refuses or fails.
 */
export async function reload_values(
  record: Record,
  keep_changes: boolean,
  must_read = false,
): Promise<Record> {
  const asked_at = next_moment();
  record.work.asked_at = asked_at;
  // A list still has to deselect the rows that have moved, see `deselect_gone`.
  const note_shown = record.screen.single_record && work_to_show(record.screen);
  const read_again = () => as_shown(record)?.reload_values({ keep_changes: true });
  const again = missing_in(record.screen, 'values', read_again, record);
  // If the app reads the record by itself, the user can go on working in it.
  const row = await read_row(record, { again, behind: keep_changes && !must_read });
  if (row instanceof Failure && (row.kind === 'unreachable' || (must_read && row.kind !== 'ended')))
    throw new Unreachable('The record was not read');
  if (!row || row instanceof Failure) return record;
  const latest = as_shown(record) ?? record;
  const is_in_doubt = latest !== record || is_overtaken(record, asked_at);
  if (!is_in_doubt || !keep_changes) take_row(latest, row, keep_changes, asked_at);
  if (note_shown) note_shown();
  // Another answer came during this read. Either may be the older one, so read again.
  return is_in_doubt ? reload_values(latest, true, must_read) : record;
}

/**
 * Reads many rows of a list with few requests. Their unsaved edits stay, unless `take` does something else. `owner` stays the
 * same when the rows are read again after a failure.
 */
export async function reload_rows(
  group: RecordGroup,
  records: readonly Record[],
  take = (record: Record, row: RecordValues, asked_at: number) => take_row(record, row, true, asked_at),
  owner: object = records,
): Promise<void> {
  if (group.screen.data_origin === 'model_mixin') {
    // A list that mixes models can't search its rows by id.
    await few_at_once(records, record => reload_values(record, true));
    return;
  }
  const asked_at = next_moment();
  const read_again = () => reload_rows(group, latest_records(records), take, owner);
  const again = missing_in(group.screen.records_screen, 'values', read_again, owner);
  const by_id = new Map(records.map(record => [record.id, record]));
  for (const ids of portions_of([...by_id.keys()])) {
    const rows = await read_rows_apart(group, [['id', 'in', ids]], { limit: ids.length, again });
    if (rows instanceof Failure) return;
    for (const row of rows) {
      const record = by_id.get(row.id);
      if (record && !is_overtaken(record, asked_at)) take(record, row, asked_at);
    }
  }
}

/** Reads records again that the server may have changed. */
export function reload_stored({ data }: Screen, records: readonly Record[]) {
  const stored = records.map(shown_record).filter(({ id }) => known_to_server(id));
  in_background(reload_rows(data, stored));
}

/** Totals and other values that the server has worked out from unsaved rows. */
function filled_by_rows(record: Record): string[] {
  const lists = shown_lists(record).filter(field => embedded_list(field)?._changed);
  return record.work.edits.filled_by(Object.fromEntries(lists.map(({ name }) => [name, true])));
}

/** The fields whose values follow from what is unsaved. */
export const names_unsaved = (record: Record): string[] => [
  ...names_to_save(record),
  ...filled_by_rows(record),
];

/** Puts the row of an answer into the record. Without `keep_changes`, discards what was typed before `asked_at`. */
export function take_row(record: Record, row: RecordValues, keep_changes: boolean, asked_at = next_moment()) {
  const { group, work } = record;
  const { edits } = work;
  work.read_at = asked_at;
  if (group) group.loads.note_renewed(new Map([[record, record]]));
  runInAction(() => {
    record.note_source(row);
    if (!keep_changes) {
      record._changed = Object.fromEntries(
        changes_since(record, asked_at).map(name => [name, true as const]),
      );
    }
    // What follows from unsaved rows stays, too: the rows are still on the screen.
    const is_kept = (name: string) => keep_changes || edits.edit_of(name) > asked_at;
    const kept = [...names_to_save(record), ...filled_by_rows(record).filter(is_kept)];
    const whole = { ...values_gone(record, row), ...row };
    if (work.before) {
      // The caller may have completed the row with what the record shows, typed values included.
      const news = Object.entries(whole).filter(([name, value]) => value !== record.get_value(name));
      note_before(record, Object.fromEntries(news));
    }
    const wanted = Object.entries(whole).filter(([name]) => !kept.includes(field_of(name)));
    record.store(Object.fromEntries(wanted));
    record.forget_styles();
    if (!keep_changes) {
      const names = wanted.map(([name]) => name);
      edits.note_answer(names, asked_at);
      drop_requests(record, asked_at);
    }
    if ('record_status' in whole || 'record_context' in whole) record.set_record_status();
    record.screen.apply_view_states?.(record);
    record.run_on_change_callbacks(Object.keys(whole));
  });
}
