import { escape_text } from '../../expr/common/html-scanner';
import type { Screen } from '../../screens/screen/screen';
import { translated } from '../../session/language/translated';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost, tell_failure, tell_refusal, Unsent } from '../../session/requests/failures';
import { at_once, few_at_once } from '../../session/requests/few-at-once';
import { is_text, type Shape } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import { read_stored } from '../group/apart';
import { seed_blank_record } from '../group/loading';
import { without_deleted } from '../record/deleted-rows';
import { is_record_dirty } from '../record/edits';
import { find_lost_rows } from '../record/lost-save';
import { name_of } from '../record/name';
import { id_of_row, identity_of } from '../record/new-rows';
import type { Record } from '../record/record';
import { reload_rows } from '../record/reload';
import { latest_record, latest_records } from '../record/replacing';
import { saves_ended } from '../record/runs';
import { type SavedRecord, save_record } from '../record/save';
import { known_to_server, saved_somewhere } from '../record-ids';
import type { RecordId } from '../types';
import type { Action } from './action';
import { list_around, save_with_parent } from './embedded-rows';

/** Saves the records. False if the server refused some, but those that it accepted are replaced all the same. */
export async function create_update(action: Action, given: readonly Record[]): Promise<Record[] | false> {
  const list = list_around(action.screen);
  const is_form = list && action.screen !== list.list_screen;
  // The row in the list may have older edits than its form, so they are saved together. If no rows are selected, the user
  // means the whole list.
  if (list && (is_form || !given.length || given.some(({ id }) => !saved_somewhere(id)))) {
    const rows = await save_with_parent(action.screen, given);
    return rows && [...rows];
  }
  const saved = await save_all(action, given);
  const stored = saved.flatMap(each => (each ? each.record : []));
  // Also after a refusal: a colleague may have deleted some of the records.
  if (!is_session_over(action.screen)) action.screen.show_work(latest_records(given), { in_place: true });
  if (stored.length === saved.length || (await are_others_deleted(action.screen, given, saved)))
    return stored;
  note_saved_before(stored);
  return false;
}

/** Whether only records that a colleague has deleted are not saved. The user is told. */
async function are_others_deleted(
  screen: Screen,
  given: readonly Record[],
  saved: readonly (SavedRecord | false | undefined)[],
): Promise<boolean> {
  const records = latest_records(given);
  const refused = records.filter((record, place) => saved[place] === false && !record.work.lost);
  const left = await without_deleted(screen, records, refused);
  if (left?.length === saved.filter(Boolean).length) return true;
  // A colleague may have closed the records. Then they must show that, and offer what is possible now.
  const known = refused.filter(({ id }) => known_to_server(id));
  in_background(reload_rows(screen.data, known));
  return false;
}

/** Saves many records a few at a time, and shows the progress. If the server can't be reached, the rest isn't tried. */
async function save_all(
  action: Action,
  given: readonly Record[],
): Promise<(SavedRecord | false | undefined)[]> {
  const { connection, notifications } = action.screen;
  const all = given.length;
  if (all <= at_once) return Promise.all(given.map(record => save_record(record, action)));
  let count = 0;
  let is_cut_off = false;
  const message = () => translated(connection.locale, 'Saving: {count} of {all}', { count, all });
  const progress = notifications.addSnack({ message: message(), persistant: true });
  const save = async (record: Record) => {
    const saved = is_cut_off ? undefined : await save_record(record, action);
    is_cut_off ||= !saved && (connection.offline_mode || !!latest_record(record).work.lost);
    if (++count % Math.ceil(all / 100) === 0) progress.set_message(message());
    return saved;
  };
  return few_at_once(given, save).finally(() => progress.remove());
}

/** Records that were saved for an action that failed afterwards. The next try saves only the others. */
const saved_before = new WeakSet<Record>();
export function note_saved_before(records: readonly Record[]) {
  for (const record of records) saved_before.add(record);
}
export const was_saved_before = (record: Record): boolean =>
  saved_before.has(record) && !is_record_dirty(record);

/** Whether the records are gone, by a deletion whose answer got lost or by a colleague. */
async function are_gone(screen: Screen, ids: readonly RecordId[]): Promise<boolean> {
  if (is_session_over(screen) || (screen.data_origin ?? 'standard') !== 'standard') return false;
  // The server never had the records that were made on this device.
  if (!ids.every(known_to_server)) return false;
  const rows = await read_stored(screen.data, ids);
  return !(rows instanceof Failure) && !rows.length;
}

/** The result is null if the records were deleted. Otherwise, it is the reason why they were not. */
const is_deletion: Shape<{ result: string | null }> = (answer): answer is { result: string | null } =>
  is_object(answer) &&
  !answer.error &&
  (answer.result === null || (is_text(answer.result) && !!answer.result));

async function delete_on_server(screen: Screen, ids: readonly RecordId[]): Promise<object> {
  const answer = await write(screen, 'POST', '/data/delete', { ids, view: screen.id }, is_deletion, {
    if_lost: 'caller',
    about: { model: screen.model, ids },
  });
  if (answer instanceof Failure || answer.result === null) return answer;
  const refusal = new Failure('refused', answer.result);
  tell_refusal(screen.connection, refusal);
  return refusal;
}

