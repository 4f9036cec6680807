import { _isComputingDerivation, runInAction } from 'mobx';
import { read_json } from '../../expr/common/json';
import { own } from '../../records/by-name';
import { answers_due } from '../../records/record/before-save';
import { field_of, has_changes, last_moment, next_moment } from '../../records/record/edits';
import { is_one2many } from '../../records/record/field-index';
import { id_of_row } from '../../records/record/new-rows';
import { note_unanswered, still_asked } from '../../records/record/on-change';
import type { Record } from '../../records/record/record';
import { name_record, shown_record } from '../../records/record/replacing';
import { find_sent_rows } from '../../records/record/sent-lists';
import { take_over_values } from '../../records/record/values';
import { local_rows } from '../../records/record/waiting-rows';
import { known_to_server, saved_somewhere } from '../../records/record-ids';
import { is_loaded } from '../../records/same-record';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import type { ActionsMap, ViewDefinition, ViewId } from '../../screens/types';
import { add_screen } from '../../session/open-screens/add-screen';
import { is_kept } from '../../session/open-screens/in-sight';
import { remove_screen } from '../../session/open-screens/screen-group';
import { is_object, same_id } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { tell_failure } from '../../session/requests/failures';
import { hide_link } from './link';
import type { One2ManyField } from './one2many';
import {
  changed_lists,
  keep_row_fields,
  note_taken_lists,
  show_row,
  values_for_row,
  values_in_form,
} from './row-fields';

/** Forms that edit one row of an embedded list. They write into the list, not to the server. */

interface FormOptions {
  on_confirm?: (form_id: ViewId) => unknown;
  /** The screen that the form's dialog belongs to. By default, the list. */
  owner?: Screen | false;
  actions_map?: ActionsMap;
  inline?: boolean;
  definition?: ViewDefinition;
}

export function open_member_form(field: One2ManyField, row: Record | undefined): Screen | boolean {
  const inline = field.effective_navigation_mode === 'inline';
  const options = { inline, on_confirm: inline ? undefined : () => field.return_to_list() };
  const open = (definition?: ViewDefinition) => open_form_view(field, row, { ...options, definition });
  if (field.view_form) return open();

  const group = field.list_screen?.view_group_info;
  if (!group) return false;
  const { default_open_view, default_new_view } = group;
  const view_id = row ? default_open_view || default_new_view : default_new_view || default_open_view;
  if (!view_id) return false;
  const { connection } = field.parent!;
  const known = connection.getFullDefinitionById(view_id);
  if (known) return open(known);
  void connection
    .ensureRouteDefinition(view_id)
    .then(definition => definition && open(definition))
    .catch(() => tell_failure(field.parent!, 'unreachable'));
  return true;
}

/** The form for a row. The view group may have a separate form for new rows. */
export function resolve_form_view(field: One2ManyField, is_new: boolean): ViewDefinition | undefined {
  const group = field.list_screen?.view_group_info;
  if (is_new && group && group.default_new_view && group.default_new_view !== group.default_open_view) {
    const { connection } = field.parent!;
    const known = connection.getFullDefinitionById(group.default_new_view);
    if (known) return known;
    connection.ensureRouteDefinition(group.default_new_view).catch(() => {});
  }
  return field.view_form;
}

export function open_form_view(
  field: One2ManyField,
  row: Record | undefined,
  options: FormOptions,
): Screen | false {
  const { on_confirm, actions_map = {}, inline = false } = options;
  const owner = options.owner || field.list_screen;
  const definition = options.definition ?? resolve_form_view(field, !row);
  if (!definition || !owner) {
    // Offline, the view of the list or its form may not be stored on this device.
    if (field.parent?.connection.offline_mode) tell_failure(field.parent, 'offline');
    return false;
  }
  // Take over what was typed into a form that is still open, before this one replaces it.
  field.flush_open_form();
  field.unconfirmed = undefined;
  owner.modal_childs.removeScreen(definition.custom_id || definition.id);
  field.list_active_record = false;
  const form = add_screen(owner.modal_childs, definition, {
    search: {},
    modal: !inline,
    parent: field.parent!,
    initialize_data: !row,
    initialize_callback: screen => {
      keep_row_fields(field, screen);
      if (row) void show_row(field, screen, row);
    },
  });
  if (!form) return false;
  field.form_opened_at = next_moment();
  runInAction(() => {
    form.set_field_instance(field);
    form._on_modal_close = () => undo_unconfirmed(field);
    if (field.list_screen?.readonly) form.set_readonly(true);
    if (!field.list_screen?.allow_delete) form.allow_delete = false;
    if (inline) field.inline_form_screen = form;
    const style = read_json(field.record_form_action?.modal_style);
    if (is_object(style)) form.add_style({ modal: style });
  });
  hide_link(field, form);

  const close = () => {
    remove_screen(form);
    field.list_active_record = false;
  };
  // Close a confirmed dialog. If it stayed open, the user would think that nothing had happened.
  const confirm = (records: readonly Record[]) =>
    field.confirmForm(records, form.id, on_confirm ?? (inline ? undefined : close));
  form.on_load_actions = () => {
    // Both actions confirm the form. Its own save action would store the row without its record.
    const names = [field.confirm_form_action?.name, form.default_save_action?.name];
    const confirming = names.flatMap(name => (name ? [[name, confirm]] : []));
    form.set_actions_map({ ...actions_map, ...Object.fromEntries(confirming) });
  };
  return form;
}

