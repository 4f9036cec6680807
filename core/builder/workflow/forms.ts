import type { Domain } from '../../expr/types';
import type { One2ManyField } from '../../fields/one2many/one2many';
import { Action } from '../../records/action/action';
import { execute_with } from '../../records/action/execute';
import { is_one2many } from '../../records/record/field-index';
import type { Record } from '../../records/record/record';
import { known_to_server } from '../../records/record-ids';
import { Screen } from '../../screens/screen/screen';
import type { ViewId } from '../../screens/types';
import { remove_screen } from '../../session/open-screens/screen-group';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { ask, list_of } from '../../session/requests/reading';
import { settings_view_of } from './diagram';
import type { WorkflowEditorScreen } from './workflow-editor';

const is_rows = list_of(is_object);

/** A click in a browser. On a phone the event has no such target. */
export interface PressEvent {
  target?: { getBoundingClientRect?(): { left: number; top: number } } | null;
}
export interface Place {
  left: number;
  top: number;
}

/** The position beside the clicked element. */
function beside(event: PressEvent | false): Place | undefined {
  const box = event && event.target?.getBoundingClientRect?.();
  return box ? { left: box.left + 30, top: box.top / 2 } : undefined;
}
const middle = () => ({ left: Math.max(0, (globalThis.innerWidth ?? 0) / 2 - 200), top: 120 });

function settings_id(row: Record): number | null {
  const [, id] = String(row.get_value('integration_record') ?? '').split(',');
  return id ? Number(id) : null;
}

/** Opens a row's form. Its delete button calls `delete_row`, because a node is deleted with its transitions. */
function open_popup(
  editor: WorkflowEditorScreen,
  field: One2ManyField | undefined,
  row: Record,
  position: Place,
  delete_row: () => unknown,
): Screen | false {
  const remove = () => {
    if (form) remove_screen(form);
    return delete_row();
  };
  const form = field?.openFormView(row, undefined, editor, { delete: remove }) ?? false;
  if (!form) return false;
  if (form.editor) form.editor.permissions = { view_edition: false, new_field: false };
  form.set_modal_attrs({ modal_target: 'popup', modal_attrs: { position, custom_style: { width: 400 } } });
  return form;
}

export function open_transition(
  editor: WorkflowEditorScreen,
  row: Record,
  event: PressEvent | false,
  position: Place | false,
): Screen | false {
  return open_popup(editor, editor.transitions_field, row, position || beside(event) || middle(), () => {
    const edge = editor.transitions.find(({ id }) => Number(id) === row.id);
    return edge && editor.delete_transition(edge);
  });
}

export function open_node(editor: WorkflowEditorScreen, row: Record, event: PressEvent | false) {
  if (settings_view_of(row)) {
    in_background(editor.open_node_action(false, row, event));
    return;
  }
  open_popup(editor, editor.nodes_field, row, beside(event) ?? middle(), () => {
    const node = editor.nodes.find(({ id }) => Number(id) === row.id);
    return node && editor.delete_node(node);
  });
}

/**
 * Opens the settings of a node's action. They are a record of their own, in a view that depends on the kind of action.
 */
export async function open_settings(editor: WorkflowEditorScreen, row: Record): Promise<void> {
  const view_id = settings_view_of(row);
  if (!view_id) return;
  const id = settings_id(row);
  // A duplicated node shares the settings of the original. Editing them must create new ones.
  const is_shared = (editor.nodes_field?.getRecords() ?? []).some(
    other => other !== row && other.get_value('integration_record') === row.get_value('integration_record'),
  );
  const copied = is_shared && id ? await read_settings(editor, view_id, id) : undefined;
  // Saving a blank form would replace settings that failed to load.
  if (copied instanceof Failure) return;
  const search: Domain = id && !is_shared ? [['id', '=', id]] : [];
  const open = new Action(
    {
      id: '',
      name: 'action_settings',
      type: 'link',
      target_view: view_id,
      modal: true,
      inline_loading: true,
      modal_style: { width: '95%' },
    },
    editor,
  );
  const workflow = editor.active_record;
  const view = workflow && workflow.get_value('view.');
  if (workflow && is_object(view)) workflow.store({ model_object: view.model_object });

  const settings = await execute_with(open, [row], search);
  if (!(settings instanceof Screen)) return;
  let to_copy = copied;
  settings.on_load_data = (_screen, [first]) => {
    if (!first) return;
    if (to_copy) copy_settings(settings, first, to_copy);
    to_copy = undefined;
    in_background(read_inputs(editor, row, first));
  };
  settings.on_load_actions = () => {
    const save = settings.default_save_action;
    if (!save) return;
    save.post_action = 'close_dialog';
    save.return_action = undefined;
    settings.set_actions_map({
      [save.name]: async (records: Record[]) => {
        const saved = await save.execute(records, false, false, true);
        if (Array.isArray(saved) && saved.length) note_settings(editor, row, saved[0]);
        return saved;
      },
    });
  };
}

async function read_settings({ connection }: WorkflowEditorScreen, view_id: ViewId, id: number) {
  const args = { view_id, search: [['id', '=', id]], order: [], group_by: [] };
  const rows = await ask(connection, '/data/get', args, is_rows, { tell: true });
  return rows instanceof Failure ? rows : rows[0];
}

function copy_settings(form: Screen, blank: Record, stored: { readonly [name: string]: unknown }) {
  // Leave out lists, because their rows belong to the original settings.
  const lists = form.fields.filter(is_one2many).map(({ name }) => name);
  const values = Object.entries(stored).filter(([name]) => name !== 'id' && !lists.includes(name));
  blank.take_values(Object.fromEntries(values));
}

/**
 * Links the node to its saved settings. A save or reload of the workflow may have replaced `row` while the dialog was
 * open.
 */
function note_settings(editor: WorkflowEditorScreen, row: Record, { group, id }: Record) {
  const rows = editor.nodes_field?.getRecords() ?? [];
  const current = rows.find(each => each === row || each.id === row.id) ?? row;
  if (group) current.set_value('integration_record', `${group.model},${id}`);
}

/** Loads the values that earlier steps provide, so that the settings can refer to them. */
async function read_inputs(editor: WorkflowEditorScreen, row: Record, settings: Record) {
  const view_id = editor.nodes_field?.view_form?.id;
  if (!view_id || !known_to_server(row.id)) return;
  const args = { view_id, search: [['id', '=', row.id]], order: [], group_by: [] };
  const rows = await ask(editor.connection, '/data/get', args, is_rows);
  const inputs = !(rows instanceof Failure) && rows[0]?.all_previous_formatted_inputs;
  if (inputs) settings.store({ inputs });
}
