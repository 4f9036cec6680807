import { runInAction } from 'mobx';
import { at_most } from '../../expr/common/at-most';
import { shows_value } from '../../expr/field-types';
import { copy_mark, is_unread, mark_copy } from '../../offline/copies/unread';
import { read_apart } from '../../records/group/apart';
import { field_of } from '../../records/record/edits';
import type { Record } from '../../records/record/record';
import { shown_record } from '../../records/record/replacing';
import { begin_step } from '../../records/record/runs';
import { names_to_save, shown_lists } from '../../records/record/values';
import { note_incomplete } from '../../records/record/waiting-rows';
import type { RecordGroup } from '../../records/record-group';
import { saved_somewhere } from '../../records/record-ids';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import { missing_in } from '../../session/connection/recovery';
import { is_kept } from '../../session/open-screens/in-sight';
import { Failure } from '../../session/requests/failures';
import { createField } from '../create-field';
import type { FieldDefinition } from '../types';
import type { One2ManyField } from './one2many';

/**
 * The form of a row may have more fields than the list. The rows must hold these values too, because a save sends
 * the rows of the list.
 */

export function keep_row_fields(field: One2ManyField, form: Screen) {
  const { list_screen: list } = field;
  if (!list) return;
  field.form_names = new Set(form.fields.filter(({ visible }) => visible).map(({ name }) => name));
  const columns = new Set(list.field_names);
  const more = form.fields.filter(each => shows_value(each.type) && !columns.has(each.name));
  take_row_fields(
    field,
    more.map(({ attributes }) => attributes),
  );
}
/** `definitions` are those of the fields that only the form has. */
export function take_row_fields(field: One2ManyField, definitions: readonly FieldDefinition[]) {
  const { list_screen: list } = field;
  if (!list) return;
  field.row_fields = definitions.map(each =>
    createField({ ...each, on_change: false, external_label: false }, list),
  );
  list.row_fields = field.row_fields;
}

/** Milliseconds after which a form opens without the fields that the list doesn't have. */
const usual_wait = 700;

/**
 * Shows a row in its form. For a stored row, first reads the values that the list doesn't have, and whether a locked row
 * is still locked. If that takes long, the form shows what the list knows, and the rest once it is read.
 */
export async function show_row(field: One2ManyField, form: Screen, row: Record) {
  const is_latest = field.row_reads();
  const is_locked = row._readonly || !!row._context.readonly_fields;
  const lacks_values = field.row_fields.length > 0 || is_locked;
  const is_read = lacks_values && saved_somewhere(row.id) && form.data_origin !== 'none';
  const former = form.active_record;
  form.data.step = is_read && former ? begin_step() : undefined;
  if (!is_read) return field._load_record_into_form(form, row);
  const position = former && former.work.edits.position;
  let shown: Record | false = false;
  const read_rest = () => read_apart(form.data, [['id', '=', row.id]], { behind: true, again });
  const take_rest = (rest: RecordValues | undefined | Failure) => {
    if (rest && !(rest instanceof Failure) && shown && shown === form.active_record)
      fill_unread(field, shown, rest);
  };
  const again = missing_in(form, 'row', async () => take_rest(await read_rest()));

  const reading = read_rest();
  const read = await at_most(
    usual_wait,
    reading.then(answer => ({ answer })),
  );
  // The user may type into the current row while the next one is loading. Then keep the current row open.
  const is_typed_in = former && former.work.edits.position !== position;
  if (!is_latest()) return;
  form.data.step = undefined;
  if (!is_kept(form) || is_typed_in) return;
  const columns = new Set(field.list_screen?.field_names);
  const rest = !read || read.answer instanceof Failure ? mark_copy({}, columns) : read.answer;
  field._load_record_into_form(form, shown_record(row), rest);
  shown = form.active_record || false;
  if (read || !shown) return;
  const filled = reading.then(take_rest);
  // The server needs all values of the row to calculate others, such as its price.
  shown.note_coming('late', filled);
  await filled;
}

/** Fills in what a form could not show at first. */
function fill_unread(field: One2ManyField, record: Record, rest: RecordValues) {
  const unread = field.row_fields.filter(({ name }) => record.is_unread(name));
  const values = unread.flatMap(({ name }) => [
    [name, rest[name] ?? null],
    [`${name}.`, rest[`${name}.`]],
  ]);
  runInAction(() => {
    record.note_source(rest);
    record.store({ ...Object.fromEntries(values), ...latest_status(record, rest) });
    record.set_record_status();
  });
  // After a failed read, the server may have worked out values without these.
  const asked = Object.keys(record._changed).filter(name => record.screen.needs_server_on_change(name));
  if (asked.length) void record.server_on_change(asked, { silent: true });
}

/** What the server has locked in the row. `rest` is newer than the row, and omits this if nothing is locked. */
const latest_status = (row: Record, rest: RecordValues | undefined): RecordValues =>
  Object.fromEntries(
    ['record_status', 'record_context'].map(name => [
      name,
      rest && !is_unread(rest, name) ? rest[name] : row.get_value(name),
    ]),
  );

/** The values of a row for its form. Unsaved edits of the row are newer than `rest`, read just now. */
export function values_in_form(field: One2ManyField, row: Record, rest?: RecordValues): RecordValues {
  const names = new Set(field.row_fields.map(({ name }) => name));
  for (const name of names_to_save(row)) names.delete(name);
  const read = Object.entries(rest ?? {}).filter(([name]) => names.has(field_of(name)));
  const values = {
    ...field.cleanValues(row.get_all_values(), true),
    ...Object.fromEntries(read),
    ...latest_status(row, rest),
    id: row.id,
  };
  copy_mark(rest ?? {}, values);
  return values;
}

/** For each list in the form of a row: its count of changes when the row last took over its rows. */
const taken_at = new WeakMap<RecordGroup, number>();

const lists_in = (form_record: Record) =>
  shown_lists(form_record).flatMap(({ name, list_screen }) =>
    list_screen ? { name, list: list_screen.data } : [],
  );

/** Names of the lists in a form that have changed since the row last took over their rows. */
export function changed_lists(form_record: Record): string[] {
  const changed = form_record.get_changed_childs_records();
  return lists_in(form_record).flatMap(({ name, list }) =>
    Object.hasOwn(changed, name) && taken_at.get(list) !== list.changes ? name : [],
  );
}

/** All values of a form for its row. The row must also take over what was added to lists that are still being read. */
export function values_for_row(form_record: Record): RecordValues {
  // Asking for changed lists writes open forms of their rows into them. Do it first, or the values lack what was typed.
  form_record.get_changed_childs_records();
  const values = form_record.get_all_values();
  for (const { name, list } of lists_in(form_record)) {
    if (!list.lacks_rows || !list._changed) continue;
    const rows = list.records.map(row => row.get_all_values());
    note_incomplete(rows);
    values[name] = rows;
  }
  return values;
}

export function note_taken_lists(form_record: Record) {
  for (const { list } of lists_in(form_record)) taken_at.set(list, list.changes);
}
