import { runInAction } from 'mobx';
import { read_json } from '../../expr/common/json';
import type { Clause } from '../../expr/types';
import type { Field } from '../../fields/field/field';
import type { Screen } from '../../screens/screen/screen';
import { failedAtNetwork, isRecord } from '../../session/answers';
import { in_background } from '../../session/background';
import { Failure, type Refusal } from '../../session/failures';
import { tellNetworkFailure, tellUnsent } from '../../session/network-failure';
import { object_with, type Shape } from '../../session/reading';
import { is_session_over } from '../../session/session-owner';
import { translated } from '../../session/translated';
import { write } from '../../session/writing';
import type { Action } from '../action/action';
import { own } from '../by-name';
import { read_apart } from '../group/apart';
import { BinaryValue } from '../holders/binary-value';
import { dialog_parent } from '../parent';
import type { LoadOptions, RecordValues } from '../types';
import { drop_deleted_rows } from './deleted-rows';
import { field_index } from './field-index';
import { ask_about_twin, find_sent, newest_known, search_for_sent } from './lost-creation';
import type { Record } from './record';
import { find_rows, has_created_rows, lists_saved, type SentList, sent_lists } from './sent-lists';
import { embedded_list, embeds } from './values';
import { rows_to_save } from './waiting-rows';

/**
 * Of a row that the server has only what was changed: somebody else may have changed the rest. New rows go
 * without the attachments that nobody has touched: they are large.
 */
export function get_o2m_save_values(record: Record): RecordValues {
  if (record.id > 0) return record.get_changed_values();
  const values = record.get_values();
  for (const { name, type } of record.screen.fields) {
    if (type === 'attachment' && !own(record._changed, name)) delete values[name];
  }
  return values;
}

export function get_changed_values(record: Record): RecordValues {
  const values = record.get_values(Object.keys(record._changed));
  for (const { name } of field_index(record.screen).of_type('one2many')) {
    if (Object.hasOwn(values, name)) values[name] = rows_to_save(values[name]);
  }
  return values;
}

export function get_changed_childs_records(record: Record): { [field_name: string]: readonly Record[] } {
  const lists: { [field_name: string]: readonly Record[] } = Object.create(null);
  if (!record.group) return lists;
  const fields = record.group.o2m_fields.filter(field => embeds(field, record));
  for (const field of fields) field.flush_open_form();
  for (const field of fields) {
    const list = embedded_list(field);
    if (list?._changed && !field.is_grouped_view) lists[field.name] = list.records;
  }
  return lists;
}

/**
 * A condition is read here, as its field may never have been drawn. Not that of a field which the view leaves
 * out: nobody could fill it in.
 */
export function required_fields(record: Record): Field[] {
  const { state_attrs, screen } = record;
  return screen.fields.filter(field => {
    const condition = field.visible && field.pyson_required_expr;
    const required = condition ? field.eval_pyson_state(record, condition) : undefined;
    return required ?? own(state_attrs, field.name)?.get_value().required;
  });
}

export function validate(record: Record, fields: readonly Field[] = record.required_fields): boolean {
  const missing = fields.filter(field => !field.has_value(record));
  const faults = Object.keys(record._changed).flatMap(name => {
    const field = record.get_field(name);
    const fault = field?.fault_in(record);
    return field && fault ? [{ name, label: field.description || name, fault }] : [];
  });
  const errors: [string, string][] = missing.map(({ name }) => [name, 'required']);
  record.set_errors(Object.fromEntries([...errors, ...faults.map(({ name, fault }) => [name, fault])]));
  if (!missing.length && !faults.length && record.validate_childs()) return true;
  for (const { label, fault } of faults) {
    record.screen.notifications.addSnack({ message: `${label}: ${fault}`, level: 'error', timeout: 4000 });
  }
  if (faults.length && !missing.length) return false;

  // By the names that stand on the form, where they have one.
  tell_missing(
    record.screen,
    missing.map(({ description, name }) => description || name),
  );
  return false;
}

export function tell_missing({ connection, notifications }: Screen, labels: string[]) {
  const text = translated(connection.locale, 'Please complete the required fields.');
  const message = labels.length ? `${text} ${labels.join(', ')}` : text;
  notifications.addSnack({ message, level: 'error', timeout: 2000 });
}

