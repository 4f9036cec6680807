/*
 * Lists, creates, edits and deletes the actions of the view being edited. Rows are read from the
 * server by view id and drawn as cards in the left toolbar; from there a form opens whose save
 * action posts the record and then has the cards refreshed. Many steps go through methods of the
 * editor, which also holds the shared state: the view id of the list and the action ids of the
 * last successful read. A refresh does nothing until that view id is set.
 */
import { escape_text } from '../expr/common/html-scanner';
import type { Screen } from '../screens/screen/screen';
import type { ViewId } from '../screens/types';
import { ask_person } from '../session/notices/questions';
import { remove_screen } from '../session/open-screens/screen-group';
import { in_background } from '../session/requests/background';
import { write_design } from '../session/requests/design-write';
import { Failure } from '../session/requests/failures';
import { ask, description, is_id, list_of, object_with, or_empty } from '../session/requests/reading';
import {
  build_form,
  default_values,
  open_server_form,
  post_record,
  read_stored,
  save_button,
  save_once,
} from './edition-forms';
import type { ScreenEditor } from './screen-editor';

export interface ActionRow {
  id: ViewId;
  name?: string;
  description?: string;
  type?: string;
}
export interface ActionOptions {
  action_id?: ViewId | false | null;
  action_type?: string | null;
}
export interface ActionForm {
  action_screen: Screen | false;
  action_record_id: number | false;
}

const is_rows = description(or_empty(list_of(object_with<ActionRow>({ id: is_id }))));
const types_of = ({ config }: ScreenEditor): { value: string; label: string }[] =>
  config.action_contract?.types ?? [];

export const type_labels = (editor: ScreenEditor) =>
  Object.fromEntries(types_of(editor).map(({ value, label }) => [value, label]));

export function open_actions(editor: ScreenEditor): void {
  if (!editor.screen.editable_view) return;
  if (editor.config.action_contract_enabled) {
    in_background(editor.openContractActionsList());
    return;
  }
  const definition = editor.config.get_definition?.('actions_edit_list');
  const host = editor.main_screen;
  if (definition)
    open_server_form({ definition, key: String(host.id), host, search: [['view', '=', host.id]] });
}

export async function open_list(editor: ScreenEditor): Promise<void> {
  // refresh takes the view id from here and not from _editedViewId, so it keeps reading the view
  // for which the list was opened.
  editor._actions_view_id = editor._editedViewId;
  await refresh(editor);
}

/** Reads the list of actions again. If that fails, the list that is shown stays. */
export async function refresh(editor: ScreenEditor): Promise<void> {
  const view_id = editor._actions_view_id;
  if (view_id === undefined) return;
  // Taken before the read and called after it, so that an answer which has been overtaken in the
  // meantime isn't drawn.
  const is_latest = editor.action_lists();
  const rows = await read_rows(editor, view_id);
  const is_read = !(rows instanceof Failure);
  // A failed read leaves an open 'actions' toolbar alone. If another toolbar is showing, the cards
  // are still drawn, with an empty list.
  if (is_latest() && (is_read || editor.config.left_toolbar !== 'actions'))
    editor._renderActionsCards(is_read ? rows : []);
}
export async function fetch_actions(editor: ScreenEditor, view_id: ViewId): Promise<ActionRow[]> {
  const rows = await read_rows(editor, view_id);
  return rows instanceof Failure ? [] : rows;
}

async function read_rows(editor: ScreenEditor, view_id: ViewId): Promise<ActionRow[] | Failure> {
  const args = { domain: JSON.stringify([['view', '=', view_id]]), fields: 'id,name,description,type' };
  const path = '/data/portal.view.action/search_read';
  const rows = await ask(editor.connection, path, args, is_rows, { tell: true });
  // Replaces the remembered ids as a whole; a failed read leaves them as they were. save passes
  // them to post_record through known.
  if (!(rows instanceof Failure)) editor.known_actions = rows.map(({ id }) => id);
  return rows;
}

