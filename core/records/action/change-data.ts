import { runInAction } from 'mobx';
import type { Clause } from '../../expr/types';
import type { Screen } from '../../screens/screen/screen';
import { failedAtNetwork, isRecord, sameId, succeeded } from '../../session/answers';
import { in_background } from '../../session/background';
import { Failure, type Refusal } from '../../session/failures';
import { tellNetworkFailure } from '../../session/network-failure';
import { is_session_over } from '../../session/session-owner';
import { type WriteMethod, write } from '../../session/writing';
import { own } from '../by-name';
import { read_rows_apart } from '../group/apart';
import { seed_blank_record } from '../group/loading';
import { dialog_parent, saved_parent } from '../parent';
import { drop_deleted_rows } from '../record/deleted-rows';
import { Record } from '../record/record';
import type { RecordId, RecordValues } from '../types';
import { handle_workflow_waiting, unwrap_waiting } from '../workflow/waits';
import type { Action } from './action';
import { list_around, reload_list_around, save_with_parent } from './embedded-rows';
import { is_outcome, look_for_outcome } from './lost-run';
import { validate_records } from './steps';

/** A saved record gives its place to a new one; who still holds the old one finds the new one here. */
const successors = new WeakMap<Record, Record>();

/** The records that stand today where the given ones stood. */
export function current_records(records: readonly Record[]): Record[] {
  return records.map(given => {
    let record = given;
    for (let next = successors.get(record); next; next = successors.get(record)) record = next;
    return record;
  });
}

export function replace_record(screen: Screen, record: Record, values: RecordValues): Record {
  const data = screen.group_of(record);
  const saved = new Record(values, screen, data, record.groupby_parent);
  // The child lists stay, with what was typed into them since, and belong to the new record.
  for (const field of data.o2m_fields) {
    if (field.current_record !== record) continue;
    field.current_record = saved;
    field.list_screen?.data.loads.keep_rows();
  }
  // A reload may have put another one in its place meanwhile, into which a person has typed.
  const known = data.records.includes(record) || record.id <= 0;
  const twin = known ? undefined : screen.get_record_by_id(record.id);
  for (const former of twin ? [record, twin] : [record]) {
    screen.group_of(former).replaceRecord(former, saved);
    successors.set(former, saved);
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
      return isRecord(values) ? replace_record(screen, record, values) : record;
    }),
  );
}

/** Saves under way. A second press takes part in the first save instead of creating the record again. */
const saves = new WeakMap<Record, Promise<Record | false>>();

function save_record(action: Action, record: Record): Promise<Record | false> {
  const running = saves.get(record);
  if (running) return running;
  const save = save_and_replace(action, record).finally(() => saves.delete(record));
  saves.set(record, save);
  return save;
}

async function save_and_replace(action: Action, record: Record): Promise<Record | false> {
  const answer = await record.save(action);
  if (!succeeded(answer)) return false;
  const [saved] = map_new_records(action.screen, [record], [answer]);
  return saved;
}

/** Records that the server accepted are replaced even where others of the same run were refused. */
export async function create_update(action: Action, given: readonly Record[]): Promise<Record[] | false> {
  const saved = await Promise.all(current_records(given).map(record => save_record(action, record)));
  const stored = saved.filter(record => record !== false);
  if (stored.length < saved.length) return false;
  in_background(action.screen.reload_field_childs());
  return stored;
}

/** By a deletion whose answer got lost, or by a colleague. Without an answer nobody knows. */
async function are_gone(screen: Screen, ids: readonly RecordId[]): Promise<boolean> {
  if (is_session_over(screen) || (screen.data_origin ?? 'standard') !== 'standard') return false;
  const search: Clause[] = [['id', 'in', ids]];
  const rows = await read_rows_apart(screen.data, search, { server_only: true }).catch(() => false as const);
  return !!rows && !rows.length;
}

export async function delete_records(action: Action, records: readonly Record[]): Promise<unknown> {
  const { screen } = action;
  // A row that looks new may be on the server by a save without an answer, and would come back.
  const holder = list_around(screen)?.current_record;
  if (holder && records.some(({ id }) => id <= 0) && !(await holder.find_lost_rows())) return false;
  const ids = records.map(({ id }) => id).filter(id => id > 0);
  let answer: unknown = {};
  if (screen.data_origin !== 'none' && ids.length) {
    answer = await write(screen, 'POST', '/data/delete', { ids, view: screen.id }, is_outcome, {
      if_lost: 'caller',
    });
    const is_done = isRecord(answer) && answer.result === null;
    if (!is_done && (await are_gone(screen, ids))) answer = { result: null };
    else if (!is_done) {
      tellNetworkFailure(screen.connection, answer);
      // Some may be gone already, by a colleague or by a deletion whose answer was lost.
      if (!screen.single_record && !failedAtNetwork(answer)) in_background(drop_deleted_rows(screen.data));
      return false;
    }
  }
  // A reload may have put others in their places meanwhile.
  const again = screen.loaded_records.filter(({ id }) => ids.includes(id));
  const gone = [...records, ...again];
  for (const group of new Set(gone.map(record => screen.group_of(record)))) {
    group.removeStored(gone.filter(record => screen.group_of(record) === group));
    group.setChanged(true);
  }
  if (list_around(screen)?.note_deleted(screen, records)) return answer;
  // A form would go on offering what is gone, and refuse to save it.
  const shown = screen.active_record;
  if (screen.single_record && shown && (records.includes(shown) || ids.includes(shown.id)))
    seed_blank_record(screen.data);
  return answer;
}

