import type { Screen } from '../screens/screen/screen';
import type { ViewId } from '../screens/types';
import type { ScreenEditor } from './screen-editor';

/** What keeps a change until it is saved: a field, a layout or a screen. */
export interface ChangeOwner {
  design_kind: string;
  id?: ViewId;
  /** The section in which a field lies. */
  parent_widget?: ChangeOwner;
  /** Where a field is edited. */
  edition_screen?: Screen | false;
  /** Of a layout: what it lays out. */
  screen?: object;
}

export interface PendingChange {
  object: ChangeOwner;
  /** The owner's operation that saves the change. It is called with `args` and answers something truthy when done. */
  method_name: string;
  args: object;
  id: string;
  /** The owner's operation that tells whether the change may be saved. */
  validate: string | false;
  /** How the view is arranged: saved after the fields that it may name. */
  view_change: boolean;
  /** While its save is under way. */
  saving?: Promise<unknown>;
}

export const change_id = (object: ChangeOwner, method_name: string): string =>
  `${object.design_kind}${object.id}${method_name}`;

/** The owner's operation of this name. */
function run(object: ChangeOwner, name: string, args?: object): unknown {
  const operation: unknown = Reflect.get(object, name);
  if (typeof operation !== 'function') throw new Error(`${object.design_kind} has no ${name}`);
  return operation.call(object, args);
}

/** A field that the server doesn't know yet. */
const is_unsaved = ({ method_name, object }: PendingChange) =>
  method_name === 'save' && Number(object.id) < 0;

export async function validate(editor: ScreenEditor, id: string): Promise<boolean> {
  const change = editor.pending_changes.get(id);
  return !change?.validate || (await run(change.object, change.validate)) === true;
}

/** Each change is saved once at a time, whoever asks. */
export async function save(
  editor: ScreenEditor,
  id: string,
  remove: boolean,
  validated: boolean,
): Promise<unknown> {
  const change = editor.pending_changes.get(id);
  if (!change) return undefined;
  if (!validated && !(await editor.validate_pending_change(id))) return false;
  change.saving ??= Promise.resolve(run(change.object, change.method_name, change.args)).finally(() => {
    change.saving = undefined;
  });
  const result = await change.saving;
  if (remove && result) forget(editor, change);
  return result;
}

/** A change that was made while this one was being saved waits on. */
function forget(editor: ScreenEditor, change: PendingChange) {
  if (editor.pending_changes.get(change.id) === change) editor.remove_pending_change(change.id);
}

/** How many sections that are not saved yet a field lies in. */
function depth({ object }: PendingChange): number {
  let count = 0;
  for (let at = object.parent_widget; at && Number(at.id) < 0 && count < 50; at = at.parent_widget) count++;
  return count;
}

/** Fields first, sections before what lies in them; how the view is arranged comes last. */
export async function save_all(editor: ScreenEditor, ids: readonly string[]): Promise<void> {
  const { pending_changes } = editor;
  const wanted = ids.length ? ids : [...pending_changes.keys()];
  if (!(await editor.validate_pending_changes(wanted))) return;
  const changes = wanted.flatMap(id => pending_changes.get(id) ?? []);
  const fields = changes.filter(({ view_change }) => !view_change).sort((a, b) => depth(a) - depth(b));
  for (const { id } of fields) await editor.save_pending_change(id, true, true);

  // A layout that names a field which has no id yet would lose the field's place.
  const waits = [...pending_changes.values()].some(is_unsaved);
  const arranged = ids.length ? changes : [...pending_changes.values()];
  for (const { id, view_change } of waits ? [] : arranged) {
    if (view_change) await editor.save_pending_change(id, true, true);
  }
  editor.has_pending_changes();
  if (editor.design_mode) editor.show_default_toolbar();
}