export function show_cards(editor: ScreenEditor, actions: ActionRow[]): void {
  const active_types = types_of(editor).map(({ value }) => value);
  // Only a type listed in the contract opens the form. A row without a type is looked up as ''.
  const open = ({ id, type = '' }: ActionRow) => {
    if (active_types.includes(type)) return editor.openContractActionScreen({ action_id: id });
    const message = 'This action type is edited in the classic editor.';
    editor.screen.notifications.addSnack({ message, level: 'info', persistant: false });
  };
  editor.config.set_left_toolbar?.(
    'actions',
    {
      origin_screen: editor.screen,
      actions,
      type_labels: editor._actionsTypeLabels,
      active_types,
      // Anything but a string, such as an event object, is passed on as null, for which build uses
      // the type 'link'.
      on_new: action_type =>
        editor.openContractActionScreen({
          action_type: typeof action_type === 'string' ? action_type : null,
        }),
      on_close: () => editor.show_default_toolbar(),
      on_open: open,
      on_delete: (row: ActionRow) => editor._confirmDeleteAction(row),
    },
    [],
  );
}

export function confirm_deletion(editor: ScreenEditor, row: ActionRow): void {
  // Only a positive id gets as far as the question. A missing row gives NaN, and NaN > 0 is false,
  // as is -3 > 0.
  if (!(Number(row?.id) > 0)) return;
  // Escaped because the question is asked with html: true. An empty description falls through to
  // the name.
  const name = escape_text(row.description || row.name || 'this action');
  const run = () => in_background(editor._deleteAction(row.id));
  const message = `Delete “${name}” ? This cannot be undone.`;
  ask_person(editor.screen.connection, message, [['Delete', 'warning', run]], { html: true, back: true });
}

export async function delete_action(editor: ScreenEditor, id: ViewId): Promise<void> {
  await write_design(editor.main_screen, '/view_handler/action/delete', { ids: [id] });
  // The server may have deleted the action even if its answer was lost.
  await editor.refreshActionsCards();
}

export function build(
  editor: ScreenEditor,
  { action_id = false, action_type = null }: ActionOptions,
): ActionForm {
  const description = editor.config.get_action_form?.();
  if (!description?.fields) {
    console.warn('There is no form for actions');
    return { action_screen: false, action_record_id: false };
  }
  // false, null, 0 and negative ids all mean a new action, which takes its id from getNextFieldId;
  // 12 or '12' means the stored action 12.
  const is_new = !action_id || Number(action_id) < 0;
  const id = is_new ? editor.getNextFieldId() : Number(action_id);
  const new_values = {
    ...default_values(description.fields),
    id,
    type: action_type || 'link',
    view: editor._editedViewId,
  };
  // The form id ends in a further number from getNextFieldId: action 12 with 7 as the next number
  // gives contract_action_12_7.
  const form = build_form({
    id: `contract_action_${id}_${editor.getNextFieldId()}`,
    model: 'portal.view.action',
    title: is_new ? 'New Action' : 'Edit Action',
    host: editor.main_screen,
    description,
    actions: [save_button],
    read: async () => (is_new ? new_values : read_stored(editor, 'action', id)),
    unreadable: remove_screen,
  });
  if (!form) return { action_screen: false, action_record_id: false };
  form.editor_attributes = { _editing_screen: editor.screen };
  return { action_screen: form, action_record_id: id };
}

export function open(editor: ScreenEditor, given: ActionOptions): ActionForm | undefined {
  if (!editor.screen.editable_view) return undefined;
  const made = editor.buildContractActionScreen(given);
  const { action_screen: form, action_record_id: id } = made;
  if (!form) return undefined;
  form.set_actions_map({
    save: async () => {
      if (!(await editor.saveContractAction(form, id))) return false;
      remove_screen(form);
      await editor.refreshActionsCards();
      return true;
    },
  });
  return made;
}

export async function save(editor: ScreenEditor, form: Screen, id: number | false): Promise<boolean> {
  const record = form.active_record;
  if (!record || !record.validate()) return false;
  // View id, name and screen are fixed before the request, so the post and a later look concern
  // the view where the save began.
  const view_id = editor._editedViewId;
  const { name } = record.get_all_values();
  const screen = editor.main_screen;
  return save_once(form, async () => {
    const saved = await post_record(screen, record, {
      path: '/view_handler/action/save',
      view_id,
      key: record.id || Number(id),
      // Evaluated when post_record calls it. look goes through read_rows, which replaces
      // known_actions, so ids taken after a successful look include the rows it found.
      known: () => [...editor.known_actions, ...screen.actions.map(action => action.id)],
      look: async () => {
        const rows = await read_rows(editor, view_id);
        // Rows are matched by name alone. A Failure is passed on, so that it can't be mistaken for
        // an empty list.
        return rows instanceof Failure ? rows : rows.map(row => ({ id: row.id, is_same: row.name === name }));
      },
    });
    if (saved instanceof Failure) return false;
    in_background(screen.loadActions(false));
    return true;
  });
}