function tell_kept(screen: Screen, answer: Failure): false {
  if (is_session_over(screen)) return false;
  if (answer instanceof Unsent) tell_failure(screen, 'offline');
  // The server may still be deleting the records.
  else if (is_lost(answer)) tell_failure(screen, 'unreachable');
  return false;
}

/**
 * More about what is deleted: the names of several records, some of which may be out of sight, or the lists of a form with
 * their lengths, as the user may mean only a line.
 */
function what_goes({ connection, data, single_record }: Screen, records: readonly Record[]): string {
  const [record, second] = records;
  if (second) {
    const names = records.slice(0, 5).flatMap(each => name_of(each) || []);
    return names.length ? `<p>${escape_text(names.join(', '))}${records.length > 5 ? ', ...' : ''}</p>` : '';
  }
  if (!single_record || !record) return '';
  const lists = data.o2m_fields.flatMap(field => {
    const length = field.is_visible(record) && field.get_string_value(record);
    return length ? `${field.description} (${length})` : [];
  });
  if (!lists.length) return '';
  return `<p>${escape_text(translated(connection.locale, 'With {lists}', { lists: lists.join(', ') }))}</p>`;
}

/** What the question before an action says: the name of the record, or the number of records. */
export function subject_of({ screen, type }: Action, records: readonly Record[]): string {
  const deletes = type === 'delete_record';
  // A form shows the record itself.
  if (!deletes && (screen.single_record || !records.length)) return '';
  const t = (text: string) => translated(screen.connection.locale, text, { count: records.length });
  const [first, second] = records;
  const name = first && !second && name_of(first);
  const count = t(records.length === 1 ? '1 record' : '{count} records');
  const subject = `<p><b>${escape_text(name || count)}</b></p>${deletes ? what_goes(screen, records) : ''}`;
  // Users may think that a line is only deleted when its record is saved.
  const is_stored = deletes && screen.data_origin !== 'none' && records.some(({ id }) => known_to_server(id));
  return is_stored && list_around(screen)
    ? `${subject}<p>${t('This takes effect at once, without saving.')}</p>`
    : subject;
}

export async function delete_records(
  action: Pick<Action, 'screen'>,
  given: readonly Record[],
): Promise<unknown> {
  const { screen } = action;
  const list = list_around(screen);
  const holder = list?.current_record;
  /** The rows that the user saw when deleting. */
  const listed = new Set(list?.getRecords().map(({ id }) => id));
  // A save that is still running could create the records again.
  await Promise.all(given.map(saves_ended));
  const asked = latest_records(given);
  // A new row may be on the server already, if the answer to its save got lost. Find its id, or it would come back.
  const former = asked.map(({ id }) => id);
  if (holder && !former.every(saved_somewhere) && !(await find_lost_rows(holder, asked))) return false;
  // After a lost answer, the list may have shown a row twice, as new and as stored. The user keeps one of the two.
  const was_twin = (id: RecordId) =>
    id !== id_of_row(screen, id) && listed.has(id) && listed.has(id_of_row(screen, id));
  const records = asked.filter((_, at) => !was_twin(former[at]));
  const ids = records.map(({ id }) => id_of_row(screen, id)).filter(saved_somewhere);
  // New rows go first: a save that is pressed before the server has answered would create them.
  const new_rows = records.filter(
    row => !saved_somewhere(id_of_row(screen, row.id)) && !identity_of(row)?.sent,
  );
  if (ids.length && new_rows.length) {
    await delete_records(action, new_rows);
    return delete_records(
      action,
      records.filter(row => !new_rows.includes(row)),
    );
  }
  for (const record of records) {
    const row = identity_of(record);
    // After a lost answer, the app doesn't know yet whether the record around this row was created.
    if (row?.sent) row.delete_stored = () => in_background(delete_records(action, [record]));
  }
  let answer = {};
  if (screen.data_origin !== 'none' && ids.length) {
    answer = await delete_on_server(screen, ids);
    if (answer instanceof Failure) {
      if (!(await are_gone(screen, ids))) {
        // Some records may be gone already, deleted by a colleague or by an earlier try.
        const left = !is_lost(answer) && (await without_deleted(screen, records));
        return left && !is_session_over(screen) ? delete_records(action, left) : tell_kept(screen, answer);
      }
      answer = { result: null };
    }
  }
  // A reload may have made other `Record` objects of these records. Those made offline may have got the server's ids.
  const created = screen.connection.db_handler?.pending.created;
  const gone_ids = new Set(ids.flatMap(id => [id, created?.get(id) ?? id]));
  const again = screen.loaded_records.filter(({ id }) => gone_ids.has(id));
  const gone = [...records, ...again];
  for (const group of new Set(gone.map(record => screen.group_of(record)))) {
    group.removeStored(gone.filter(record => screen.group_of(record) === group));
  }
  in_background(screen.data.refill());
  if (list?.note_deleted(screen, records)) return answer;
  // The record around a list knows what has changed.
  if (!list) screen.show_work(records);
  // A form could not save a deleted record, so it shows a new one.
  const shown = screen.active_record;
  if (screen.single_record && shown && (records.includes(shown) || ids.includes(shown.id)))
    seed_blank_record(screen.data);
  return answer;
}
