/*
 * Moves a role between the server and its editor. `load` and `save` leave the requests to the
 * editor's draft methods, `apply` fills the editor from a payload, and `body_of` builds what a
 * save sends. The menu is a tree in the editor and a flat list on the way in and out. If a save
 * got no answer, `take_over_saved` compares the draft with the server's current data, so that a
 * repeated save doesn't do the same work twice. `load_groups` and `create` serve the form for a
 * new role.
 */
import { runInAction } from 'mobx';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import {
  is_anything,
  is_id,
  is_number,
  list_of,
  object_with,
  optional,
  type Shape,
} from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_made } from '../creation';
import { read, reason_of } from '../expect-answer';
import { message_of } from '../tasks';
import type { Role, RoleEditorScreen, RoleLinkedView, RoleSupportingLine } from './role-editor';
import { type FlatNode, type NodeId, roleTree } from './role-tree';

export interface RoleEditorPayload {
  role: Role;
  nodes?: FlatNode[];
  supporting?: RoleSupportingLine[];
  linked?: { [key: string]: RoleLinkedView };
  /** In the answer to a save: the ids of new entries, by their temporary ids. */
  saved?: { ids?: { [temporary_id: string]: number } };
}

/** The body of a save. */
export interface RoleDraft {
  /**
   * The `nodes` are the whole menu, not just its changes, while deletions, grants and revocations
   * are sent as separate lists of ids.
   */
  role: { readonly [name: string]: unknown };
  nodes: FlatNode[];
  deleted: readonly NodeId[];
  grant: readonly { view: number }[];
  revoke: readonly number[];
}

/**
 * Only `role`, `nodes` and `supporting` are described here. `take_over_saved` tests the entries of
 * `linked` itself.
 */
export const is_payload: Shape<RoleEditorPayload> = object_with<RoleEditorPayload>({
  role: object_with<Role>({ id: is_number }),
  nodes: optional(list_of(object_with<FlatNode>({ id: is_id }))),
  supporting: optional(list_of(object_with<RoleSupportingLine>({ id: is_number }))),
});
const is_groups = list_of(is_anything);

const unreadable = 'Could not load the role (only view editors can configure roles).';

export async function load(editor: RoleEditorScreen, given?: number): Promise<void> {
  const id = given ?? editor.subject;
  if (!id || id === 'new') return;
  // The draft has to be there first. If it can't be loaded, nothing else is requested.
  if (!(await editor.load_draft(id, editor.path_of(id), unreadable))) return;
  in_background(editor.loadSuggestions());
  in_background(editor._loadIcons());
  // `apply` clears the matrix and the preview, so the one on screen needs to be requested again.
  if (editor.mode === 'matrix') in_background(editor.loadMatrix());
  if (editor.mode === 'preview') in_background(editor.loadPreview());
}

/** Shows the server's data as the draft. An empty payload clears the editor. */
export function apply(editor: RoleEditorScreen, payload: Partial<RoleEditorPayload>) {
  const { role = null, nodes, supporting, linked, saved } = payload;
  // Reloading the same role keeps the chosen preview user; another role clears it.
  if (role?.id !== editor.roleId) editor.previewUser = null;
  // `take_over_saved` later reads the known ids from here, so this must remain what the server
  // sent, without the user's edits.
  editor.stored = payload;
  editor.role = role;
  editor.roleDraft = role
    ? { name: role.name ?? '', custom_home_view: role.custom_home_view ?? '', sequence: role.sequence }
    : {};
  editor.menu = roleTree.buildTree(nodes);
  editor.supporting = supporting ?? [];
  editor.linked = linked ?? {};
  // The payload is the new starting point, so edits waiting to be sent are dropped along with the
  // count of changes.
  editor.deleted = [];
  editor.grants = [];
  editor.revokes = [];
  editor.changes = 0;
  // The matrix and the preview are loaded again when they are shown.
  editor.matrix = null;
  editor.previewData = null;
  // Lets the selection survive a save: if 'new_a_0' was selected and the answer maps it to 57,
  // entry 57 is selected now.
  const selected = saved?.ids?.[String(editor.selectedId)] ?? editor.selectedId;
  // 'role' stands for the role itself and has no entry in the menu, so it isn't looked up.
  const is_there = selected === 'role' || roleTree.findNode(editor.menu, selected);
  editor.selectedId = is_there ? selected : null;
}