export async function batch_update(action: Action, records: readonly Record[]): Promise<unknown> {
  const { screen } = action;
  if (records.length > 1) {
    const message = "This action can't be executed from multiple records";
    screen.notifications.addSnack({ message, level: 'error', timeout: 5000 });
    return false;
  }
  const field = screen.get_field_by_id(action.batch_records_field ?? '');
  const [record] = records;
  if (!record?.validate() || !field) return false;
  const data = record.get_all_values();
  const body = { action_id: action.id, data, records: data[field.name] };
  return write(screen, 'POST', '/actions/batch_update', body, is_outcome);
}

function class_method_values(
  action: Action,
  given: readonly Record[],
  saved: readonly Record[],
): RecordValues {
  const mixed = action.screen.data_origin === 'model_mixin';
  const values: RecordValues = {};
  for (const name of action.getKeyFields().filter(Boolean)) {
    if (name === 'ids' || name === 'records')
      values[name] = mixed
        ? given.map(record => ({ id: record.get_value('real_id'), model: record.get_value('model') }))
        : saved.map(({ id }) => id);
    else if (action.multiple_records) values[name] = saved.map(record => record.get_value(name));
    else if (saved[0]) {
      const all = saved[0].get_all_values();
      values[name] =
        own(all, name) ||
        (Object.hasOwn(saved[0]._values, name) ? saved[0].get_value(name) : given[0].get_value(name));
    }
  }
  return values;
}

/** Marks the records as a refusal says. */
export function apply_refusal(records: readonly Record[], answer: Refusal) {
  runInAction(() => {
    for (const record of records) {
      const errors = answer.invalid_fields?.[record.id];
      if (errors) record.set_errors(errors);
      if (answer.record_status === undefined) continue;
      record.store({ record_status: answer.record_status });
      record.set_record_status();
    }
  });
}

async function save_or_validate(
  action: Action,
  records: readonly Record[],
): Promise<readonly Record[] | false> {
  const { screen } = action;
  if (screen.data_origin === 'model_mixin') return records;
  const save = screen.default_save_action;
  if (save === action) return validate_records(records) && records;
  if (list_around(screen)) return save_with_parent(screen, records);
  if (save) return save.executeCreateUpdate(records);
  return validate_records(records) && records;
}

export async function class_method(
  action: Action,
  given: readonly Record[],
  options: { custom_path?: string },
): Promise<unknown> {
  const { screen } = action;
  const records = await save_or_validate(action, given);
  if (!records) return false;

  const values = class_method_values(action, given, records);
  const body = { values, action_id: action.id, ...saved_parent(screen) };

  for (const record of records) record.note_sent(!given.includes(record));
  const path = action.custom_path || options.custom_path || '/actions/classmethod';
  const answer = await write(screen, 'POST', path, body, is_outcome, { if_lost: 'caller' });
  if (!answer) return false;
  if (answer instanceof Failure) {
    look_for_outcome(screen, answer);
    apply_refusal(records, answer);
    return false;
  }
  const { body: result, waiting } = unwrap_waiting(answer);
  handle_workflow_waiting(screen, waiting);
  if (screen.type === 'calendar') {
    in_background(screen.do_search());
    return records;
  }
  if (isRecord(result) && result.next_action) return result;
  const replaced = map_new_records(screen, records, result);
  if (!action.return_action) in_background(screen.reload_field_childs());
  reload_list_around(screen);
  return replaced;
}

const methods = ['POST', 'PUT', 'PATCH', 'GET', 'DELETE'];

export async function custom_method(action: Action, records: readonly Record[]): Promise<unknown> {
  const { screen } = action;
  if (!validate_records(records)) return false;
  const names = action.custom_method_args;
  const data = records.map(record =>
    names.length
      ? Object.fromEntries(names.map(name => [name, record.get_value(name)]))
      : record.get_all_values(),
  );
  const body = { action_id: action.id, ...dialog_parent(screen), data };
  for (const record of records) record.note_sent();
  const method = action.custom_method_op ?? '';
  if (!methods.includes(method)) throw new Error(`Action ${action.name}: unknown request method "${method}"`);
  const answer = await write(
    screen,
    method as WriteMethod,
    action.custom_path || '/actions/custom_action',
    body,
    is_outcome,
  );
  if (!action.return_action) in_background(screen.reload_field_childs());
  return answer;
}

export async function send_mail(action: Action, records: readonly Record[]): Promise<unknown> {
  if (!validate_records(records)) return false;
  const data = records.map(record => record.get_all_values());
  return write(action.screen, 'POST', '/actions/send_mail', { action_id: action.id, data }, is_outcome);
}
