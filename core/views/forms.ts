import { runInAction } from 'mobx';
import { is_record_dirty } from '../records/record/edits';
import type { Record } from '../records/record/record';
import { save_record } from '../records/record/save';
import type { StoredRow } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import type { ViewId } from '../screens/types';
import { remove_screen } from '../session/open-screens/screen-group';
import { is_id } from '../session/requests/reading';

/**
 * Makes the form's save button report the saved values to the view that opened the form, and then close the form. If
 * the save is refused, the form stays open and shows its errors.
 */
export function follow_form(
  form: Screen,
  on_saved: (values: StoredRow) => void,
  on_workflow_transition: (records: Record[]) => void,
): void {
  const save = async (record: Record | undefined, then?: (saved: Record) => void) => {
    if (!record) return false;
    form.set_processing(true);
    const saved = await save_record(record).finally(() => form.set_processing(false));
    if (!saved) return false;
    form.show_work([saved.record], { in_place: true });
    const button = form.default_save_action;
    if (button && button.show_success_message) button.showSuccessMessage();
    const { id, _values } = saved.record;
    const values = { ..._values, id };
    runInAction(() => {
      on_saved(values);
      then?.(saved.record);
    });
    return [values];
  };
  const save_and_close = ([record]: Record[]) =>
    save(record, saved => {
      // Edits that the user made during the save still have to be saved.
      if (!is_record_dirty(saved)) remove_screen(form);
    });
  form.save_in_place = save;
  const install = () => {
    const button = form.default_save_action;
    if (button) form.set_actions_map({ [button.name]: save_and_close, on_workflow_transition });
  };
  install();
  // The form may open before its actions are loaded.
  form.on_load_actions = install;
}

/** The view that a field of the record names, by its id or as a relation's pair of id and name. */
export function named_view(record: Record, field: string): ViewId | undefined {
  const value = record.get_value(field);
  const view: unknown = Array.isArray(value) ? value[0] : value;
  return is_id(view) ? view : undefined;
}
