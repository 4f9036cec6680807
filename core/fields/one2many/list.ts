import { runInAction } from 'mobx';
import { filled_domain } from '../../expr/domain/text';
import { find_value } from '../../expr/templates';
import { last_moment, next_moment } from '../../records/record/edits';
import { field_index, is_value } from '../../records/record/field-index';
import { id_of_row, is_unique_id } from '../../records/record/new-rows';
import type { OnChangeRequest } from '../../records/record/on-change';
import type { Record } from '../../records/record/record';
import { differing_values } from '../../records/record/values';
import {
  as_new,
  is_incomplete,
  local_rows,
  noted_changes,
  rows_left,
} from '../../records/record/waiting-rows';
import { known_to_server, saved_somewhere } from '../../records/record-ids';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import type { FieldDomain, ViewDefinition, ViewId } from '../../screens/types';
import { missing_in } from '../../session/connection/recovery';
import { add_screen } from '../../session/open-screens/add-screen';
import { is_object, same_id } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { is_id } from '../../session/requests/reading';
import { find_link, hide_link } from './link';
import { keep_edited_row } from './members';
import type { One2ManyField } from './one2many';

interface SetUpOptions {
  force?: boolean;
  callback?: (record: Record, screen: Screen) => unknown;
  always_callback?: boolean;
}

/** Builds the list for a record. Returns false if there is nothing to build, undefined while the view loads. */
export function initialize(
  field: One2ManyField,
  record: Record,
  options: SetUpOptions,
): Screen | false | undefined {
  const owner = field.parent;
  if (!owner || !record) return false;
  const is_same = field.is_bound_to(record);
  // A new record names the view of its list only once its defaults are there.
  const lacks_view = !!field.display_view_expr && !field.list_screen;
  if (is_same && !options.force && !lacks_view) {
    field.current_record = record;
    return false;
  }
  if (field.list_screen && (field.inline_form_screen || field.list_screen.current_modals.length)) {
    field.flush_open_form();
    field.return_to_list();
  }
  // When the list is rebuilt for the same record, it keeps its unsaved rows.
  const changed = field.list_screen?.data._changed ? field.get_value() : undefined;
  const unsaved = is_same ? changed : undefined;
  if (!is_same) detach(field, changed);
  field.current_record = record;

  const view = view_for(field, record, options);
  if (!view) return undefined;
  return embed(field, owner, record, view, unsaved, options);
}

/** Detaches the list from its record. Unsaved rows move into the values of that record. */
function detach(field: One2ManyField, changed: RecordValues[] | undefined) {
  const former = field.current_record;
  runInAction(() => {
    field.list_screen = undefined;
    if (changed && former && former.group && former.group.records.includes(former)) {
      former.set_value(field.name, changed);
    }
  });
}

/** Drops the list with all unsaved edits. The next record reads its rows again, even if it is the same one. */
export function release(field: One2ManyField) {
  field.return_to_list();
  field.list_screen = undefined;
  field.current_record = false;
}

/** The id of the view to embed, if the record names it. */
export function named_view({ display_view_expr: path }: One2ManyField, record: Record): ViewId | undefined {
  const id = path && find_value(record._values, path);
  return is_id(id) ? id : undefined;
}

/** The view to embed. If it must be loaded first, returns undefined, and `initialize` runs again afterwards. */
function view_for(field: One2ManyField, record: Record, options: SetUpOptions): ViewDefinition | undefined {
  if (!field.display_view_expr) return field.view;
  const id = named_view(field, record);
  if (!id) return undefined;
  const { connection } = field.parent!;
  const known = connection.getFullDefinitionById(id);
  if (known) return { ...known, custom_id: `o2m_${field.original_id}` };
  const is_wanted = () => field.current_record === record;
  const build = () => is_wanted() && initialize(field, record, { ...options, force: true });
  connection.ensureRouteDefinition(id).then(
    definition => definition && build(),
    () => connection.recovery.read_later(missing_in(field.parent!, 'list', build, field)),
  );
  return undefined;
}

