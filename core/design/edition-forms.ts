import { runInAction } from 'mobx';
import { frozen } from '../expr/common/data';
import type { Domain } from '../expr/types';
import type { FieldDefinition, FieldId } from '../fields/types';
import type { Record } from '../records/record/record';
import type { ActionDefinition, RecordValues } from '../records/types';
import { ScreenLayout } from '../screens/layout';
import type { Screen } from '../screens/screen/screen';
import type { ViewDefinition, ViewId } from '../screens/types';
import { add_screen } from '../session/open-screens/add-screen';
import { is_object } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import { write_design } from '../session/requests/design-write';
import { Failure, is_lost, tell_failure } from '../session/requests/failures';
import { ask, type Shape } from '../session/requests/reading';
import type { FormDescription } from './editor-config';
import type { ScreenEditor } from './screen-editor';

/** Opens the forms of design mode: views that the server sends, and forms that are built here from a description. */

interface ServerForm {
  definition: ViewDefinition;
  /** Makes the form's id unique. Without it, the open form of another field would be reused. */
  key: string;
  host: Screen;
  search?: Domain;
  modal?: boolean | 'left';
  ready?: (form: Screen) => unknown;
}

export function open_server_form({
  definition,
  key,
  host,
  search = [],
  modal = true,
  ready,
}: ServerForm): Screen | undefined {
  const view = { ...definition, custom_id: `${definition.id}_${key}` };
  const form = add_screen(host.modal_childs, view, {
    search: { current_search: search },
    modal,
    parent: host,
    initialize_callback: ready ?? false,
  });
  return form || undefined;
}

/** Design mode must not be offered inside its own forms. */
export function forbid_design(form: Screen): void {
  if (form.editor) form.editor.permissions = { view_edition: false, new_field: false };
}

interface BuiltForm {
  id: string;
  model: string;
  title: string;
  host: Screen;
  description: FormDescription;
  inputs?: FieldDefinition[];
  modal?: boolean | 'left';
  /** The form's own buttons. Forms in the left toolbar have none: the toolbar draws their buttons. */
  actions?: ActionDefinition[];
  /** Called when the inputs exist, before the record is read. */
  prepare?: (form: Screen) => void;
  /** Reads the values for the form's record. */
  read: () => Promise<RecordValues | Failure>;
  ready?: (form: Screen, record: Record) => void;
  /** Called when `read` fails. It must close the form: an empty one would create a duplicate when it is saved. */
  unreadable: (form: Screen) => void;
}

export function build_form(form: BuiltForm): Screen | undefined {
  const { id, model, title, host } = form;
  const view = { id, type: 'form', model, title, fields: [], actions: [], start_empty: true };
  // A form that is still open under this id is outdated, for example because the screen has replaced its field.
  host.modal_childs.removeScreen(id);
  const screen = add_screen(host.modal_childs, view, {
    search: [],
    modal: form.modal ?? true,
    parent: host,
    initialize_fields: false,
    initialize_actions: false,
    initialize_data: false,
    initialize_callback: screen => in_background(fill(screen, form)),
  });
  return screen || undefined;
}

async function fill(screen: Screen, form: BuiltForm): Promise<void> {
  const { description, inputs = description.fields } = form;
  runInAction(() => {
    screen.createFields(inputs);
    if (description.view_layout) {
      screen.use_view_layout = true;
      screen.set_view_layout(new ScreenLayout(screen, description.view_layout));
    }
    screen.createActions(form.actions ?? []);
    form.prepare?.(screen);
  });
  const values = await form.read();
  if (values instanceof Failure) return form.unreadable(screen);
  runInAction(() => {
    const record = screen.data.addRecord({ values });
    screen.set_active_record(record);
    form.ready?.(screen, record);
    void record.set_state_attrs();
  });
}

/** The "Save" button of forms that are built here. */
export const save_button: ActionDefinition = frozen({
  id: 'save',
  name: 'save',
  description: 'Save',
  show_button: true,
  default_save: true,
  type: 'create_update',
  button_color: 'primary',
});

const are_values = (answer: unknown): answer is RecordValues =>
  is_object(answer) && !answer.error && Object.keys(answer).length > 0;

/** Reads a stored field, filter or action as form values. The server may leave out its id. */
export async function read_stored(
  { connection }: ScreenEditor,
  part: 'field' | 'filter' | 'action',
  id: FieldId,
  id_name = 'id',
): Promise<RecordValues | Failure> {
  const path = `/view_handler/${part}/get`;
  const values = await ask(connection, path, { [`${part}_id`]: id }, are_values, { tell: true });
  return values instanceof Failure ? values : { ...values, [id_name]: Number(values[id_name] ?? id) };
}

/**
 * The default values of a new record. Defaults with placeholders in braces are left out: only the server can fill
 * those.
 */
export function default_values(inputs: readonly FieldDefinition[]): RecordValues {
  const given = inputs.filter(({ default_value: value }) => {
    return value !== null && value !== undefined && !(typeof value === 'string' && value.includes('{'));
  });
  return Object.fromEntries(given.map(({ name, default_value }) => [name, default_value]));
}

const saves = new WeakMap<object, Promise<boolean>>();

/**
 * Runs one save of a form at a time: a second press gets the promise of the first. Meanwhile the form takes no input.
 */
export function save_once(form: Screen, work: () => Promise<boolean>): Promise<boolean> {
  let running = saves.get(form);
  if (!running) {
    form.set_processing(true);
    running = work().finally(() => {
      saves.delete(form);
      form.set_processing(false);
    });
    saves.set(form, running);
  }
  return running;
}

/** For records whose creation got no answer: the ids that existed before. A new id may be the record's own. */
const unanswered = new WeakMap<Record, Set<string>>();

interface Saving<T> {
  path: string;
  view_id: ViewId | null;
  /** The id under which the values are sent. It is negative for a new object. */
  key: FieldId;
  /** The known ids of objects of this kind. Needed if the answer to a creation gets lost. */
  known: () => (FieldId | undefined)[];
  /** Reads the objects of this kind from the server. `is_same` marks those that look like the one being saved. */
  look: () => Promise<{ id?: FieldId; is_same: boolean }[] | Failure>;
  /** The name of the value that holds the id. */
  id_name?: string;
  /** Checks the answer, for callers that read it. By default any answer without a refusal will do. */
  fits?: Shape<T>;
}

/** Saves the record and returns the server's answer. When it returns a failure, the user has been told. */
export async function post_record<T = unknown>(
  screen: Screen,
  record: Record,
  saving: Saving<T>,
): Promise<T | Failure> {
  const { path, view_id, id_name = 'id', fits } = saving;
  let { key } = saving;
  const is_new = !(Number(key) > 0);
  const lost = unanswered.get(record);
  if (is_new && lost) {
    // An earlier creation got no answer, but may have succeeded. Then save into that object instead of making a second
    // one.
    const rows = await saving.look();
    if (rows instanceof Failure) {
      tell_failure(screen, 'repeat');
      return rows;
    }
    key = rows.find(({ id, is_same }) => is_same && !lost.has(String(id)))?.id ?? key;
  }
  const known = lost ?? new Set(saving.known().map(String));
  const values = { ...record.get_all_values(), [id_name]: Number(key) };
  const answer = await write_design(screen, path, { view_id, values: { [key]: values } }, fits);
  if (is_new && is_lost(answer)) unanswered.set(record, known);
  if (!(answer instanceof Failure)) unanswered.delete(record);
  return answer;
}
