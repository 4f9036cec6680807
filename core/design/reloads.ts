import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { succeeded } from '../session/requests/answers';

/** Runs the form's own save action. Edition forms map "save" to a callback, which this bypasses. */
export async function save_form(form: Screen, records: readonly Record[]): Promise<Record[] | false> {
  const saved = await form.default_save_action?.execute(records, false, false, true);
  return Array.isArray(saved) && succeeded(saved) && saved;
}

const read_fields_anew = (screen: Screen) => screen.loadFields({}, {}, true, { reset_cache: true });

/** Reloads the view even if the save failed: when only the answer was lost, the view has changed. */
export async function save_and_reload(
  records: readonly Record[],
  form: Screen,
  target: Screen,
  reload_fields: boolean,
): Promise<boolean> {
  const saved = await save_form(form, records);
  if (reload_fields) await read_fields_anew(target);
  await target.reinitialize({ bypassFieldsCache: true });
  return !!saved;
}

export async function save_and_reload_fields(record: Record, form: Screen, target: Screen): Promise<boolean> {
  const saved = await save_form(form, [record]);
  await read_fields_anew(target);
  target.reinitialize_field_childs();
  return !!saved;
}
