import { compareStructural } from 'mobx';
import { at_most } from '../../expr/common/at-most';
import { compile_script } from '../../expr/scripts';
import { BinaryValue } from '../../records/holders/binary-value';
import { until_it_saves } from '../../records/record/before-save';
import { last_moment } from '../../records/record/edits';
import { empty_outdated } from '../../records/record/on-change';
import type { Record } from '../../records/record/record';
import { latest_record } from '../../records/record/replacing';
import type { ChangeScript, Field } from './field';

export function error_snack(field: Field, message: string, timeout = 5000) {
  field.layout_screen?.notifications?.addSnack({ message, level: 'error', timeout });
}

/** Compiles the definition's on-change script, which gets the new value and the record after each change. */
export function compile_change_script(field: Field, text: string) {
  const script = compile_script(text, ['{ value, record }']);
  const run: ChangeScript = (change, edit) => script.run_as({ edit }, change);
  field.on_change = Object.assign(run, { ready: script.check });
  script.check().catch(error => {
    if (!(error instanceof SyntaxError)) return;
    field.on_change = false;
    error_snack(field, `A problem ocurred with on_change method for field: ${field.description}`);
  });
}

type Changed = Parameters<ChangeScript>[0]['record'];

const is_one = (changed: Changed): changed is Record => !!changed && !Array.isArray(changed);

/** Milliseconds until saves stop waiting for a script, which may itself wait for the user or for the save. */
const longest_wait = 3000;

export async function run_script(field: Field, value: unknown, record: Changed): Promise<void> {
  const { on_change } = field;
  if (!on_change) return;
  const edit = is_one(record) ? record.work.edits.edit_of(field.name, last_moment()) : last_moment();
  const tell = (error: unknown) => {
    // A script with a syntax error was switched off and reported when it was compiled.
    if (!field.on_change) return;
    const reason = `${field.name}  =>  ${error}`;
    error_snack(field, `A problem ocurred with the custom on_change method of the field: ${reason}`);
  };
  try {
    if (on_change.ready) await on_change.ready();
    // A save may have replaced the record object while the script engine was loading.
    const changed = is_one(record) ? latest_record(record) : record;
    const script = Promise.resolve(on_change({ value, record: changed }, edit)).catch(tell);
    await until_it_saves(edit, at_most(longest_wait, script));
  } catch (error) {
    tell(error);
  }
}

/** Starts the on-change script and the on-change request of an edit, without waiting for them. */
export function custom_on_change(
  field: Field,
  { value, record }: { value: unknown; record: Record | undefined },
): void {
  if (!record || record.is_scratch) return;
  const edit = record.work.edits.edit_of(field.name, last_moment());
  const done = follow_up(field, value, record, edit);
  if (field.on_change) record.note_coming('scripts', done);
}

/**
 * Takes a value that the user has chosen, and starts what follows from it. `told` is what a script gets, if that isn't
 * the field's value. Typed text is set at each key press, and followed up only when the user leaves the field.
 */
export function choose(field: Field, value: unknown, record: Record, told?: unknown): void {
  const former = record.get_value(field.name);
  field.set_value(value, record);
  const chosen = record.get_value(field.name);
  // After the same choice, another answer of the server would replace what was typed since the first one.
  if (!(chosen instanceof BinaryValue) && compareStructural(chosen ?? null, former ?? null))
    record.ask_again();
  else field.custom_on_change({ value: told || field.get_value(record), record });
}

/** Returns false when the on-change request has failed. */
async function follow_up(field: Field, value: unknown, edited: Record, edit: number): Promise<unknown> {
  if (field.on_change) await run_script(field, value, edited);
  const { screen } = field;
  if (!screen) return true;
  const record = latest_record(edited);
  let answer: unknown = true;
  // Ask the server after the script has run, so that it sees the script's changes. Don't ask what follows from these: a
  // script may set a product with its agreed price, and the answer would bring the list price.
  if (screen.needs_server_on_change(field.name)) {
    try {
      answer = await record.server_on_change([field.name]);
    } catch (error) {
      console.warn(`On-change request of field ${field.name} failed:`, String(error));
      return false;
    }
  } else empty_outdated(record, new Map([[field.name, edit]]));
  const shown = latest_record(record);
  const checked = Promise.all(shown.screen.fields.map(each => each.unlink_former(shown)));
  // A save doesn't wait for this whole function: another edit may replace its question, whose answer then never counts.
  shown.note_coming('scripts', checked);
  await checked;
  const embedding = screen.field_instance;
  if (embedding && embedding !== field && '_notify_parent_on_change' in embedding)
    embedding._notify_parent_on_change(edit);
  return answer;
}