export function validate_childs(record: Record): boolean {
  // Every row is checked, so that all errors show at once.
  const results = Object.values(record.get_changed_childs_records())
    .flat()
    .map(child => child.validate());
  return !results.includes(false);
}

/**
 * What a save must wait for, here, in the lists that go along and in their open forms: files that are still
 * being read or uploaded, and answers to the latest edits. Without those a line would be stored at the price of another.
 */
function unfinished(record: Record): Promise<unknown>[] {
  const pending: Promise<unknown>[] = Object.values(record._values).flatMap(value => {
    return value instanceof BinaryValue && value.reading ? [value.reading] : [];
  });
  pending.push(...(record.work.uploads ?? []));
  if (record.is_answer_due) pending.push(record.answered());
  const forms = (record.group ? record.group.o2m_fields : [])
    .filter(field => embeds(field, record))
    .flatMap(field => field.open_screens.slice(1))
    .flatMap(({ active_record }) => active_record || []);
  const childs = Object.values(record.get_changed_childs_records()).flat();
  return [...pending, ...[...forms, ...childs].flatMap(unfinished)];
}

export function save(record: Record, save_action?: Action): Promise<unknown> {
  const { work } = record;
  work.saving ??= post(record, save_action).finally(() => {
    work.saving = undefined;
  });
  return work.saving;
}

async function post(record: Record, given_action?: Action): Promise<unknown> {
  const { screen, work } = record;
  if (work.found) return take_found(record, work.found);
  if (work.sent_search && !(await is_free_to_create(record, work.sent_search, given_action))) return false;
  if (work.unanswered && !(await find_created_rows(record, work.unanswered))) return false;
  // People type on while the save waits.
  for (let pending = unfinished(record); pending.length; pending = unfinished(record)) {
    if ((await Promise.all(pending)).includes(false)) return false;
  }
  if (is_session_over(screen)) return false;
  if (!record.validate()) return false;

  const save_action = given_action ?? screen.default_save_action;
  const custom_path = save_action?.custom_path;
  const lists = sent_lists(record);
  record.note_sent();
  if (record.id <= 0) work.newest_before ??= newest_known(screen);
  const { sent, body } = save_body(record, save_action);
  if (custom_path) screen.set_processing(save_action.loading_message || true);
  let answer: object | Failure;
  try {
    const options = custom_path ? {} : { patience: save_patience };
    const fits: Shape<object> = custom_path ? object_with({}) : is_saved;
    answer = await write(screen, 'POST', custom_path || '/data/save', body, fits, {
      ...options,
      if_lost: 'caller',
    });
  } finally {
    if (custom_path) screen.set_processing(false);
  }

  if (is_session_over(screen)) return false;
  if (answer instanceof Failure) {
    tellNetworkFailure(screen.connection, answer);
    if (failedAtNetwork(answer)) {
      work.unanswered = lists;
      work.search_refused = false;
      if (record.id <= 0)
        work.sent_search = custom_path
          ? []
          : [...search_for_sent(record, sent), ['id', '>', work.newest_before ?? 0]];
    } else {
      take_refusal(record, answer, lists);
      for (const { list } of lists) in_background(drop_deleted_rows(list));
    }
    return false;
  }
  const [saved] = Object.values(answer);
  lists_saved(lists, isRecord(saved) ? saved : undefined);
  return answer;
}

/** The lost answer of a creation, read later. What was typed since is still to be saved. */
function take_found(record: Record, found: RecordValues): unknown {
  const { work } = record;
  lists_saved(work.unanswered ?? [], found);
  work.unanswered = undefined;
  work.found = undefined;
  return { [record.id]: found };
}

/** The server may have created this record by a save whose answer got lost: then a person decides. */
async function is_free_to_create(record: Record, search: Clause[], action?: Action): Promise<boolean> {
  const { screen, work } = record;
  try {
    const twin = await find_sent(record, search);
    if (is_session_over(screen)) return false;
    // A server that is out of order may be able to say it soon; one that refuses the question never will.
    if (twin === false && search.length && !work.search_refused) {
      work.search_refused = true;
      tellUnsent(screen.connection);
      return false;
    }
    if (twin !== undefined) {
      ask_about_twin(record, twin, action ?? screen.default_save_action);
      return false;
    }
  } catch {
    tellUnsent(screen.connection);
    return false;
  }
  work.sent_search = undefined;
  return true;
}

