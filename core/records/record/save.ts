import { runInAction } from 'mobx';
import { read_json } from '../../expr/common/json';
import type { Field } from '../../fields/field/field';
import type { Screen } from '../../screens/screen/screen';
import type { Doubt } from '../../session/connection/requests';
import { work_timeout } from '../../session/connection/timeout';
import { translated } from '../../session/language/translated';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost, type Refusal, tell_failure, Unsent } from '../../session/requests/failures';
import { object_with, type Shape } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { session_services } from '../../session/services';
import { is_session_over } from '../../session/session-owner';
import { discards_in } from '../../session/unsaved-work';
import type { Action } from '../action/action';
import { own } from '../by-name';
import { in_steps, type Step } from '../in-steps';
import { dialog_parent } from '../parent';
import { known_to_server, saved_somewhere } from '../record-ids';
import type { ErrorMap, RecordValues } from '../types';
import { before_save, end_press, from_press_on, is_pressed, opened_after_press } from './before-save';
import { drop_deleted_rows } from './deleted-rows';
import { is_record_dirty } from './edits';
import { field_index } from './field-index';
import { note_created } from './lost-creation';
import { is_free_to_create, type LostSave, note_sending } from './lost-save';
import type { Identity } from './new-rows';
import { tell_no_answer } from './not-done';
import { give_up_awaited } from './on-change';
import { doubt_for_device, keeps_on_device } from './on-device';
import type { Record } from './record';
import { take_row } from './reload';
import {
  latest_record,
  latest_records,
  map_new_records,
  note_saved,
  note_unsaved,
  server_id,
} from './replacing';
import { in_turn, type Takes } from './runs';
import {
  find_rows,
  forget_sent_rows,
  is_on_its_way,
  lists_saved,
  newest_before,
  note_sent_rows,
  type RowsSaved,
  rows_in_doubt,
  type SentList,
  sent_lists,
  values_before,
} from './sent-lists';
import { embedded_list, embeds, names_to_save } from './values';
import { rows_to_save } from './waiting-rows';

/**
 * For a stored row: the changed values, and those that the server derived from them. A colleague may have changed the
 * rest. For a new row: all values but untouched attachments, which are large.
 */
export function get_o2m_save_values(record: Record): RecordValues {
  if (saved_somewhere(record.id)) return values_to_save(record, names_to_save(record));
  const index = field_index(record.screen);
  const values = values_to_save(record, [
    ...new Set([...index.by_name.keys(), ...Object.keys(record._changed)]),
  ]);
  for (const { name } of index.of_type('attachment')) {
    if (!own(record._changed, name)) delete values[name];
  }
  return values;
}

export const get_changed_values = (record: Record): RecordValues =>
  values_to_save(record, Object.keys(record._changed));

function values_to_save(record: Record, names: string[]): RecordValues {
  const values = record.get_values(names.filter(name => !record.awaits(name)));
  for (const { name } of field_index(record.screen).of_type('one2many')) {
    if (Object.hasOwn(values, name)) values[name] = rows_to_save(record.screen, values[name]);
  }
  return values;
}

export function get_changed_childs_records(record: Record): { [field_name: string]: readonly Record[] } {
  const lists: { [field_name: string]: readonly Record[] } = Object.create(null);
  if (!record.group) return lists;
  const fields = record.group.o2m_fields.filter(field => embeds(field, record));
  for (const field of fields) if (!opened_after_press(field, record)) field.flush_open_form();
  for (const field of fields) {
    const list = embedded_list(field);
    if (list?._changed && !field.is_grouped_view) lists[field.name] = list.records;
  }
  return lists;
}

/** The fields that the user must fill in before the record can be saved. The server checks all others. */
export function required_fields(record: Record): Field[] {
  const { state_attrs, screen } = record;
  // Few fields can be required at all. Test this first, as the other conditions are slow in a long list.
  const may_be_required = ({ name, pyson_required_expr }: Field) =>
    !!pyson_required_expr || !!own(state_attrs, name)?.get_value().required;
  const is_kept = keeps_on_device(screen);
  // A record that is created offline gets the server's defaults when it is sent. Those from its parent it has already.
  const has_default = (field: Field) =>
    !saved_somewhere(record.id) && !!field.default_value && !record.parent_default_fields.includes(field);
  return screen.fields.filter(
    field => may_be_required(field) && !(is_kept && has_default(field)) && field.must_be_filled_in(record),
  );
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
  for (const field of missing) field.reveal();
  for (const { name } of faults) record.get_field(name)?.reveal();
  for (const { label, fault } of faults) tell_fault(record.screen, label, fault);
  if (faults.length && !missing.length) return false;

  // Name the fields as the form labels them.
  tell_missing(
    record.screen,
    missing.map(({ description, name }) => description || name),
  );
  return false;
}