export function load_into_form(field: One2ManyField, form: Screen, row: Record, rest?: RecordValues) {
  undo_unconfirmed(field);
  const values = values_in_form(field, row, rest);
  form.data.removeRecords(form.data.records);
  const record = form.data.addRecord({ values, index: 0 });
  // Show the server's errors for the row in the form, where the user can correct them.
  record.set_errors(row._errors);
  form.set_active_record(record);
  field.list_active_record = row;
  if (row.is_answer_due) record.note_coming('late', copy_late_answers(row, record));
}

/** The list may not have read this row yet. */
export function edit_other_row(field: One2ManyField, form_record: Record) {
  const { data } = field.list_screen!;
  const values = { ...field.cleanValues(form_record.get_all_values(), true), id: form_record.id };
  field.unconfirmed = undefined;
  field.list_active_record = data.get_record_by_id(form_record.id) ?? data.addRecord({ values });
}

/** Copies answers that the row is still waiting for into its form. */
async function copy_late_answers(row: Record, form_record: Record) {
  const { edits } = row.work;
  const { position } = edits;
  // Don't wait for the whole row: it also waits for this form, so that would never end.
  const answers = await Promise.all(answers_due(row.work));
  const is_newer = (name: string) =>
    edits.is_later(name, position) && edits.edit_of(name) > form_record.work.edits.edit_of(name);
  const newer = Object.entries(row.get_all_values()).filter(([name]) => is_newer(name));
  form_record.store(Object.fromEntries(newer));
  form_record.work.edits.take_over(
    edits,
    newer.map(([name]) => name),
  );
  return !answers.includes(false);
}

export function confirm_form(
  field: One2ManyField,
  [form_record]: readonly Record[],
  form_id: ViewId,
  on_confirm?: (form_id: ViewId) => unknown,
): boolean {
  // The user may have left the form while "Save" was waiting. Then the form must not write anything.
  if (!form_record || !is_loaded(form_record) || !is_kept(form_record.screen)) return false;
  field._stash_to_list_record(form_record);
  field.unconfirmed = undefined;
  form_record._changed = {};
  on_confirm?.(form_id);
  const rows = field.getRecords();
  field.custom_on_change({ value: rows, record: rows });
  return true;
}

/** The row that the open form edits. After the list was read again, this is the row's new object. */
function edited_row(field: One2ManyField): Record | false {
  return field.list_active_record && shown_record(field.list_active_record);
}

/** Reads the list again while the form of a row stays open. A new row may come back with an id. */
export async function keep_edited_row(field: One2ManyField, read: () => Promise<unknown>): Promise<void> {
  const row = field.list_active_record;
  await read();
  // After a lost save, the answer may have a stored row beside the same row as the user has added it.
  const is_told = await find_sent_rows(row ? [...field.getRecords(), row] : field.getRecords());
  if (!row || !is_told || row !== field.list_active_record) return;
  const again = shown_record(row);
  if (field.getRecords().includes(again)) field.list_active_record = again;
  else field.return_to_list();
}

/** Writes a form's values into its row. The first call adds a new row to the list, later calls update it. */
export function stash(field: One2ManyField, form_record: Record): Record {
  return runInAction(() => {
    let row = edited_row(field);
    // A list that could not be read after a save has lost its rows, but the user goes on typing in the form of one.
    if (row && !field.getRecords().includes(row)) {
      row = field.addRecord({ values: row.get_all_values() });
      field.list_active_record = row;
    }
    if (row) {
      write_edits_to_row(field, form_record, row);
    } else {
      const all = values_for_row(form_record);
      const values = field.cleanValues(all);
      row = field.addRecord({ values: { id: form_record.id, ...values } });
      // A list without a server numbers its rows by itself.
      if (form_record.id !== row.id) name_record(form_record, row.id);
      field.list_active_record = row;
      row.store(without(field.cleanValues(all, true), values));
      take_over_edits(row, form_record, Object.keys(all));
    }
    field.flushed.set(form_record, form_record.work.edits.position);
    note_taken_lists(form_record);
    note_unanswered(row, form_record.work.unanswered);
    if (form_record.is_answer_due) row.note_coming('late', write_answer_to_row(field, form_record, row));
    return row;
  });
}

