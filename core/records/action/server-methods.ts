import type { Screen } from '../../screens/screen/screen';
import { isRecord } from '../../session/answers';
import { in_background } from '../../session/background';
import { Failure } from '../../session/failures';
import { write } from '../../session/writing';
import type { Record } from '../record/record';
import { apply_refusal, replace_record } from './change-data';
import { list_around, reload_list_around, save_with_parent } from './embedded-rows';
import { is_outcome, look_for_outcome } from './lost-run';
import { validate_records } from './steps';

/** Saves the records, calls a method of their model and shows what it answers. False when a step is refused. */
export async function run_method(
  screen: Screen,
  method_name: string,
  given: readonly Record[],
): Promise<readonly Record[] | false> {
  screen.set_processing(true);
  try {
    const save = screen.default_save_action;
    const records = list_around(screen)
      ? await save_with_parent(screen, given)
      : save
        ? await save.executeCreateUpdate(given)
        : validate_records(given) && given;
    if (!records) return false;

    const body = { ids: records.map(({ id }) => id), method_name, view_id: screen.id };
    const path = `/actions/method/${encodeURIComponent(method_name)}`;
    for (const record of records) record.note_sent(!!save);
    const answer = await write(screen, 'POST', path, body, is_outcome, { if_lost: 'caller' });
    if (!answer) return false;
    if (answer instanceof Failure) {
      look_for_outcome(screen, answer);
      apply_refusal(records, answer);
      return false;
    }
    const replaced: Record[] = [];
    for (const [id, values] of Object.entries(answer as object)) {
      const record = records.find(candidate => String(candidate.id) === id);
      if (record && isRecord(values)) replaced.push(replace_record(screen, record, values));
    }
    in_background(screen.reload_field_childs());
    reload_list_around(screen);
    return replaced;
  } finally {
    screen.set_processing(false);
  }
}
