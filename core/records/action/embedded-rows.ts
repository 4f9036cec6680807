import { runInAction } from 'mobx';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Screen } from '../../screens/screen/screen';
import { before_save } from '../record/before-save';
import { is_record_dirty } from '../record/edits';
import { is_one2many } from '../record/field-index';
import { id_of_row } from '../record/new-rows';
import { tell_no_answer } from '../record/not-done';
import type { Record } from '../record/record';
import { name_record, note_saved, shown_record } from '../record/replacing';
import { find_sent_rows } from '../record/sent-lists';
import { saved_somewhere } from '../record-ids';
import { is_loaded } from '../same-record';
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
  const is_form = field && screen !== field.list_screen;
  const rows = is_form ? await rows_of_form(field, given) : given;
  if (!rows || !(await screen.save_parent_before_action())) return false;
  if (!field) return given;
  if (!(await find_sent_rows(rows))) {
    tell_no_answer(rows[0]);
    return false;
  }
  const saved = rows.map(shown_record);
  if (screen.data_origin !== 'none' && !saved.every(({ id }) => saved_somewhere(id))) return false;
  if (!is_form) return saved;
  runInAction(() => {
    for (const [at, record] of given.entries()) {
      name_record(record, saved[at].id);
      note_saved(record);
    }
  });
  return given;
}

/** The row that the form edits, with what was typed there. False if something is missing. */
async function rows_of_form(
  field: One2ManyField,
  [record]: readonly Record[],
): Promise<readonly Record[] | false> {
  if (!record) return [];
  if (!saved_somewhere(record.id) || is_record_dirty(record)) {
    // The price of a product that was just chosen may still be on its way.
    if ((await before_save(record)) === false || !is_loaded(record)) return false;
    // The user may have confirmed the form meanwhile. Then the list has its row, and the form must not add another.
    if (!field.open_screens.includes(record.screen)) {
      const row = field.list_screen?.data.get_record_by_id(id_of_row(record.screen, record.id));
      return row ? [row] : false;
    }
    if (!validate_records([record])) return false;
    field.take_open_form(record);
    record.note_sent();
    // The record around the list is saved with this row, so its totals must include it.
    field._notify_parent_on_change();
  }
  return field.list_active_record ? [field.list_active_record] : false;
}