export function body_of(editor: RoleEditorScreen): RoleDraft {
  return {
    role: editor.roleDraft,
    nodes: roleTree.flatten(editor.menu),
    deleted: editor.deleted,
    grant: editor.grants,
    revoke: editor.revokes,
  };
}

export async function save(editor: RoleEditorScreen): Promise<boolean> {
  const id = editor.roleId;
  if (!id || editor.busy || editor.readonlyRole) return false;
  // The body is passed as a function, so it describes the menu at the time `save_draft` calls it.
  return editor.save_draft(id, editor.path_of(id), () => body_of(editor), 'Role saved');
}

/**
 * Called when the last save got no answer. Gives new entries the ids that this save has created, and drops the
 * deletions, grants and revocations that it has done.
 */
export function take_over_saved(editor: RoleEditorScreen, now: RoleEditorPayload): void {
  const known = new Set((editor.stored.nodes ?? []).map(node => node.id));
  // Entries that the server has now but didn't have at the last load: the candidates for what the
  // lost save created.
  const free = (now.nodes ?? []).filter(node => !known.has(node.id));
  const ids = new Map<NodeId, NodeId>();
  // `flatten` gives parents before children, so a new group already has its saved id when its
  // entries are compared.
  for (const node of roleTree.flatten(editor.menu)) {
    if (!roleTree.isNew(node.id)) continue;
    // A new entry's parent may be new as well. The server knows that parent by its saved id, so
    // the comparison needs that id.
    const parent = ids.get(node.parent!) ?? node.parent;
    const at = free.findIndex(other => look_of(other, other.parent) === look_of(node, parent));
    // A match is taken out of `free`, so two new headings with the same name get two different
    // ids. An entry without a match stays new and is sent again.
    if (at >= 0) ids.set(node.id, free.splice(at, 1)[0].id);
  }
  const lines = new Set([...(now.nodes ?? []), ...(now.supporting ?? [])].map(line => line.id));
  const granted = new Set(
    Object.values(now.linked ?? {})
      .filter(entry => is_object(entry) && entry.line)
      .map(({ view }) => view.id),
  );
  for (const [from, to] of ids) editor.menu = roleTree.updateNode(editor.menu, from, { id: to });
  editor.selectedId = ids.get(editor.selectedId!) ?? editor.selectedId;
  // A line that the server no longer has is already deleted. With deletions 4 and 7, if only 7
  // still exists, just 7 is left to delete. Revocations work the same way.
  editor.deleted = editor.deleted.filter(each => lines.has(each));
  editor.revokes = editor.revokes.filter(each => lines.has(each));
  // A grant is done once the server links a line to its view.
  editor.grants = editor.grants.filter(({ view }) => !granted.has(view));
}

/**
 * Describes an entry by its content, as text that can be compared. A missing name equals an empty
 * one. The sequence isn't included, so a different order doesn't prevent a match.
 */
const look_of = ({ type, name, view, child_records_view }: FlatNode, parent: unknown) =>
  JSON.stringify([type, name || '', view?.id ?? null, child_records_view?.id ?? null, parent ?? null]);

export async function load_groups(editor: RoleEditorScreen): Promise<void> {
  // Groups are loaded once. After a failure `roleGroups` stays unset, so the next call tries
  // again.
  if (editor.roleGroups) return;
  const groups = await read(editor, '/role/groups', {}, is_groups);
  if (!(groups instanceof Failure)) editor.roleGroups = groups;
}

const not_created = 'The role could not be created.';

export async function create(editor: RoleEditorScreen): Promise<number | null> {
  const name = editor.newRole.name.trim();
  if (!name) {
    editor.createError = 'Give the role a name.';
    return null;
  }
  // A second click while the first request is running must not create a second role.
  if (editor.creating) return null;
  runInAction(() => {
    editor.creating = true;
    editor.createError = null;
  });
  // The form holds the group as text: '7' is sent as 7, and an empty choice as null.
  const group = editor.newRole.group ? Number(editor.newRole.group) : null;
  try {
    const id = await editor.creation.create_and_open(name, () =>
      write(editor, 'POST', '/role/new', { name, group }, is_made),
    );
    if (id instanceof Failure) {
      editor.createError = reason_of(id, not_created);
      return null;
    }
    // The form is cleared only after success. After a failure the user's input is still there for
    // another try.
    editor.newRole = { name: '', group: '' };
    editor._snack('Role created: add its menu', 'success');
    return id;
  } catch (error) {
    editor.createError = message_of(error);
    return null;
  } finally {
    editor.creating = false;
  }
}
