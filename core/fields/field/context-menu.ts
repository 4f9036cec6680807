/*
 * Builds the entries of a field's context menu, hands the opening of the menu to the handler of
 * the screen's group, and copies a field's value. In design mode the designer's entries replace
 * the usual ones. Otherwise the list depends on the host and on whether there is a record with
 * metadata, and the actions call back into the field.
 */
import { environment } from '../../expr/environment';
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import type { SpreadsheetScreen } from '../../screens/spreadsheet';
import { translated } from '../../session/language/translated';
import type { ContextMenuOption } from '../types';
import type { Field } from './field';

/**
 * Nothing opens when the group has no handler.
 */
export function open_context_menu(field: Field, target: unknown, record: Record | undefined, event: unknown) {
  const handler = field.layout_screen?.group?.context_menu_handler;
  if (handler) handler.open(field, target, record, field.description, event);
}

export function get_context_menu_options(
  field: Field,
  record: Record | undefined,
  screen: Screen | undefined,
): ContextMenuOption[] {
  // Returns at once, so a field that can't be edited has an empty menu in design mode, without
  // even the copy entry.
  if (screen?.editor && screen.editor.design_mode && screen.editor.editable_field()) {
    return field.editable ? field.get_edition_context_menu() : [];
  }
  const label = (text: string) => translated(field.locale, text);
  const on_phone = environment() === 'native';
  const options: ContextMenuOption[] = [];
  if (!on_phone) {
    options.push({
      label: label('Copy'),
      icon: { name: 'copy' },
      // The entry is shown without a record too, and then does nothing.
      action: () => record && field.copy_to_clipboard(record),
    });
  }
  // From here on the entries need a record. Without one, the phone gets an empty list and other
  // hosts get only the copy entry.
  if (!record || !screen?.record_metadata_enabled) return options;
  options.push(
    {
      label: label('Attachments'),
      icon: { name: 'attachment' },
      label_classname: 'font-semibold',
      action: () => field.open_attachments(record),
    },
    {
      label: label('New Attachment'),
      icon: { name: 'add', size: 20 },
      label_classname: 'italic',
      classname: 'px-4',
      // The phone checks for a saved record before it opens its capture, through
      // `open_quick_capture`.
      action: () =>
        on_phone ? field.open_quick_attachment_capture(record) : field.open_new_attachment(record),
    },
    {
      label: label('Comments'),
      icon: { name: 'speaker-notes' },
      label_classname: 'font-semibold',
      action: () => field.open_notes(record),
    },
    {
      label: label('New comment'),
      icon: { name: 'add' },
      label_classname: 'italic',
      classname: 'px-4',
      action: () => field.open_new_note(record),
    },
  );
  return options;
}

/**
 * Also narrows the type, so that callers can use the table's own methods after the test.
 */
export const is_table = (screen: Screen | undefined): screen is SpreadsheetScreen =>
  screen?.type === 'list' || screen?.type === 'spreadsheet';

/**
 * A table does the copying itself, limited to this one column. Elsewhere the field's text is
 * copied, and a missing text becomes an empty one.
 */
export async function copy_to_clipboard(field: Field, record: Record): Promise<void> {
  const { screen } = field;
  if (is_table(screen)) {
    await screen.copy_to_clipboard(false, [field]);
    return;
  }
  // Awaited so that the message appears only once the text is on the clipboard. If the browser
  // refuses, the promise rejects and no message is shown.
  await navigator.clipboard.writeText(field.get_string_value(record) ?? '');
  screen?.notifications?.addSnack({ message: 'Copied !', timeout: 1000 });
}
