import { read_apart } from '../../records/group/apart';
import { field_of } from '../../records/record/edits';
import type { Record as DataRecord } from '../../records/record/record';
import { shown_record } from '../../records/record/replacing';
import { names_to_save } from '../../records/record/values';
import { saved_somewhere } from '../../records/record-ids';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import { Failure } from '../../session/failures';
import { is_kept } from '../../session/in-sight';
import { copy_mark, mark_copy } from '../../session/offline/unread';
import { createField } from '../create-field';
import type { One2ManyField } from './one2many';

/** The form of a row may ask more than the list has columns for. The rows hold that, too, as the list is what is saved. */

export function keep_row_fields(field: One2ManyField, form: Screen) {
  const { list_screen: list } = field;
  if (!list) return;
  const columns = new Set(list.field_names);
  const more = form.fields.filter(each => each.selectable_in_config && !columns.has(each.name));
  field.row_fields = more.map(({ attributes }) =>
    createField({ ...attributes, on_change: false, external_label: false }, list),
  );
  list.row_fields = field.row_fields;
}

/** Reads what the list has no column for before it shows a stored row in its form. */
export async function show_row(field: One2ManyField, form: Screen, row: DataRecord) {
  const is_latest = field.row_reads();
  if (!field.row_fields.length || !saved_somewhere(row.id)) return field._load_record_into_form(form, row);
  const former = form.active_record;
  const position = former && former.work.edits.position;
  const read = await read_apart(form.data, [['id', '=', row.id]]);
  // On a slow line people type into the row that they are about to leave: it stays then.
  const is_typed_in = former && former.work.edits.position !== position;
  if (!is_latest() || !is_kept(form) || is_typed_in) return;
  const columns = new Set(field.list_screen?.field_names);
  const rest = read instanceof Failure ? mark_copy({}, columns) : read;
  field._load_record_into_form(form, shown_record(row), rest);
}

/** The values of a row for its form. Of `rest`, which the server has just told, what was typed since is newer. */
export function values_in_form(field: One2ManyField, row: DataRecord, rest: RecordValues = {}): RecordValues {
  const names = new Set(field.row_fields.map(({ name }) => name));
  for (const name of names_to_save(row)) names.delete(name);
  const read = Object.entries(rest).filter(([name]) => names.has(field_of(name)));
  const values = {
    ...field.cleanValues(row.get_all_values(), true),
    ...Object.fromEntries(read),
    id: row.id,
  };
  copy_mark(rest, values);
  return values;
}
