/*
 * Adds fields to a computed view's preview and removes them, starting from the keys and fields
 * that a run has reported. Adding opens a field form, waits for its record, fills in name and
 * description, and saves it through the preview's editor. Both operations then reload the preview
 * and drop the settled entry from the contract, but only if the same preview is still shown.
 */
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import { log, message_of } from '../tasks';
import type { ComputedViewEditorScreen } from './computed-view-editor';

/**
 * In milliseconds. With steps of 40 this allows 4000 / 40 = 100 waits, and the record is looked
 * for once more after the last.
 */
const patience = 4000;
const step = 40;

/** Waits for a form's record, which loads after the form. Returns null if it takes too long. */
export async function edition_record(form: Screen): Promise<Record | null> {
  for (let waited = 0; ; waited += step) {
    const record = form.active_record;
    if (record && typeof record.set_value === 'function') return record;
    // Tested after the look at the record, so a record that appears during the last wait is still
    // found.
    if (waited >= patience) return null;
    await new Promise(resolve => setTimeout(resolve, step));
  }
}

/** Turns "total_amount" into "Total Amount". */
export const title_of = (key: string) =>
  key
    .split('_')
    .map(part => part.slice(0, 1).toUpperCase() + part.slice(1))
    .join(' ');

/** Adds a field that shows one key of the function's rows, and saves it. */
export async function add_for_key(
  editor: ComputedViewEditorScreen,
  preview: Screen | null,
  key: string,
  type = 'char',
): Promise<boolean> {
  const fail = (message: string) => {
    editor._notify(message, 'error');
    return false;
  };
  if (!preview?.editor || !key) return fail('Open the preview before adding fields.');
  try {
    // A missing type has become "char" by default already. This also covers an empty one.
    const made = preview.editor.buildContractFieldScreen({ field_type: type || 'char', host: preview });
    const { field_screen: form, new_field: field } = made ?? {};
    if (!form || !field) return fail(`No field form for type "${type}" — add the field from the palette.`);
    const record = await editor._awaitEditionRecord(form);
    if (!record) return fail(`The field form for "${key}" did not open in time.`);
    // The field finds its value in the function's rows by this name, so it must equal the key
    // exactly.
    record.set_value('name', key);
    record.set_value('description', title_of(key));
    const saved = await preview.editor.saveContractField(field);
    if (!saved) return false;
    // If another preview has replaced this one, the contract may belong to another view and must
    // not be trimmed.
    if (editor.previewScreen === preview) {
      await editor.refreshPreview({ fields: true });
      editor._dropKeyFromContract(key);
    }
    return saved;
  } catch (error) {
    log('addFieldForKey')(error);
    return fail(`Could not add "${key}": ${message_of(error)}`);
  }
}

export async function remove(editor: ComputedViewEditorScreen, name: string): Promise<boolean> {
  const { previewScreen: preview } = editor;
  // An empty name or a closed preview gives no field, and the result is false.
  const field = name && preview?.get_field_by_name(name);
  if (!field || !(await field.delete_field())) return false;
  if (editor.previewScreen === preview) {
    await editor.refreshPreview({ fields: true });
    // Only an entry for a field without a key is dropped. The rest of the contract stands until
    // the next run.
    editor.change_contract('fields_without_key', entry => entry.field !== name);
  }
  return true;
}
