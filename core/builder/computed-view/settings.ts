/*
 * Opens the settings form of a computed view and puts a save action of its own in place of the
 * form's default one. That action runs the default save, then brings the editor's record and the
 * preview up to date.
 */
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import { log } from '../tasks';
import type { ComputedViewEditorScreen } from './computed-view-editor';

/** Opens the form of the view's settings over the preview. Saving it reloads the preview. */
export function open_settings(editor: ComputedViewEditorScreen): Screen | false {
  const { previewScreen: preview, viewSettingsWizard: wizard } = editor;
  if (!preview?.editor || !wizard) return false;
  // The form opens over the preview, so the preview has to be in the center first.
  if (editor.centerView !== 'preview') editor.setCenterView('preview');
  const form = preview.editor.openViewScreen(wizard.view);
  if (!form) return false;
  // The default save action is looked up when the form loads its actions, and is replaced under
  // its own name.
  form.on_load_actions = () => {
    const save = form.default_save_action;
    if (!save) return;
    form.set_actions_map({ [save.name]: (records: Record[]) => save_settings(editor, records, form) });
  };
  return form;
}

async function save_settings(editor: ComputedViewEditorScreen, records: Record[], form: Screen) {
  const { previewScreen: preview } = editor;
  // Read before saving, to tell afterwards whether the type has changed.
  const former_type = preview?.type;
  const saved = await form.default_save_action?.execute(records, false, false, true);
  if (!saved) return false;
  const type = records[0]?.get_value('type') || former_type;
  const failed = log('ComputedViewEditorScreen view settings reload');
  if (editor.active_record) {
    // Edits that are not saved yet survive the reload. If it fails, that is logged and the preview
    // is still refreshed.
    await editor.active_record.reload_values({ keep_changes: true }).catch(failed);
  }
  if (editor.previewScreen === preview) {
    // From "list" to another type the preview is mounted anew. With the same type, it only gets a
    // new setup with fresh fields.
    await editor.refreshPreview({ fields: true, type: type !== former_type });
  }
  return saved;
}
