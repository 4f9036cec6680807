import { runInAction } from 'mobx';
import type { Divider } from '../fields/containers';
import type { Field } from '../fields/field/field';
import { is_divider, is_group } from '../fields/kinds';
import { ask_person } from '../session/notices/questions';
import { remove_screen } from '../session/open-screens/screen-group';
import { in_background } from '../session/requests/background';
import type { ScreenEditor } from './screen-editor';

type Then = (() => unknown) | undefined;

/**
 * Returns false if the mode didn't change: the user has to decide about unsaved changes first, or the view has a design
 * tool of its own.
 */
export function toggle(editor: ScreenEditor, force: boolean, then: Then): boolean {
  if (!editor.design_mode_ && editor.open_in_computed_view_editor()) return false;
  if (!force && editor.has_pending_changes() > 0) {
    ask_first(editor, then);
    return false;
  }
  runInAction(() => switch_mode(editor));
  then?.();
  return true;
}

const is_section = (field: Field): field is Divider => is_divider(field) || is_group(field);

function switch_mode(editor: ScreenEditor): void {
  const { screen, whole_screen, config } = editor;
  editor.design_mode_ = !editor.design_mode_;
  const on = editor.design_mode_;
  if (on && config.initialized === false) config.start?.();
  if (whole_screen?.use_view_layout) {
    const sections = on ? whole_screen.fields.filter(is_section) : [];
    for (const section of sections) if (section.collapsed) section.collapse();
    if (!on && whole_screen.view_layout) whole_screen.view_layout.changes_initialized = false;
  }
  config.set_left_toolbar?.(on && editor.default_left_toolbar, { origin_screen: screen });
  editor.add_screen_edition_options();
  editor.set_selected_breakpoint((on && screen.master_breakpoint) || 'default');
  editor.remove_all_fields_in_edition();
}

function ask_first(editor: ScreenEditor, then: Then): void {
  const discard = () => {
    editor.reset();
    then?.();
  };
  const save = () => in_background(editor.confirm_changes().then(saved => saved && then?.()));
  ask_person(
    editor.main_screen.connection,
    'Save changes before closing ?',
    [
      ['X Discard', 'warning_border', discard],
      ['Save', 'transparent_border', save],
    ],
    { back: true },
  );
}

/** Discards unsaved changes and leaves design mode. */
export function reset(editor: ScreenEditor): void {
  for (const { object } of editor.pending_changes.values()) {
    if (object.edition_screen) remove_screen(object.edition_screen);
  }
  editor.clear_pending_changes();
  in_background(editor.main_screen.reinitialize({ discard: true, bypassFieldsCache: true }));
  editor.toogle_design_mode(true);
}

/** Saves all changes, then leaves design mode. If the server refuses one, design mode stays on and keeps it. */
export async function confirm(editor: ScreenEditor): Promise<boolean> {
  await editor.save_pending_changes();
  if (editor.has_pending_changes()) return false;
  if (editor.design_mode_) editor.toogle_design_mode(true);
  return true;
}

/** The editors of the screens that are embedded in relation fields. */
export function child_editors({ whole_screen }: ScreenEditor): ScreenEditor[] {
  const childs = [...(whole_screen?.field_childs?.screens.values() ?? [])];
  return childs.flatMap(({ editor }) => editor || []);
}