export function tell_fault({ notifications }: Screen, label: string, fault: string) {
  notifications.addSnack({ message: `${label}: ${fault}`, level: 'error', timeout: 4000 });
}

export function tell_missing({ connection, notifications }: Screen, labels: string[]) {
  const text = translated(connection.locale, 'Please complete the required fields.');
  const message = labels.length ? `${text} ${labels.join(', ')}` : text;
  notifications.addSnack({ message, level: 'error', timeout: 2000 });
}

export function validate_childs(record: Record): boolean {
  // Check all changed rows, so that all errors show at once. The server has taken the others as they are.
  const results = Object.values(record.get_changed_childs_records())
    .flat()
    .filter(child => !saved_somewhere(child.id) || is_record_dirty(child))
    .map(child => child.validate());
  return !results.includes(false);
}

export interface SavedRecord {
  /** The stored row, by the id that was sent. */
  answer: object;
  /** The record that now stands in place of the saved one. */
  record: Record;
}

/** Every save of a record goes through here. False if it failed, which the user was told, or was discarded. */
export function save_record(given: Record, save_action?: Action): Promise<SavedRecord | false> {
  const save = () => in_turn(given, (record, takes) => post(record, save_action, takes));
  return is_pressed(given) ? save() : from_press_on([given], save);
}

/** Puts the stored row in the record's place, and gives new rows of its lists their ids. */
function take_answer(
  record: Record,
  action: Action | undefined,
  answer: object,
  lists: readonly SentList[],
  sent?: RecordValues,
): SavedRecord {
  const { screen, work } = record;
  const [row] = Object.values(answer);
  work.lost = undefined;
  // If nothing was changed, an action has saved the record before its own work. Keep the object then: with thousands
  // of new ones the whole list would be drawn again.
  const is_unchanged = !!sent && Object.keys(sent).every(name => name === 'id');
  if (is_unchanged && !screen.single_record && is_object(row) && row.id === record.id) {
    take_row(record, { ...record._values, ...row }, true);
    return { answer, record };
  }
  lists_saved(lists, is_object(row) ? row : undefined);
  const [saved = record] = map_new_records(action?.screen ?? screen, [record], [answer]);
  if (saved === record) note_saved(record);
  if (!saved_somewhere(record.id)) note_created(saved);
  return { answer, record: saved };
}

/** After a lost answer, finds out whether the record was created. Undefined if that is clear. False if it must not be sent. */
function settle_creation(record: Record): Promise<boolean> | undefined {
  const { lost } = record.work;
  if (saved_somewhere(record.id)) record.work.lost = undefined;
  else if (lost?.kind === 'creation') return is_free_to_create(record, lost);
  else forget_sent_rows(record);
  return undefined;
}

/** Finds out whether an earlier request has created these rows. False if they must not be sent now. */
async function settle_rows(record: Record, in_doubt: readonly Identity[]): Promise<boolean> {
  if (!(await find_rows(in_doubt))) {
    tell_no_answer(record);
    return false;
  }
  // The user may have typed more meanwhile.
  return (await before_save(record)) !== false;
}

/** Takes over the record that a lost request has created, once the user has recognised it. */
function take_found(record: Record, action?: Action): SavedRecord | undefined {
  const { lost } = record.work;
  return lost?.kind === 'found' ? take_answer(record, action, { [record.id]: lost.row }, []) : undefined;
}

/**
 * Call this before a server method gets the values of records, because it may store them. Returns the records as the server
 * knows them, or false if their values must not be sent now.
 */
export async function settle(given: readonly Record[], action: Action): Promise<Record[] | false> {
  const records = given.map(record => take_found(record, action)?.record ?? record);
  for (const record of records) {
    if ((await settle_creation(record)) === false) return false;
    if (!(await settle_rows(record, rows_in_doubt(record)))) return false;
  }
  return latest_records(records);
}

/** A save on its way through `steps_of_save`. */
interface SaveRun {
  readonly record: Record;
  readonly given_action: Action | undefined;
  /** The given action, or else the one with which the screen saves. */
  readonly save_action: Action | undefined;
  readonly takes: Takes;
  /** What the device must search the server for before it sends this save again. */
  doubt?: Doubt;

  // From here on, `send` sets the values.

  sent: RecordValues;
  lists: readonly SentList[];
  rows_saved: RowsSaved;
  /** `discards_in` the screen at the request. */
  discards: number;
  /** What to remember if the answer gets lost. */
  left?: LostSave;
  answer: object | Failure;