function embed(
  field: One2ManyField,
  owner: Screen,
  record: Record,
  view: ViewDefinition,
  unsaved: RecordValues[] | undefined,
  { force, callback, always_callback }: SetUpOptions,
): Screen | false {
  const value = rows_left(owner, record.get_value(field.name));
  const rows = unsaved ?? local_rows(value);
  // New rows that wait on this device are missing in the server's value.
  const waits = !!view.model && !!owner.connection.db_handler?.pending.new_copies(view.model).size;
  const has_rows = Array.isArray(value) && (waits || value.some(entry => !is_object(entry)));
  const searches = !rows.length && (!value || (has_rows && !callback)) && !is_of_new_record(field, record);
  if (force) owner.field_childs.removeScreen(view.id);

  const on_initialized = (screen: Screen) => {
    if (rows.length) {
      runInAction(() => {
        for (const row of rows) add_row(field, row);
        // The list holds these rows now. A copy in the record would bring back rows that the user discards.
        if (rows !== unsaved) record.discard_field_edit(field.name, undefined);
        // In the form of a row, that row still holds them. Opening the form is no edit, so the list starts unchanged.
        if (rows !== unsaved && owner.field_instance) screen.data.setChanged(false);
      });
    }
    // Rows that the server proposed while no screen showed the list. No save deletes the stored ones beside them.
    const are_proposed = known_to_server(record.id) && rows.some(row => !noted_changes(row));
    if (are_proposed || is_incomplete(value))
      in_background(screen.do_search({ ...field.get_domain(record) }, false, { unasked: true }));
    if (value || always_callback) callback?.(record, screen);
  };
  const screen = add_screen(owner.field_childs, as_lines(field, record, view), {
    search: { current_search: [] },
    set_active: false,
    modal: true,
    parent: owner,
    initialize_data: searches,
    initialize_callback: on_initialized,
    type_override: field.presentation_type_for(view),
  });
  if (!screen) {
    // The view is not available on this device yet, so try again later.
    const options = { force: true, callback, always_callback };
    const build = () => !field.list_screen && field.is_bound_to(record) && initialize(field, record, options);
    owner.connection.recovery.read_later(missing_in(owner, 'list', build, field));
    return false;
  }
  runInAction(() => {
    screen.parent = owner;
    screen.auto_save = false;
    screen.row_fields = field.row_fields;
    screen.set_title(field.description);
    field.list_screen = screen;
    install_member_forms(field, screen);
    screen.set_field_instance(field);
    if (owner.type === 'report_editor') {
      field.readonly = true;
      screen.editor = false;
    } else if (screen.editor && owner.editor) {
      screen.editor.main_editor = owner.editor;
    }
  });
  hide_link(field, screen);
  return screen;
}

/**
 * An editable list has no pages and no filters, because totals and saves need all lines of the record. A list with
 * `start_empty` waits for a search, but the search by its record is one already.
 */
function as_lines(field: One2ManyField, record: Record, view: ViewDefinition): ViewDefinition {
  const start_empty = view.start_empty && !field.get_domain(record).current_search?.length;
  const is_readonly = [view, field, field.parent!.view].some(({ readonly }) => readonly);
  return { ...view, start_empty, ...(!is_readonly && { pagination_enabled: false, filterable: false }) };
}

/**
 * Whether the list would search by the id of an unsaved record. That search finds nothing, and its empty answer
 * could replace rows that the user has typed.
 */
function is_of_new_record(field: One2ManyField, record: Record): boolean {
  if (saved_somewhere(record.id)) return false;
  return typeof field.domain === 'string' && /\{id\}/.test(field.domain);
}