const without = (values: RecordValues, others: RecordValues): RecordValues =>
  Object.fromEntries(Object.entries(values).filter(([name]) => !Object.hasOwn(others, name)));

/**
 * Writes the form's edits since the last call into the row, unless the row has later ones. If the server knows the
 * row, or is receiving it, unedited values are left out: saving them would overwrite a colleague's changes.
 */
function write_edits_to_row(field: One2ManyField, form_record: Record, row: Record) {
  const { edits } = form_record.work;
  const position = field.flushed.get(form_record) ?? 0;
  const all = values_for_row(form_record);
  const editable = field.cleanValues(all);
  const lists = changed_lists(form_record);
  const is_known = saved_somewhere(row.id) || !!row.work.sent_at;
  const has_happened = (name: string) =>
    lists.includes(name) ||
    ((edits.is_later(name, position) || !is_known) && edits.edit_of(name) >= row.work.edits.edit_of(name));
  const is_changed = (name: string) =>
    Object.hasOwn(editable, name) && (!!own(form_record._changed, field_of(name)) || lists.includes(name));
  const happened = Object.entries(field.cleanValues(all, true)).filter(
    ([name]) => name !== 'id' && has_happened(name),
  );
  const changed = Object.fromEntries(happened.filter(([name]) => is_changed(name)));
  row.store(without(Object.fromEntries(happened), changed));
  if (Object.keys(changed).length) take_over_values(row, form_record, changed);
  take_over_edits(
    row,
    form_record,
    happened.map(([name]) => name),
  );
}

/** The values come from the same edits as in the form. Rows of lists have edits of their own, so these count as new. */
function take_over_edits(row: Record, form_record: Record, names: readonly string[]) {
  const lists = changed_lists(form_record);
  row.work.edits.take_over(
    form_record.work.edits,
    names.filter(name => !lists.includes(name)),
  );
}

/**
 * Writes the server's answer to the form's last edit into the row, such as the price of a new product. The form
 * may be closed before that answer arrives.
 */
async function write_answer_to_row(field: One2ManyField, form_record: Record, row: Record) {
  const given_at = last_moment();
  const is_answered = await form_record.answered();
  const { loads } = field.list_screen?.data ?? {};
  // The list was read again after the edit, so the edit has been discarded.
  if (loads && loads.asked_at > given_at) return is_answered;
  const target = shown_record(row);
  if (field.getRecords().includes(target) && field.flushed.get(form_record) !== closed_unconfirmed) {
    runInAction(() => write_edits_to_row(field, form_record, target));
    note_unanswered(target, form_record.work.unanswered);
  }
  return is_answered;
}

/** Marks forms in `flushed` that were closed without being confirmed. Nothing more is written from them. */
const closed_unconfirmed = Number.POSITIVE_INFINITY;

/** The record in the open form, if it has edits that the list doesn't have yet. */
export function open_edits(field: One2ManyField): Record | false {
  const modals = field.list_screen?.current_modals ?? [];
  const form = field.inline_form_screen || modals.find(screen => screen.type === 'form');
  const record = form && form.active_record;
  if (!record) return false;
  // A new form without any input must not add a row.
  const is_typed_in = record.work.edits.position > (field.flushed.get(record) ?? 0);
  return (is_typed_in || changed_lists(record).length > 0) && record;
}

export function flush_open_form(field: One2ManyField) {
  const record = open_edits(field);
  if (!record) return;
  if (_isComputingDerivation()) {
    queueMicrotask(() => field.flush_open_form());
    return;
  }
  take_open_form(field, record);
}

export function take_open_form(field: One2ManyField, record: Record) {
  const row = edited_row(field);
  const before = field.unconfirmed ?? {
    values: row && { ...row._values },
    row_changes: row ? row._changed : {},
    unanswered: row ? still_asked(row) : undefined,
    list_changed: field.list_screen!.data._changed,
  };
  field.unconfirmed = { ...before, form_record: record, row: field._stash_to_list_record(record) };
}

export interface Unconfirmed {
  form_record: Record;
  row: Record;
  /** False for a row that the form has added. */
  values: RecordValues | false;
  row_changes: Record['_changed'];
  unanswered: Record['work']['unanswered'];
  list_changed: boolean;
}

/**
 * Undoes what the list took over from a form that was then closed without being confirmed. Values that are already
 * saved stay. If a save is under way, the next save restores the former values, and a new row stays in the list,
 * where the user can delete it.
 */
