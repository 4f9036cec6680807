/*
 * Lets a user pick, edit, create and unlink the records that a relation field points to. Opening a
 * picker adds a modal child screen, attaches the hooks, then loads the rows. The hooks hand the
 * chosen rows back to the field, and `confirm` turns such rows into ids and writes them to the
 * record. The dialogs for editing and creating share `on_saved`, which wraps the save action of
 * the dialog.
 */
import type { Record } from '../records/record/record';
import { shown_record } from '../records/record/replacing';
import type { Screen } from '../screens/screen/screen';
import type { SpreadsheetScreen } from '../screens/spreadsheet';
import { add_screen } from '../session/open-screens/add-screen';
import { remove_screen } from '../session/open-screens/screen-group';
import { same_id, succeeded } from '../session/requests/answers';
import { open_link } from './field/editing';
import type { Many2OneField } from './many2one';
import { related_row } from './related';

/** Whether the user can select rows on this screen. */
export const has_selection = (screen: Screen): screen is SpreadsheetScreen =>
  'add_selected_records' in screen;

/** Callbacks for the host's picker dialog. */
export interface PickerHooks {
  confirm_label: string;
  /**
   * Without `rows`, `confirm` falls back to the rows selected in the picker.
   */
  on_confirm(rows?: readonly Record[]): void;
  on_row_activate(row: Record): void;
  on_new: (() => Promise<Screen | false>) | false;
  new_label: string;
}

/** Makes the screen's save action close the dialog, then calls `handle` with the saved record. */
function on_saved(screen: Screen, handle: (saved: Record | undefined) => unknown) {
  // The save action is looked up when the screen calls this hook, because it may not exist yet
  // when the dialog opens.
  screen.on_load_actions = () => {
    const save = screen.default_save_action;
    if (!save) return;
    save.post_action = 'close_dialog';
    screen.set_actions_map({
      [save.name]: async (records: Record[]) => {
        const answer = await save.execute(records, false, false, true);
        // `handle` gets undefined after a failed save or an empty answer. It is awaited, so
        // whoever ran the save sees its effects.
        await handle(succeeded(answer) && Array.isArray(answer) ? answer[0] : undefined);
        return answer;
      },
    });
  };
}

export async function edit_record(field: Many2OneField, given: Record | false): Promise<void> {
  const record = given || field.layout_screen?.active_record;
  const value = record && record.get_value(field.name);
  const screen = await open_link(
    field,
    field.edition_view,
    record ? [record] : [],
    value ? [['id', '=', value]] : [],
  );
  if (!screen || !record) return;
  // A readonly link is shown without the save hook, so nothing can be written back to `record`.
  if (field.is_readonly(record)) {
    screen.set_readonly(true);
    return;
  }
  on_saved(screen, async saved => {
    if (!saved) return;
    // A save or reload may have replaced the record object meanwhile.
    const holder = shown_record(record);
    // Saving the same target must not mark the holder as edited. Only its name may differ, and
    // `extend_value` takes care of that.
    if (!same_id(saved.id, value)) holder.set_value(field.name, saved.id);
    await field.extend_value(holder);
  });
}

/** A failure needs no handling here, because the list itself shows it. */
const load = (picker: Screen) => picker.data.loadData().catch(() => false);

/** Opens a dialog with the records that the user can link to. The host's picker calls the hooks in `_picker`. */
export async function open_search_view(
  field: Many2OneField,
  given: Record | false,
  add: boolean,
): Promise<Screen | false> {
  const screen = field.layout_screen!;
  const record = given || screen.active_record;
  if (!record) return false;
  if (!field.selection_view) {
    const message = `No selection view configured for ${field.description}`;
    screen.notifications.addSnack({ message, level: 'error' });
    return false;
  }
  const definition = await screen.connection.ensureRouteDefinition(field.selection_view);
  if (!definition) return false;
  // The picker loads nothing by itself here. Domain, search and hooks must be in place before
  // `load` asks for the rows.
  const picker = add_screen(screen.modal_childs, definition, {
    search: { current_search: [] },
    modal: true,
    parent: screen,
    initialize_data: false,
  });
  if (!picker) return false;
  picker.base_domain = field.domain || '';
  picker.base_domain_search = field._picker_key_search(record);
  if (has_selection(picker)) picker.single_selection = !field.is_multi_link;
  picker.current_search = [];
  picker._picker = {
    confirm_label: 'OK',
    // The record is looked up at the moment of confirming, since a save may replace its object
    // while the picker is open.
    on_confirm: rows => field._confirm_picker(shown_record(record), rows, picker, add),
    on_row_activate: row => {
      // With single selection, activating a row picks it and closes the dialog. Otherwise the row
      // joins the selection, which waits for `on_confirm`.
      if (!has_selection(picker) || picker.single_selection) {
        field._confirm_picker(shown_record(record), [row], picker, add);
        remove_screen(picker);
      } else if (!picker.selected_records.includes(row)) {
        picker.add_selected_records([row]);
      }
    },
    on_new: field.edition_view ? () => field._picker_create_new(record, picker) : false,
    new_label: '+ New',
  };
  await load(picker);
  // This must follow `load`, because the current ids are matched against loaded rows. When adding,
  // the present links are kept anyway, so nothing is preselected.
  if (!add) field._preselect_current(record, picker);
  return picker;
}

