/*
 * Helpers for tests of design mode: one prepares the session's configuration, one opens a view for
 * designing, and one waits until an edition form can be used. Call `in_browser` before `design` if
 * the test needs the configured forms.
 */
import { declare_environment } from '../expr/environment';
import type { Screen } from '../screens/screen/screen';
import '../web';
import { connection, open_view, settled, until } from '../screens/testing';
import type { MaybeSearch, ViewId } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import type { EditorConfig } from './editor-config';
import type { ScreenEditor } from './screen-editor';

/** Sets up design mode for a session, as a browser host does. */
export async function in_browser(session: Connection = connection): Promise<EditorConfig> {
  declare_environment('web');
  session.setEditorConfig();
  const config = session.editor_config as EditorConfig;
  // `setEditorConfig` isn't awaited, so the configuration may still be loading at this point.
  await until(() => config.initialized, 'the configuration of the designer');
  return config;
}

/** Opens a view and switches design mode on. */
export async function design<T extends Screen = Screen>(
  view_id: ViewId,
  search: MaybeSearch = { current_search: [['id', '=', 1]] },
): Promise<{ screen: T; editor: ScreenEditor }> {
  const screen = await open_view<T>(connection, view_id, search);
  const { editor } = screen;
  if (!editor) throw new Error(`View ${view_id} can't be designed`);
  // A new editor starts with design mode off, so a single toggle switches it on.
  editor.toogle_design_mode();
  return { screen, editor };
}

/** Waits until a form has its record, its buttons and its defaults. */
export async function filled(form: Screen | false | undefined) {
  if (!form) throw new Error('No form has opened');
  await until(() => form.active_record, 'the record of a form');
  if (form.initialize_data) await settled(form);
  if (form.initialize_actions) await until(() => form.actions.length, 'the buttons of a form');
  const record = form.active_record || undefined!;
  const has_defaults =
    record.id < 0 && form.fields.some(({ default_value }) => default_value === '{_parent_view}');
  // Waits only for a new record with a field that defaults to the parent view. For others, 'view'
  // might stay empty and the wait would not succeed.
  if (has_defaults) await until(() => record.get_value('view'), 'the defaults of a new record');
  return record;
}
