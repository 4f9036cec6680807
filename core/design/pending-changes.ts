import { may_be_value } from '../expr/common/data';
import { made_once } from '../expr/common/made-once';
import { new_uuid } from '../expr/common/uuid';
import type { Screen } from '../screens/screen/screen';
import type { ViewId } from '../screens/types';
import type { ScreenEditor } from './screen-editor';

/** The object that was changed: a field, a layout, a screen, or an object of the host, such as a report's element. */
export interface ChangeOwner {
  /** Missing for objects of the host. */
  design_kind?: string;
  id?: ViewId;
  /** The section that contains a field. */
  parent_widget?: ChangeOwner;
  /** The open form of a field. */
  edition_screen?: Screen | false;
  /** The screen of a layout. */
  screen?: object;
}

export interface PendingChange {
  object: ChangeOwner;
  /** The method of `object` that saves the change. It gets `args` and returns something truthy on success. */
  method_name: string;
  args: object;
  id: string;
  /** The method of `object` that checks whether the change may be saved. */
  validate: string | false;
  /** True for changes to the view's arrangement. They are saved after the fields, because they may name new ones. */
  view_change: boolean;
  /** The running save of this change. */
  saving?: Promise<unknown>;
}

/** Identifies the host's classes. Builds can give two classes the same name. */
const host_kinds = new WeakMap<object, string>();
const kind_of = (object: ChangeOwner): string =>
  object.design_kind ?? made_once(host_kinds, object.constructor, new_uuid);

export const change_id = (object: ChangeOwner, method_name: string): string =>
  `${kind_of(object)}${object.id}${method_name}`;

/**
 * Calls the method `name` of a changed object. Refuses objects such as the connection: only a script can have put them
 * here, to reach methods that it may not call.
 */
function run(object: ChangeOwner, name: string, args?: object): unknown {
  const operation: unknown = may_be_value(object) && Reflect.get(object, name);
  if (typeof operation !== 'function') throw new Error(`A changed object has no ${name}`);
  return operation.call(object, args);
}

/** Whether this is the creation of a field. */
const is_unsaved = ({ method_name, object }: PendingChange) =>
  method_name === 'save' && Number(object.id) < 0;

export async function validate(editor: ScreenEditor, id: string): Promise<boolean> {
  const change = editor.pending_changes.get(id);
  return !change?.validate || (await run(change.object, change.validate)) === true;
}

/** Saves one change. While its save runs, further calls share the result. */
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

/** Removes a saved change, unless a newer one has taken its place during the save. */
function forget(editor: ScreenEditor, change: PendingChange) {
  if (editor.pending_changes.get(change.id) === change) editor.remove_pending_change(change.id);
}

/** The number of unsaved sections around a field. */
function depth({ object }: PendingChange): number {
  let count = 0;
  for (let at = object.parent_widget; at && Number(at.id) < 0 && count < 50; at = at.parent_widget) count++;
  return count;
}

/** Saves fields first, and sections before the fields in them. Changes to the view's arrangement come last. */
export async function save_all(editor: ScreenEditor, ids: readonly string[]): Promise<void> {
  const { pending_changes } = editor;
  const wanted = ids.length ? ids : [...pending_changes.keys()];
  if (!(await editor.validate_pending_changes(wanted))) return;
  const changes = wanted.flatMap(id => pending_changes.get(id) ?? []);
  const fields = changes.filter(({ view_change }) => !view_change).sort((a, b) => depth(a) - depth(b));
  for (const { id } of fields) await editor.save_pending_change(id, true, true);

  // While a field is unsaved, keep the layout back: saved with a temporary id, it would lose the field's place.
  const waits = [...pending_changes.values()].some(is_unsaved);
  const arranged = ids.length ? changes : [...pending_changes.values()];
  for (const { id, view_change } of waits ? [] : arranged) {
    if (view_change) await editor.save_pending_change(id, true, true);
  }
  editor.has_pending_changes();
  if (editor.design_mode) editor.show_default_toolbar();
}