  /** False until the record is saved. */
  result: SavedRecord | false;
}

type SaveStep = Step<SaveRun>;

/** Saves another object of the record instead. */
async function go_on_with(record: Record, run: SaveRun): Promise<false> {
  run.result = await post(record, run.given_action, run.takes);
  return false;
}

const take_recognised: SaveStep = run => {
  const found = take_found(run.record, run.given_action);
  if (!found) return true;
  // Save what was changed since.
  const has_more = is_record_dirty(found.record) || rows_in_doubt(found.record, () => ({})).length > 0;
  if (has_more) return go_on_with(found.record, run);
  run.result = found;
  return false;
};

const settle_lost_creation: SaveStep = run => {
  run.doubt = doubt_for_device(run.record, run.save_action);
  return run.doubt ? true : settle_creation(run.record);
};

const wait_for_values: SaveStep = ({ record }) => before_save(record);

const lost_rows = ({ record, save_action }: SaveRun) =>
  rows_in_doubt(record, () => save_body(record, save_action).sent);

function settle_lost_rows(run: SaveRun, rows = lost_rows(run)): true | Promise<boolean> {
  if (!rows.length) return true;
  // Without the server, only the device can find out later whether it has these rows.
  if (keeps_on_device(run.record.screen)) {
    const is_answered = rows.every(({ sent }) => sent?.is_stored);
    run.doubt = {
      search: [],
      ...run.doubt,
      newest: newest_before(rows),
      sent: values_before(rows),
      is_answered,
    };
    return true;
  }
  const go_on = (is_settled: boolean) =>
    is_settled && settle_lost_rows(run, lost_rows(run).filter(is_on_its_way));
  return settle_rows(run.record, rows).then(go_on);
}

const validate_values: SaveStep = ({ record }) => !is_session_over(record.screen) && record.validate();

const require_answers: SaveStep = ({ record }) => {
  if (keeps_on_device(record.screen) || !give_up_awaited(record)) return true;
  // This names the values that the user must fill in now.
  if (record.validate()) tell_failure(record.screen, 'unreachable');
  return false;
};

const send: SaveStep = async run => {
  const { record, save_action, doubt } = run;
  const { screen, work } = record;
  const custom_path = save_action?.custom_path;
  run.lists = sent_lists(record);
  record.note_sent();
  work.is_saving = saved_somewhere(record.id);
  const { sent, body } = save_body(record, save_action);
  const rows_saved = note_sent_rows(screen, sent);
  run.takes([record]);
  end_press(record);
  run.left = note_sending(record, !custom_path && sent, rows_saved);
  run.discards = discards_in(screen);
  Object.assign(run, { sent, rows_saved });
  if (custom_path) screen.set_processing(save_action.loading_message || true);
  const request = custom_path
    ? write(screen, 'POST', custom_path, body, is_row, {
        if_lost: 'caller',
        timeout: work_timeout,
        about: { model: screen.model, ids: [record.id] },
      })
    : write(screen, 'POST', '/data/save', body, is_saved, {
        if_lost: 'caller',
        doubt,
      });
  // If the device's own store fails, no answer comes. Other saves must not wait for it.
  request.catch(() => rows_saved());
  run.answer = await request.finally(() => custom_path && screen.set_processing(false));
  return true;
};

/** The server may have carried out the save, although no answer came. */
const may_be_done = ({ answer }: SaveRun) => is_lost(answer) && !(answer instanceof Unsent);

const note_end: SaveStep = run => {
  const { record, answer, rows_saved } = run;
  record.work.is_saving = false;
  record.work.sending = undefined;
  // Before the answer is taken: its ids are given only to rows that the server has stored for certain.
  rows_saved(may_be_done(run) ? undefined : !(answer instanceof Failure));
  return true;
};

/** Takes the answer even if the session has ended: the form comes back when the same user signs in again. */
const take_saved: SaveStep = run => {
  const { record, given_action, answer, lists, sent } = run;
  if (answer instanceof Failure) return true;
  run.result = take_answer(record, given_action, own_part(answer, String(sent.id)), lists, sent);
  session_services.kept_forms?.(record.screen.connection).store();
  return false;
};

/**
 * After a failure, the sent edits are unsaved again. Not those of a new record: the server may have created it, and then
 * only later edits must be saved.
 */
const take_back_edits: SaveStep = run => {
  const { record, discards, left } = run;
  if (saved_somewhere(record.id) && discards_in(record.screen) === discards) note_unsaved(record);
  if (may_be_done(run)) latest_record(record).work.lost = left;
  return true;
};

