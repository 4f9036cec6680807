import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { succeeded } from '../session/answers';

/** The server's own save, not the callback that has taken its place in an edition form. */
export async function save_form(form: Screen, records: readonly Record[]): Promise<Record[] | false> {
  const saved = await form.default_save_action?.execute(records, false, false, true);
  return Array.isArray(saved) && succeeded(saved) && saved;
}

const read_fields_anew = (screen: Screen) => screen.loadFields({}, {}, true, { reset_cache: true });

/** Also after a failure: an answer that got lost may have changed the view. */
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
