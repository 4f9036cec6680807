/*
 * Sends the work of actions to the server and turns the answers into records or plain results.
 * `run_method` and `class_method` go through `run_on_records`, which by default saves the records
 * before the call. `custom_method`, `batch_update` and `send_mail` go through `send_values`, which
 * sends the current values without a save. It notes the records as sent before the request, so
 * that later typing counts as newer, and marks them unsaved again if the request fails. After a
 * refusal because of deleted records, work on several records is repeated with the others.
 */
import type { Screen } from '../../screens/screen/screen';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost, plain_answer, Unsent } from '../../session/requests/failures';
import type { WriteMethod } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { own } from '../by-name';
import { dialog_parent } from '../parent';
import { from_press_on } from '../record/before-save';
import { without_deleted } from '../record/deleted-rows';
import { note_sending } from '../record/lost-save';
import type { Record } from '../record/record';
import { latest_record, map_new_records, note_unsaved, replace_named } from '../record/replacing';
import { note_sent_rows } from '../record/sent-lists';
import { saved_somewhere } from '../record-ids';
import type { RecordValues } from '../types';
import type { Action } from './action';
import { others_wait, run_on_records, run_on_server, save_first } from './run';
import { validate_records } from './steps';

/** Calls a method of the records' model and shows its answer. False if something was refused or failed. */
export async function run_method(
  screen: Screen,
  method_name: string,
  given: readonly Record[],
): Promise<readonly Record[] | false> {
  screen.set_processing(true);
  try {
    // The `await` is needed: without it, `finally` would end the processing state while the
    // request is still running.
    return await from_press_on(given, () => save_and_call(screen, method_name, given));
  } finally {
    screen.set_processing(false);
  }
}

async function save_and_call(screen: Screen, method_name: string, given: readonly Record[]) {
  const run = await run_on_records(screen, given, {
    type: 'method',
    path: `/actions/method/${encodeURIComponent(method_name)}`,
    // Called after the save, so a new record is sent with the id that the server gave it.
    body: records => ({ ids: records.map(({ id }) => id), method_name, view_id: screen.id }),
  });
  if (!run) return false;
  // Takes `run.records` instead of `given`, because the save may have replaced records and a
  // repeated call may have left out deleted ones.
  return replace_named(screen, run.records, run.result);
}

/**
 * Collects the key fields for the request. With key fields `ids` and `note` and saved records 4
 * and 7, an action for multiple records gets `{ ids: [4, 7], note: ['a', 'b'] }`, and any other
 * action gets `note: 'a'` from the first record. Without saved records, `ids` is an empty list and
 * `note` is left out.
 */
function class_method_values(
  action: Action,
  given: readonly Record[],
  saved: readonly Record[],
): RecordValues {
  // Rows of such a screen name their record by `real_id` and `model`, so the row's own id is not
  // sent.
  const mixed = action.screen.data_origin === 'model_mixin';
  const values: RecordValues = {};
  for (const name of action.getKeyFields().filter(Boolean)) {
    if (name === 'ids' || name === 'records')
      values[name] = mixed
        ? saved.map(record => ({ id: record.get_value('real_id'), model: record.get_value('model') }))
        : saved.map(({ id }) => id);
    else if (name === '_model') values[name] = action.keywords[name];
    else if (action.multiple_records) values[name] = saved.map(record => record.get_value(name));
    else if (saved[0]) {
      const all = saved[0].get_all_values();
      // An empty, zero or missing value falls through to the saved record's own field. If the
      // saved record doesn't have that field, the value comes from the record as it was given.
      values[name] =
        own(all, name) ||
        (Object.hasOwn(saved[0]._values, name) ? saved[0].get_value(name) : given[0].get_value(name));
    }
  }
  return values;
}

export async function class_method(
  action: Action,
  given: readonly Record[],
  { custom_path }: { custom_path?: string },
): Promise<unknown> {
  const { screen } = action;
  // Replaces `save_first`, which would execute the default save action. Called from that very
  // action, it would begin the same work again.
  const save: typeof save_first = async (_screen, records) => {
    if (screen.data_origin === 'model_mixin') return records;
    // This action is the save.
    if (screen.default_save_action === action) return validate_records(records) && records;
    return save_first(screen, records);
  };
  // `sends_edits` decides whether typed changes count as saved by this call. With the key field
  // `note`, a record with a typed `note` and a `total` filled in by the server counts as sent. If
  // a `date` was typed too, the edits stay unsaved, because the request doesn't have it.
  const run = await run_on_records(screen, given, {
    type: 'classmethod',
    path: action.custom_path || custom_path || '/actions/classmethod',
    body: (records, parent) => ({
      values: class_method_values(action, given, records),
      action_id: action.id,
      ...parent,
    }),
    save,
    // What the server has filled in follows from the sent edits, and its answer has newer values.
    sends_edits: ({ _changed, work }) =>
      screen.default_save_action === action ||
      Object.keys(_changed).every(name => action.getKeyFields().includes(name) || !work.edits.is_typed(name)),
  });
  if (!run) return false;
  const { records, result } = run;
  // Returned whole, so that the caller still finds `next_action` in it.
  if (is_object(result) && result.next_action) return result;
  // A calendar searches again instead of taking values from the answer. The search runs in the
  // background, so the action doesn't wait for it.
  if (screen.type === 'calendar') {
    in_background(screen.do_search());
    return records;
  }
  return map_new_records(screen, records, result);
}