function install_member_forms(field: One2ManyField, screen: Screen) {
  if (!field.view_form) return;
  if (field.new_record_button && field.allows_new_rows) {
    screen.set_add_record_button({ ...field.new_record_button, execute: () => field.openMemberForm() });
  }
  const open = field.record_form_action?.name;
  screen.set_actions_map(open ? { [open]: ([row]: Record[]) => field.openMemberForm(row) } : {});
}

const presentation_types = new Map([
  ['spreadsheet', 'spreadsheet'],
  ['list_form', 'list'],
]);

export const is_list = ({ type }: ViewDefinition) => type === 'list' || type === 'spreadsheet';

export function presentation_type_for(field: One2ManyField, view: ViewDefinition): string | false {
  const wanted = presentation_types.get(String(field.o2m_mode));
  return (is_list(view) && wanted !== view.type && wanted) || false;
}

/** The search that limits the list to the rows of a record. The list adds it to all its searches. */
export function get_domain(field: One2ManyField, record: Record | false): FieldDomain {
  if (typeof field.domain !== 'string') return { current_search: field.domain };
  if (!record) return { current_search: [] };
  const model = (record.group && record.group.model) || record.screen.model;
  const selected = field.parent?.parent_selected_records ?? [];
  const values = { ...record._values, _model: model };
  return { current_search: filled_domain(values, field.domain, undefined, [...selected]) };
}

/** Reads the rows again after the record was saved or reloaded. With `unasked`, unsaved edits stay. */
export async function reload(field: One2ManyField, record: Record, unasked: boolean): Promise<void> {
  const screen = field.list_screen;
  if (!screen) return;
  field.current_record = record;
  const rows = local_rows(record.get_value(field.name));
  if (rows.length) {
    field.set_value(rows, record);
    return;
  }
  if (is_of_new_record(field, record)) return;
  const domain = field.get_domain(record);
  if (screen.start_empty && !domain.current_search?.length) return;
  await keep_edited_row(field, () => screen.do_search({ ...domain }, false, { _keep_page: true, unasked }));
}

/**
 * If the list shows a stored row that its record doesn't name, a colleague has added the row after the record was read. Reads
 * the record again, because its totals lack the row. Only once for each search, as some servers never name all rows.
 */
export function read_older_record(field: One2ManyField, asked_at: number) {
  const { current_record: record, name } = field;
  // The form of a row gets its values from the list around it.
  if (!record || record.screen.field_instance || (record.work.asked_at ?? 0) > asked_at) return;
  const named = record.get_value(name);
  if (!Array.isArray(named)) return;
  const ids = new Set(named.map(row => String(is_object(row) ? row.id : row)));
  const is_new = ({ id, grouped_by }: Record) => known_to_server(id) && !grouped_by && !ids.has(String(id));
  if (field.getRecords().some(is_new)) in_background(record.reload_values({ keep_changes: true }));
}

/**
 * Rows from a script, which may have copied them with their ids, from another record or within the list. Copies are new
 * rows: with the same id, a save would take the row away from the other record, or store only one of both.
 */
export function rows_to_add(
  field: One2ManyField,
  rows: readonly RecordValues[],
  { holder = field.current_record, in_place = false }: { holder?: Record | false; in_place?: boolean } = {},
): RecordValues[] {
  const listed = new Set<unknown>(field.is_bound_to(holder) ? field.getRecords().map(({ id }) => id) : []);
  const taken = new Set(in_place ? [] : listed);
  const link = field.list_screen && find_link(field, field.list_screen)?.name;
  return rows.map(row => {
    const id = field.parent ? id_of_row(field.parent, row.id) : row.id;
    const is_own =
      listed.has(id) || !saved_somewhere(id) || !holder || !is_of_other(holder, link && row[link]);
    const keeps_id = is_own && !taken.has(id);
    taken.add(id);
    if (!id || keeps_id) return row;
    const { id: _, ...copy } = row;
    return copy;
  });
}

