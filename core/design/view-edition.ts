/*
 * Opens the forms that edit a view, start a new view from a wizard or edit a board widget, and
 * wires what happens when they are saved. Each opener gives undefined unless the screen is an
 * editable view. It takes its form from `open_server_form`, with the editor's main screen as host,
 * and passes its save work to `save_once`. Saving an existing view or a widget goes on to
 * `editor.reloadScreen`, while saving a wizard goes through the editor to the new view's route.
 */
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { ViewDefinition, ViewId } from '../screens/types';
import { remove_screen } from '../session/open-screens/screen-group';
import { in_background } from '../session/requests/background';
import { is_session_over } from '../session/session-owner';
import { forbid_design, open_server_form, save_once } from './edition-forms';
import type { ViewWizard } from './editor-config';
import { save_form } from './reloads';
import type { ScreenEditor } from './screen-editor';

/** After creating a view the server needs a moment, in ms, until the view's route works. */
const new_view_delay = 1000;

/**
 * Splits the configured wizards by `edition`: one without the `view_edition_wizard` flag counts as
 * false, so it is offered only when `edition` is false. A wizard that lists no view types is never
 * offered.
 */
export function wizards({ config, whole_screen: screen }: ScreenEditor, edition: boolean): ViewWizard[] {
  if (!screen) return [];
  const offered = (config.view_wizards ?? []).filter(({ available_for_views, view_edition_wizard }) => {
    return !!view_edition_wizard === edition && available_for_views?.includes(screen.type);
  });
  const shared = edition && screen.shared_view_attributes;
  if (!shared) return offered;
  const { view, record_id } = shared;
  return [
    ...offered,
    {
      id: 'shared_view_attributes',
      name: view?.name || 'Shared Attributes',
      description: 'Edit shared attributes for this view',
      view,
      view_edition_wizard: true,
      available_for_views: [screen.type],
      record_id,
    },
  ];
}

export function open_view(
  editor: ScreenEditor,
  wanted: string | ViewDefinition,
  given_id: ViewId | null | undefined,
): Screen | undefined {
  const { config, screen } = editor;
  if (!screen.editable_view) return undefined;
  const definition = typeof wanted === 'string' ? config.get_definition?.(wanted) : wanted;
  if (!definition) return undefined;
  const host = editor.main_screen;
  // Only null and undefined fall back to the host's own view. The id is both the form's key and
  // its search.
  const id = given_id ?? host.id;
  const form = open_server_form({ definition, key: String(id), host, search: [['id', '=', id]] });
  if (!form) return undefined;
  // The save action is replaced under its own name, which has to be read from the form, so this
  // waits until the form's actions are loaded.
  form.on_load_actions = () => {
    const save = form.default_save_action;
    if (save)
      form.set_actions_map({
        [save.name]: (records: Record[]) => save_and_rebuild(editor, records, form, host),
      });
  };
  forbid_design(form);
  form.editor_attributes = { _editing_screen: screen };
  return form;
}

const save_and_rebuild = (editor: ScreenEditor, records: readonly Record[], form: Screen, host: Screen) =>
  save_once(form, () => editor.reloadScreen(records, form, host));

export function open_wizard(editor: ScreenEditor, definition: ViewDefinition): Screen | undefined {
  if (!editor.screen.editable_view) return undefined;
  const host = editor.main_screen;
  const form = open_server_form({ definition, key: 'wizard', host });
  if (!form) return undefined;
  const origin = {
    origin_view: host.id,
    'origin_view.': { id: host.id, rec_name: host.title },
    add_to_group: true,
  };
  form.on_load_data = ({ active_record }) => active_record && active_record.set_values(origin, false, true);
  form.set_actions_map({
    save: (records: Record[]) =>
      save_once(form, async () => {
        await editor.saveAndOpenNewView(records, form, host);
        return true;
      }),
  });
  return form;
}

export async function save_and_open_new_view(
  editor: ScreenEditor,
  records: readonly Record[],
  wizard: Screen,
  screen: Screen,
): Promise<void> {
  const saved = await save_form(wizard, records);
  await editor.reloadRoutes();
  const made = saved && saved.at(-1);
  if (!made) return;
  // The timer is not awaited, so callers continue while the wizard is still open. The session can
  // end during the delay, hence the check inside. The routes were reloaded before, because
  // `getRouteById` must know the new view. Without a usable route the wizard still closes, but the
  // screen stays where it is.
  setTimeout(() => {
    if (is_session_over(screen)) return;
    const route = editor.connection.getRouteById(made.id);
    if (route?.path && screen.navigate) {
      screen.navigate(route.path);
      in_background(screen.reinitialize());
    }
    remove_screen(wizard);
  }, new_view_delay);
}

export function open_widget(editor: ScreenEditor, id: ViewId | null): Screen | undefined {
  const definition = editor.config.get_definition?.('board_widget_edit_form');
  if (!editor.screen.editable_view || !definition) return undefined;
  const host = editor.main_screen;
  // Without an id the key is "new" and the search is empty, so no existing widget is asked for.
  const form = open_server_form({
    definition,
    key: String(id ?? 'new'),
    host,
    search: id ? [['id', '=', id]] : [],
  });
  form?.set_actions_map({ save: (records: Record[]) => save_and_rebuild(editor, records, form, host) });
  return form;
}