const methods: readonly string[] = ['POST', 'PUT', 'PATCH', 'GET', 'DELETE'];
const is_method = (name: string): name is WriteMethod | 'GET' => methods.includes(name);

/** Sends the values of records without saving them first. What is typed during the request is newer than its answer. */
async function send_values(
  { screen }: Action,
  type: 'batch_update' | 'custom_method' | 'send_email',
  method: WriteMethod | 'GET',
  path: string,
  body: RequestArgs,
  records: readonly Record[],
  /** The values that the server may store. */
  rows: readonly RecordValues[] = [],
): Promise<unknown> {
  // A save that is running keeps its own `sent_at`, because later edits are still unsaved.
  for (const record of records) if (!record.work.is_saving) record.note_sent();
  const rows_saved = note_sent_rows(screen, { rows });
  // A screen without a data source has no records on the server. New rows of a list are noted above.
  const is_stored_alone = rows.length > 0 && screen.data_origin !== 'none' && !screen.field_instance;
  // Only records without a stored id can be created by this request. `send_mail` passes no `rows`,
  // so for it this list stays empty.
  const created = is_stored_alone ? records.filter(({ id }) => !saved_somewhere(id)) : [];
  const left = created.map(record => note_sending(record, record.get_changed_values(), rows_saved));
  const send = () => run_on_server(screen, type, method, path, body, records);
  // `rows_saved` is called in `finally`, so the note on the sent rows is closed even if the
  // request throws.
  const answer = await others_wait(screen, records, send).finally(() => rows_saved());
  for (const record of created) record.work.sending = undefined;
  if (answer instanceof Failure) records.forEach(note_unsaved);
  // If the answer got lost, the server may have created the records, so what was sent is kept on
  // them. An `Unsent` request never left, so it leaves nothing to look for. `latest_record` is
  // used because a record may have been replaced during the request.
  if (is_lost(answer) && !(answer instanceof Unsent))
    for (const [at, record] of created.entries()) latest_record(record).work.lost = left[at];
  return answer;
}

/** The answer of work on several records. If it was refused because some were deleted, works on the others. */
async function answer_without_deleted(
  screen: Screen,
  records: readonly Record[],
  answer: unknown,
  work: (others: readonly Record[]) => Promise<unknown>,
): Promise<unknown> {
  // A lost answer is not a refusal: the work may have been done, and repeating it here could do it
  // twice.
  const is_refused = answer instanceof Failure && !is_lost(answer);
  const others = is_refused && (await without_deleted(screen, records));
  return others && !is_session_over(screen) ? work(others) : plain_answer(answer);
}

export async function custom_method(action: Action, records: readonly Record[]): Promise<unknown> {
  const { screen } = action;
  if (!validate_records(records)) return false;
  const names = action.custom_method_args;
  // With the argument `note`, each record is sent as `{ note: ... }`. Without arguments, all its
  // values are sent.
  const data = records.map(record =>
    names.length
      ? Object.fromEntries(names.map(name => [name, record.get_value(name)]))
      : record.get_all_values(),
  );
  const body = { action_id: action.id, ...dialog_parent(screen), data };
  const method = action.custom_method_op ?? '';
  // A missing method becomes an empty text and throws here, before anything is sent. The check is
  // case-sensitive, so "post" throws too.
  if (!is_method(method)) throw new Error(`Action ${action.name}: unknown request method "${method}"`);
  const path = action.custom_path || '/actions/custom_action';
  const answer = await send_values(action, 'custom_method', method, path, body, records, data);
  // The others go through the whole method again, so they are validated once more and the body is
  // built from them alone.
  return answer_without_deleted(screen, records, answer, others => custom_method(action, others));
}

/** Sends the rows of one list of a record, to be changed together. */
export async function batch_update(action: Action, records: readonly Record[]): Promise<unknown> {
  const { screen } = action;
  if (records.length > 1) {
    const message = "This action can't be executed from multiple records";
    screen.notifications.addSnack({ message, level: 'error', timeout: 5000 });
    return false;
  }
  const field = screen.get_field_by_id(action.batch_records_field ?? '');
  const [record] = records;
  // An empty list passes the check above and ends here, as does a record with errors or an unknown
  // field.
  if (!record?.validate() || !field) return false;
  const data = record.get_all_values();
  // `records` has only the rows of the chosen field, while `data` has the whole record around
  // them.
  const body = { action_id: action.id, data, records: data[field.name] };
  const path = '/actions/batch_update';
  const answer = await send_values(action, 'batch_update', 'POST', path, body, records, [data]);
  // There is just one record, so after a refusal no others are left to repeat the work for.
  return plain_answer(answer);
}

export async function send_mail(action: Action, records: readonly Record[]): Promise<unknown> {
  if (!validate_records(records)) return false;
  const { screen } = action;
  const body = { action_id: action.id, data: records.map(record => record.get_all_values()) };
  const answer = await send_values(action, 'send_email', 'POST', '/actions/send_mail', body, records);
  return answer_without_deleted(screen, records, answer, others => send_mail(action, others));
}