/** `link` is the value in a stored row that names its record, if the list has such a field. */
function is_of_other({ id }: Record, link: unknown): boolean {
  const named = String(link ?? '').replace(/.*,/, '');
  return !saved_somewhere(id) || (known_to_server(named) && !same_id(named, id));
}

/** Until the user edits a record, the rows that the server fills in are no unsaved work. */
const is_untouched = ({ current_record: holder }: One2ManyField) => !!holder && !holder.work.edits.position;

/** `is_typed` is false for rows that come from the server. */
export function add_row(
  field: One2ManyField,
  given: RecordValues,
  { index, is_typed = !!noted_changes(given) }: { index?: number; is_typed?: boolean } = {},
): Record {
  const screen = field.list_screen!;
  const has_id = is_unique_id(given.id);
  const values = has_id
    ? { ...given, id: id_of_row(screen, given.id) }
    : as_new({ ...given, id: undefined }, name => field_index(screen).by_name.get(name)?.type);
  if (screen.data_origin === 'none' && Number(values.id) < 0) delete values.id;
  const row = screen.data.addRecord({ values, index });
  const noted = has_id ? noted_changes(given) : undefined;
  // The row may have fields that only its form knows, and the form may not be open yet. These count as changed, too.
  const names = noted ?? Object.keys(given).filter(name => row.isField(name) || is_value(name));
  if (is_typed || !is_untouched(field)) {
    row.set_changed(names, true);
  } else {
    row.work.edits.note_answer(names, next_moment());
    row.mark_changed(names);
  }
  screen.data.setChanged(true);
  return row;
}

export function take_rows(
  field: One2ManyField,
  rows: readonly RecordValues[],
  { sent, asked, edit = last_moment() }: OnChangeRequest,
) {
  const { data, data_origin } = field.list_screen!;
  const id_of = ({ id }: RecordValues) => id_of_row(field.list_screen!, id);
  const known = new Map<unknown, Record>(data.records.map(row => [row.id, row]));
  const were_sent = new Set(local_rows(sent?.[field.name]).map(id_of));
  const records = rows.flatMap(({ id, ...values }) => {
    const row = id && known.get(id_of({ id }));
    // A row that the server was told of was deleted since.
    if (!row) return id && were_sent.has(id_of({ id })) ? [] : add_row(field, { id, ...values });
    const newer = row.work.edits.without_later(differing_values(row, values), edit);
    const names = Object.keys(newer);
    if (names.length) {
      if (is_untouched(field)) row.take_values(newer, edit);
      else row.set_values(newer);
      row.work.edits.note_answer(names, edit, asked);
    }
    return row;
  });
  const proposed = new Set(records);
  // No save deletes stored rows, so they stay in sight even if the server proposes others in their place.
  const is_stored = ({ id }: Record) => data_origin !== 'none' && saved_somewhere(id);
  // The server didn't know the rows that were added after the request was sent.
  const is_later = ({ id }: Record) => !!sent && !were_sent.has(id);
  const others = data.records.filter(row => !proposed.has(row) && (is_stored(row) || is_later(row)));
  // Stored rows come first, as after a save. If the save moved them, a second press could hit another row.
  const fresh = [...proposed, ...others].filter(row => !is_stored(row));
  data.records = [...data.records.filter(is_stored), ...fresh];
  data.setChanged(true);
  // The answer's totals lack the other rows.
  if (others.length && !asked?.includes(field.name)) field._notify_parent_on_change(edit);
}

const computed_types = ['lookup', 'formula'];

export function clean_values(
  field: One2ManyField,
  values: RecordValues,
  keep_computed: boolean,
): RecordValues {
  const { by_name } = field_index(field.list_screen ?? {});
  return Object.fromEntries(
    Object.entries(values).filter(([name, value]) => {
      if (name === 'id') return Number(value) > 0;
      if (name.endsWith('.')) return true;
      const type = by_name.get(name)?.type;
      return type !== undefined && (keep_computed || !computed_types.includes(type));
    }),
  );
}
