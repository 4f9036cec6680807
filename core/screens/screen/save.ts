import { save_with_screen } from '../../records/action/steps';
import { before_save } from '../../records/record/before-save';
import { has_changes, is_record_dirty } from '../../records/record/edits';
import { is_one2many } from '../../records/record/field-index';
import { succeeded } from '../../session/requests/answers';
import type { SaveOptions } from '../types';
import type { Screen } from './screen';

/** Whether the active record, its embedded lists or the drafts of an editor have unsaved changes. */
export function has_pending_changes({ active_record, has_drafts }: Screen): boolean {
  return has_drafts || (!!active_record && is_record_dirty(active_record));
}

export async function save_active_record(
  screen: Screen,
  { with_childs = false }: SaveOptions,
): Promise<unknown> {
  const record = screen.active_record;
  if (!record || !(with_childs ? is_record_dirty(record) : has_changes(record))) return true;
  return screen.default_save_action ? save_with_screen(screen, [record]) : refuse_without_action(screen);
}

/** Saves the record and leaves its form open. The form of a row writes into its list instead of the server. */
async function save_and_stay(screen: Screen): Promise<unknown> {
  const { active_record: record, field_instance, save_in_place } = screen;
  if (record && save_in_place && screen.default_save_action)
    return !is_record_dirty(record) || save_in_place(record);
  if (!record || !field_instance || !is_one2many(field_instance))
    return screen.save_active_record({ with_childs: true });
  if ((await before_save(record)) === false) return false;
  return record.validate() && field_instance.confirmForm([record], screen.id);
}

export async function save_before_reload(screen: Screen): Promise<boolean> {
  if (screen.single_record || screen.has_drafts) return succeeded(await save_and_stay(screen));
  const changed = screen.loaded_records.filter(is_record_dirty);
  if (!changed.length) return true;
  if (!screen.default_save_action) return refuse_without_action(screen);
  return succeeded(await save_with_screen(screen, changed));
}

/** An action on embedded rows needs them on the server. They are saved with their record. */
export async function save_parent_before_action({ field_instance, parent }: Screen): Promise<boolean> {
  if (!field_instance || !parent || !parent.active_record) return true;
  // After a row was deleted, the record has nothing to save until the server has answered with the new total.
  if (!parent.has_pending_changes() && (await before_save(parent.active_record)) === false) return false;
  if (!parent.active_record || !parent.has_pending_changes()) return true;
  const save = parent.default_save_action;
  return save
    ? succeeded(await save.executeCreateUpdate([parent.active_record]))
    : refuse_without_action(parent);
}

export function refuse_without_action(screen: Screen): false {
  screen.notifications?.addSnack({ message: 'No default save action defined', level: 'error' });
  return false;
}