function undo_unconfirmed(field: One2ManyField) {
  const { unconfirmed: before, list_screen } = field;
  field.unconfirmed = undefined;
  if (!before || !list_screen) return;
  field.flushed.set(before.form_record, closed_unconfirmed);
  const { values } = before;
  const row = shown_record(before.row);
  if (!field.getRecords().includes(row) || !has_changes(row)) return;
  const { edits, sent_at = 0 } = row.work;
  if (!values && sent_at) return;
  runInAction(() => {
    let { list_changed } = before;
    if (values) {
      const sent = Object.keys(row._changed).filter(
        name => !edits.is_later(name, sent_at) && row.get_value(name) !== own(values, name),
      );
      // If the row was read again meanwhile, restore only edited values, because the others are newer.
      const is_newer = ([name]: [string, unknown]) =>
        row !== before.row && !own(row._changed, field_of(name));
      const shown = row._values;
      const newer = Object.entries(shown).filter(is_newer);
      const former = Object.entries(values).filter(value => !is_newer(value));
      // The form may have brought values that the list lacks. Stored as `undefined`, they would count as awaited.
      row.clear_values();
      row.store(Object.fromEntries([...newer, ...former]));
      row.note_source(shown);
      const still_changed = Object.entries(row._changed).filter(([name]) => own(before.row_changes, name));
      row._changed = Object.fromEntries(still_changed);
      row.work.on_change = undefined;
      row.work.unanswered = before.unanswered;
      row.ask_again();
      if (sent.length) {
        row.set_changed(sent);
        list_changed = true;
      }
    } else {
      list_screen.data.removeRecords([row]);
    }
    list_screen.data.setChanged(list_changed || are_waiting(field, [row]));
    field.list_active_record = false;
  });
  // A button in the form may have told the record around the list about this row.
  field._notify_parent_on_change();
}

/** True if the row around the list holds these rows as plain values, and must take over what has become of them. */
function are_waiting(field: One2ManyField, rows: readonly Record[]): boolean {
  const around = field.parent?.field_instance;
  const row = !!around && is_one2many(around) && edited_row(around);
  return !!row && local_rows(row.get_value(field.name)).some(each => rows.some(({ id }) => id === each.id));
}

export function note_deleted(field: One2ManyField, from: Screen, rows: readonly Record[]): boolean {
  const list = field.list_screen;
  const is_form = !!list && from !== list;
  // A row and the record in its form have the same id. By now, the form may be closed or show another row.
  const ids = new Set(rows.map(({ id }) => id_of_row(from, id)));
  const is_gone = (row: Record | false) => !!row && ids.has(row.id);
  if (is_form) list.data.removeStored(list.data.records.filter(is_gone));
  // Close the form of a deleted row, with everything that is open in it.
  if (field.open_screens.slice(1).some(({ active_record }) => is_gone(active_record))) field.return_to_list();
  if (list) update_unsaved_state(field, list, rows);
  update_totals(field);
  return is_form;
}

/** Totals of the record depend on its rows. If no on-change request updates them, read the record again. */
export function update_totals(field: One2ManyField) {
  const holder = field.current_record;
  if (holder && known_to_server(holder.id) && !holder.screen.needs_server_on_change(field.name))
    in_background(holder.reload_values({ keep_changes: true }));
  field._notify_parent_on_change();
}

/** Call this after a deletion. Stored rows are deleted on the server at once, so they leave nothing to save. */
function update_unsaved_state(field: One2ManyField, { data, data_origin }: Screen, gone: readonly Record[]) {
  if (data_origin === 'none') return data.setChanged(true);
  const holder = field.current_record;
  const stored = holder && holder.get_value(field.name);
  const ids = Array.isArray(stored) ? stored.filter(id => !gone.some(row => row.id === id)) : [];
  if (holder && Array.isArray(stored)) holder.store({ [field.name]: ids });
  const were_new = gone.filter(({ id }) => !saved_somewhere(id));
  if (are_waiting(field, were_new)) return data.setChanged(true);
  if (!data._changed) return;
  const is_edited = data.records.some(row => !saved_somewhere(row.id) || has_changes(row));
  // The server may have proposed to remove some rows, which still has to be saved.
  const lacks_row = ids.some(id => !data.records.some(row => row.id === id));
  data.setChanged(is_edited || lacks_row);
}

export function return_to_list(field: One2ManyField) {
  if (field.inline_form_screen) remove_screen(field.inline_form_screen);
  field.inline_form_screen = false;
  for (const modal of field.list_screen?.current_modals ?? []) remove_screen(modal);
  field.list_active_record = false;
  field.unconfirmed = undefined;
}

/** Opens a view of the group in place of the list. Returns false if the normal navigation should do it. */
export function open_member_inline(
  field: One2ManyField,
  view_id: ViewId,
  rows: readonly Record[],
): Screen | boolean {
  const group = field.list_screen?.view_group_info;
  if (!group) return false;
  const member = field.list_screen!._member(view_id);
  if (member?.type !== 'form') {
    if (!same_id(view_id, group.primary_view)) return false;
    field.return_to_list();
    return true;
  }
  return field.openMemberForm(rows.length === 1 ? rows[0] : undefined);
}
