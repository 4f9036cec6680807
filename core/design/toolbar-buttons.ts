/*
 * Builds the Cancel, Back and Save buttons, which lead back to the default toolbar.
 */
import type { Field } from '../fields/field/field';
import type { ToolbarAction } from './editor-config';
import type { ScreenEditor } from './screen-editor';

/** The toolbar's buttons while a field or element is edited in a form. */
export function toolbar_buttons(
  editor: ScreenEditor,
  edited: () => Pick<Field, 'undo_changes'>,
  save: () => Promise<boolean | undefined>,
): ToolbarAction[] {
  const undo = () => {
    // `edited` is called at the click, because a reload may have replaced the field object since
    // the buttons were built.
    edited().undo_changes();
    editor.show_default_toolbar();
  };
  const back = () => {
    editor.show_default_toolbar();
    editor.set_field_in_edition(false);
  };
  const save_and_leave = async () => {
    // A failed save leaves the form's toolbar open.
    if (await save()) editor.show_default_toolbar();
  };
  return [
    { name: 'X Cancel', callback: undo, button: 'warning' },
    { name: '< Back', callback: back, button: 'off' },
    { name: 'Save >', callback: save_and_leave, button: 'transparent' },
  ];
}