/** If the app has gone offline meanwhile, saves on the device instead, unless the user has discarded the edits. */
const save_on_device: SaveStep = run => {
  const { record, save_action, discards } = run;
  const { screen } = record;
  const is_wanted = !is_session_over(screen) && discards_in(screen) === discards;
  const can_keep = may_be_done(run) && !save_action?.custom_path && keeps_on_device(screen);
  return is_wanted && can_keep ? go_on_with(latest_record(record), run) : true;
};

const tell_why: SaveStep = ({ record, answer, lists }) => {
  if (is_session_over(record.screen)) return false;
  if (is_lost(answer)) tell_no_answer(record);
  else if (answer instanceof Failure) {
    take_refusal(latest_record(record), answer, lists);
    for (const { list } of lists) in_background(drop_deleted_rows(list));
  }
  return true;
};

/** The way of a save, from its turn to the server's answer. The steps after `take_saved` are for failures. */
const steps_of_save: readonly SaveStep[] = [
  take_recognised,
  settle_lost_creation,
  wait_for_values,
  settle_lost_rows,
  validate_values,
  require_answers,
  send,
  note_end,
  take_saved,
  take_back_edits,
  save_on_device,
  tell_why,
];

function post(record: Record, given_action: Action | undefined, takes: Takes): Promise<SavedRecord | false> {
  const run: SaveRun = {
    record,
    given_action,
    save_action: given_action ?? record.screen.default_save_action,
    takes,
    sent: {},
    lists: [],
    rows_saved: () => {},
    discards: 0,
    answer: {},
    result: false,
  };
  return in_steps(steps_of_save, run);
}

const is_row = object_with<object>({});

/** The stored rows by the ids that were sent. That of a new record must not be empty, as it tells the new id. */
const is_saved: Shape<object> = (answer): answer is object => {
  const rows = is_object(answer) && !answer.error ? Object.entries(answer) : [];
  const tells = ([id, row]: [string, unknown]) =>
    is_object(row) && (known_to_server(id) || Object.keys(row).length > 0);
  return rows.length > 0 && rows.every(tells);
};

/** Some servers also return the rows of the record's lists, whose ids can come first. */
const own_part = (answer: object, id: string): object => {
  const row = own(answer as RecordValues, id);
  return row === undefined ? answer : { [id]: row };
};

function save_body(record: Record, save_action: Action | undefined) {
  const { screen } = record;
  const mixed = screen.data_origin === 'model_mixin';
  const id = server_id(screen, record);
  const sent: { [field_name: string]: unknown } = { ...record.get_changed_values(), id };
  for (const [name, childs] of Object.entries(record.get_changed_childs_records())) {
    sent[name] = childs.map(child => child.get_o2m_save_values());
  }
  const values = { [String(id)]: sent };
  const body = mixed
    ? {
        // In a list that mixes models, each row has its own model and view.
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
    // A record and a row of its lists may share an id, so the names of the fields tell which one is meant.
    const concerned = [record, ...lists.flatMap(list => list.rows)].filter(({ id, screen }) =>
      Object.keys(invalid_fields[id] ?? {}).some(name => field_index(screen).by_name.has(name)),
    );
    for (const each of concerned) take_errors(each, invalid_fields[each.id]);
    const [last] = Object.values(invalid_fields).slice(-1);
    if (last && !concerned.length) take_errors(record, last);
  });
}

/**
 * Shows the server's errors beside their fields. A message also names the field if it was folded away, or if it
 * belongs to a row in a list, which has no room for text.
 */
export function take_errors(record: Record, errors: ErrorMap) {
  record.set_errors(errors);
  const { screen } = record;
  const list = !screen.single_record && screen.field_instance;
  if (list) list.reveal();
  const row = list && `${record.mobile_record_title || record.get_value('rec_name') || list.description}, `;
  for (const [name, fault] of Object.entries(errors)) {
    const field = record.get_field(name);
    const label = field && (field.description || name);
    if (field?.reveal() || (field && row)) tell_fault(screen, `${row || ''}${label}`, String(fault));
  }
}

function parsed(text: unknown): { [key: string]: unknown } {
  const value = read_json(text);
  return is_object(value) ? value : {};
}

export function set_record_status(record: Record) {
  const status = parsed(record.get_value('record_status'));
  const readonly = Boolean(status._readonly || record.screen.is_record_locked?.(record.id));
  if (readonly !== record._readonly) {
    record.set_readonly(readonly);
    void record.set_state_attrs();
  }
  record.set_warnings(status);
  // A script may have set a context for a record to which the server gives none.
  if (Object.hasOwn(record._values, 'record_context'))
    record.set_context(parsed(record.get_value('record_context')));
}
