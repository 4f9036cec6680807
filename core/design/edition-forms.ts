import { runInAction } from 'mobx';
import type { Domain } from '../expr/types';
import type { FieldDefinition, FieldId } from '../fields/types';
import type { Record } from '../records/record/record';
import type { ActionDefinition, RecordValues } from '../records/types';
import { ScreenLayout } from '../screens/layout';
import type { Screen } from '../screens/screen/screen';
import type { ViewDefinition, ViewId } from '../screens/types';
import { add_screen } from '../session/add-screen';
import { isRecord } from '../session/answers';
import { in_background } from '../session/background';
import { write_design } from '../session/design-write';
import { Failure, is_lost, tell_failure } from '../session/failures';
import { ask, type Shape } from '../session/reading';
import type { FormDescription } from './editor-config';
import type { ScreenEditor } from './screen-editor';

/** The forms of design mode: the server's own views, and those that are built here from a description. */

interface ServerForm {
  definition: ViewDefinition;
  /** Each thing that is edited has a form of its own: another's must not be taken for it. */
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

/** The form itself is not to be designed. */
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
  /** Without one the form has no button of its own. */
  actions?: ActionDefinition[];
  /** Once the inputs are there. */
  prepare?: (form: Screen) => void;
  /** What the record holds. */
  read: () => Promise<RecordValues | Failure>;
  ready?: (form: Screen, record: Record) => void;
  /** An empty form in the place of one that can't be read would make a second one when it is saved. */
  unreadable: (form: Screen) => void;
}

export function build_form(form: BuiltForm): Screen | undefined {
  const { id, model, title, host } = form;
  const view = { id, type: 'form', model, title, fields: [], actions: [], start_empty: true };
  // One that was left open belongs to a field that the screen no longer has.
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

/** The one button of a form that is built here. */
export const save_button: ActionDefinition = {
  id: 'save',
  name: 'save',
  description: 'Save',
  show_button: true,
  default_save: true,
  type: 'create_update',
  button_color: 'primary',
};

const are_values = (answer: unknown): answer is RecordValues =>
  isRecord(answer) && !answer.error && Object.keys(answer).length > 0;

/** What the server keeps, as the values of a form's record. It need not repeat the id that was asked for. */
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

/** What the inputs say about a new record. Templates are for the server. */
export function default_values(inputs: readonly FieldDefinition[]): RecordValues {
  const given = inputs.filter(({ default_value: value }) => {
    return value !== null && value !== undefined && !(typeof value === 'string' && value.includes('{'));
  });
  return Object.fromEntries(given.map(({ name, default_value }) => [name, default_value]));
}

const saves = new WeakMap<object, Promise<boolean>>();

/** One save of a form at a time; a second press takes part in the first. Nobody types into it meanwhile. */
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

/** What the server knew before a creation whose answer got lost. */
const unanswered = new WeakMap<Record, Set<string>>();

interface Saving<T> {
  path: string;
  view_id: ViewId | null;
  /** The record's id as the server is to know it. */
  key: FieldId;
  /** Ids of the things of this kind that are known, in case that the answer gets lost. */
  known: () => (FieldId | undefined)[];
  /** The same as the server has them now, with what tells them apart. */
  look: () => Promise<{ id?: FieldId; is_same: boolean }[] | Failure>;
  /** Under which name the values carry their id. */
  id_name?: string;
  /** For who needs more of the answer than that there is no refusal. */
  fits?: Shape<T>;
}

/** Answers what the server said. The user has been told of a failure. */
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
    // The creation may have been done all the same. Then this is a change of what it made.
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
