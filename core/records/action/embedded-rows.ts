import { runInAction } from 'mobx';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Screen } from '../../screens/screen/screen';
import { in_background } from '../../session/background';
import { is_record_dirty } from '../record/edits';
import { is_one2many } from '../record/field-index';
import type { Record } from '../record/record';
import { name_record, note_saved } from '../record/replacing';
import { saved_somewhere } from '../record-ids';
import type { RecordId } from '../types';
import { validate_records } from './steps';

/** The list field whose rows a screen shows, either as a list or in the form of one row. */
export function list_around({ field_instance: field, parent }: Screen): One2ManyField | undefined {
  return field && is_one2many(field) && parent && !field.is_grouped_view ? field : undefined;
}

/** Saves rows of a list with their parent, as new ones can't be stored alone. Returns them, or false if refused. */
export async function save_with_parent(
  screen: Screen,
  given: readonly Record[],
): Promise<readonly Record[] | false> {
  const field = list_around(screen);
  if (field && screen !== field.list_screen) return save_form_row(screen, field, given);
  const known = new Set(screen.data.records.map(({ id }) => id));
  if (!(await screen.save_parent_before_action())) return false;
  return saved_rows(screen, given, known);
}

async function save_form_row(
  screen: Screen,
  field: One2ManyField,
  given: readonly Record[],
): Promise<readonly Record[] | false> {
  const [record] = given;
  if (!record) return given;
  if (!saved_somewhere(record.id) || is_record_dirty(record)) {
    if (!validate_records(given)) return false;
    field.take_open_form(record);
    record.note_sent();
  }
  if (!(await screen.save_parent_before_action())) return false;
  const row = field.list_active_record;
  if (!row || !saved_somewhere(row.id)) return false;
  runInAction(() => {
    name_record(record, row.id);
    note_saved(record);
  });
  return given;
}

/** A method may have changed a row, so its list is read again, too. */
export function reload_list_around(screen: Screen) {
  const record = screen.parent && screen.parent.active_record;
  if (record) in_background(list_around(screen)?.reload(record));
}

/**
 * Finds the rows that were created with their parent. Only the list tells their ids, so it is read again. The server
 * creates rows in the order of the list.
 */
async function saved_rows(
  screen: Screen,
  given: readonly Record[],
  known: Set<RecordId>,
): Promise<readonly Record[] | false> {
  const field = screen.field_instance;
  const parent = screen.parent && screen.parent.active_record;
  const created = screen.data.records.filter(record => !saved_somewhere(record.id));
  const wanted = given.filter(record => created.includes(record));
  if (!wanted.length || !field || !parent || !saved_somewhere(parent.id)) return given;
  if (is_one2many(field) && field.is_grouped_view) return given;
  await field.reload(parent);
  const list = field.screen || screen;
  const fresh = list.data.records
    .filter(record => saved_somewhere(record.id) && !known.has(record.id))
    .sort((one, other) => one.id - other.id);
  // A colleague has added rows, too, so nobody can tell which are the new ones. The user can select them again.
  if (fresh.length !== created.length) return false;
  return given.map(record => (created.includes(record) ? fresh[created.indexOf(record)] : record));
}