/** Of a record that may itself be unknown to the server, the next save has to say. */
export async function find_lost_rows(record: Record): Promise<boolean> {
  await record.work.saving?.catch(() => {});
  const { unanswered } = record.work;
  return !unanswered || record.id <= 0 || find_created_rows(record, unanswered);
}

/**
 * The connection was cut during the save before this one, perhaps after the server had done it: the rows that it
 * has created since must not be created again.
 */
async function find_created_rows(record: Record, sent: readonly SentList[]): Promise<boolean> {
  if (record.id > 0 && sent.some(has_created_rows)) {
    const stored = await read_row(record, { server_only: true }).catch(() => false as const);
    if (stored === false) {
      tellUnsent(record.screen.connection);
      return false;
    }
    if (stored && !(await find_rows(sent, stored))) {
      tellUnsent(record.screen.connection);
      return false;
    }
  }
  record.work.unanswered = undefined;
  return true;
}

/** How long a save may take, in milliseconds: as long as gateways wait as well. */
const save_patience = 60_000;

/** The stored records by the ids that were sent. Anything else says nothing about them. */
const is_saved = (answer: unknown): answer is object =>
  isRecord(answer) &&
  !answer.error &&
  Object.keys(answer).length > 0 &&
  Object.values(answer).every(isRecord);

function save_body(record: Record, save_action: Action | undefined) {
  const { screen } = record;
  const mixed = screen.data_origin === 'model_mixin';
  const id = mixed ? record.get_value('real_id') : record.id;
  const sent: { [field_name: string]: unknown } = { ...record.get_changed_values(), id };
  for (const [name, childs] of Object.entries(record.get_changed_childs_records())) {
    sent[name] = childs.map(child => child.get_o2m_save_values());
  }
  const values = { [String(id)]: sent };
  const body = mixed
    ? {
        // Such a row belongs to a model and a view of its own.
        view_id: record.get_value('type'),
        model: record.get_value('real_model') || record.get_value('model'),
        action_id: false,
      }
    : { model: screen.model, action_id: save_action?.id };
  return { sent, body: { values, ...body, ...dialog_parent(screen) } };
}

function take_refusal(
  record: Record,
  { record_status, invalid_fields }: Refusal,
  lists: readonly SentList[],
) {
  runInAction(() => {
    if (record_status) {
      record.set_value('record_status', record_status);
      record.set_record_status();
    }
    if (!invalid_fields) return;
    // A record and its rows may have the same id: the errors belong where their fields are.
    const concerned = [record, ...lists.flatMap(list => list.rows)].filter(({ id, screen }) =>
      Object.keys(invalid_fields[id] ?? {}).some(name => field_index(screen).by_name.has(name)),
    );
    for (const each of concerned) each.set_errors(invalid_fields[each.id]);
    const [last] = Object.values(invalid_fields).slice(-1);
    if (last && !concerned.length) record.set_errors(last);
  });
}

function parsed(text: unknown): { [key: string]: unknown } {
  const value = read_json(text);
  return isRecord(value) ? value : {};
}

export function set_record_status(record: Record) {
  const status = parsed(record.get_value('record_status'));
  const readonly = Boolean(status._readonly || record.screen.is_record_locked?.(record.id));
  if (readonly !== record._readonly) {
    record.set_readonly(readonly);
    void record.set_state_attrs();
  }
  record.set_warnings(status);
  const context = record.get_value('record_context');
  if (context) record.set_context(parsed(context));
}

/** The record as the server holds it: nothing when it is gone, false when it can't be read. */
async function read_row(record: Record, options?: LoadOptions): Promise<RecordValues | undefined | false> {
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

export async function reload_values(record: Record, keep_changes: boolean): Promise<Record> {
  const { edits } = record.work;
  const asked_at = edits.position;
  const row = await read_row(record);
  if (!row) return record;
  runInAction(() => {
    const kept = Object.keys(record._changed).filter(name => keep_changes || edits.is_later(name, asked_at));
    const wanted = Object.entries(row).filter(([name]) => !kept.includes(name.replace(/\.$/, '')));
    record.store(Object.fromEntries(wanted));
    record._changed = Object.fromEntries(kept.map(name => [name, true as const]));
    if ('record_status' in row || 'record_context' in row) record.set_record_status();
    record.run_on_change_callbacks(Object.keys(row));
  });
  return record;
}