export function preselect_current(field: Many2OneField, record: Record, picker: Screen) {
  if (!has_selection(picker)) return;
  const current = field._current_value_ids(record);
  const rows = picker.data.records.filter(row => current.some(id => same_id(id, row.id)));
  if (rows.length) picker.set_selected_record(rows);
}

export function confirm(
  field: Many2OneField,
  record: Record,
  rows: readonly Record[] | undefined,
  picker: Screen,
  add: boolean,
) {
  // With present links 1 and 2, choosing rows 2 and 5 gives [1, 2, 5] if `add` is set, and [2, 5]
  // if not. A single link takes the last chosen row.
  const chosen = (rows ?? picker.selected_records ?? []).map(row => row.id);
  const kept = add ? field._current_value_ids(record) : [];
  const ids = field.is_multi_link
    ? [...kept, ...chosen.filter(id => !kept.some(other => same_id(other, id)))]
    : chosen.slice(-1);
  // Confirming the links that the record already has is not an edit, so no value is set and no
  // change is announced.
  if (field.is_linked(ids, record)) return record.ask_again();
  field.set_value(field.is_multi_link && ids.length ? ids : (ids[0] ?? null), record);
  field._picker_notify_change(record);
}

/** The id of a linked record, which may be given as an object or as the id itself. */
export const id_of = (target: unknown) => related_row(target)?.id ?? target;

/**
 * Gives a list for single and multiple links alike. An id of 0 stays in, as null and undefined
 * alone are dropped.
 */
function elements(field: Many2OneField, record: Record): unknown[] {
  const value = field.get_value(record);
  const list = Array.isArray(value) ? value : [value];
  return list.filter(target => target !== null && target !== undefined);
}

/** A linked record as shown by the host, with a button to remove it. */
export interface Chip {
  id: unknown;
  label: string;
}

/**
 * The label is the record name, else `name`, else the target itself. A bare 7 becomes "7", and an
 * object without any name shows its id.
 */
export function chips(field: Many2OneField, record: Record): Chip[] {
  return elements(field, record).map(target => {
    const id = id_of(target);
    const row = related_row(target);
    const label = (row && field.get_rec_name(row)) || row?.name || target;
    return { id, label: String(typeof label === 'object' ? id : label) };
  });
}

export function remove_value(field: Many2OneField, id: unknown, record: Record) {
  // Start from all ids. The user may not see the names of some records, and these must stay linked.
  const all = field.value_field ? elements(field, record).map(id_of) : field._current_value_ids(record);
  const ids = all.filter(other => !same_id(other, id));
  field.set_value(field.is_multi_link && ids.length ? ids : null, record);
  field._picker_notify_change(record);
}

export async function create_new(
  field: Many2OneField,
  record: Record,
  picker: Screen,
): Promise<Screen | false> {
  if (!field.edition_view) return false;
  const screen = await open_link(field, field.edition_view, [record]);
  if (!screen) return false;
  on_saved(screen, async saved => {
    remove_screen(screen);
    if (!saved) return;
    // The new row can be selected only once it is among the loaded ones. If the picker's filter
    // excludes it, the selection stays as it is.
    await load(picker);
    if (!has_selection(picker)) return;
    const row = picker.data.records.find(candidate => same_id(candidate.id, saved.id));
    if (!row) return;
    if (picker.single_selection) picker.set_selected_record([row]);
    else picker.add_selected_records([row]);
  });
  return screen;
}
