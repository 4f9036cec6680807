/*
 * Decides which editing choices design mode offers for a view and ties each to the editor call
 * that opens its form. `edition_options` returns entries for the view as a whole, while
 * `add_buttons` registers buttons on the editor: first those for lists or boards, then the shared
 * ones. Shared entries are dropped when the config finds no definition under their key, and
 * nothing is offered while the config has no `get_definition`.
 */
import type { ButtonClick, FilterId } from './filter-edition';
import type { ScreenEditor } from './screen-editor';

export interface EditionButton {
  id: string;
  name: string;
  callback: (filter_id?: FilterId, press?: ButtonClick) => unknown;
  position: 'left' | 'right';
}

export interface EditionOption {
  id: string;
  label: string;
  onClick: () => unknown;
}

/** Options for the whole view. An option is offered if the server has sent its form. */
const options: { id: string; label: string; key: string; open: (editor: ScreenEditor) => unknown }[] = [
  { id: 'edit_view', label: 'Edit View', key: 'view_edition', open: editor => editor.openViewScreen() },
  {
    id: 'edit_view_methods',
    label: 'Methods',
    key: 'view_methods_edition',
    open: editor => editor.openViewScreen('view_methods_edition'),
  },
  {
    id: 'edit_actions',
    label: 'Actions',
    key: 'actions_edit_list',
    open: editor => editor.openActionsScreen(),
  },
];

/**
 * The first two entries are taken from `options` by position, so reordering that array changes
 * which buttons are added here.
 */
const buttons: typeof options = [
  options[2],
  options[1],
  {
    id: 'edit_shared_view',
    label: 'Share',
    key: 'view_share_edition',
    open: editor => editor.openViewScreen('view_share_edition'),
  },
];

export function edition_options(editor: ScreenEditor): EditionOption[] {
  if (!editor.view_edition_permission) return [];
  return options
    .filter(({ key }) => editor.config.get_definition?.(key))
    .map(({ id, label, open }) => ({ id, label, onClick: () => open(editor) }));
}

export function add_buttons(editor: ScreenEditor): void {
  const { config, whole_screen } = editor;
  if (!config.get_definition) return;
  // Without a whole screen the type is empty: neither branch below runs, but the shared buttons
  // are still added.
  const type = whole_screen?.type ?? '';
  if (['list', 'spreadsheet', 'calendar'].includes(type)) editor.add_list_edition_options();
  else if (type === 'board') editor.add_board_edition_options();
  for (const { id, label, key, open } of buttons) {
    if (config.get_definition(key)) editor.add_edition_button(id, label, () => open(editor), 'right');
  }
}

export function add_list_buttons(editor: ScreenEditor): void {
  if (!editor.whole_screen?.filterable) return;
  editor.add_edition_button('new_filter', 'Add Filter', () => editor.openFilterScreen());
  // Both arguments of the press are passed on here; the other buttons ignore them.
  editor.add_edition_button('new_smart_filter', '+ Add Smart Filter', (id, press) =>
    editor.openSmartFilterScreen(id, press),
  );
}

export function add_board_buttons(editor: ScreenEditor): void {
  editor.add_edition_button('new_board_widget', '+ Add Widget', () => editor.openBoardWidgetScreen());
  editor.add_edition_button('new_filter', '+ Add Filter', () => editor.openFilterScreen());
}
