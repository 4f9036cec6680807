/*
 * Replaces parts of the editor's draft with new objects and lists, then reports the change through
 * `_touch`. Menu edits let `roleTree` build a new tree and hand it to `change_menu`, whose answer
 * decides whether follow-up steps such as unfolding, selecting or noting a deletion happen. Access
 * to views outside the menu is held in `supporting`, `grants` and `revokes`, which `state_of_link`
 * combines with `deleted` to tell how a view stands.
 */
import type { RoleEditorScreen, RoleLinkedView } from './role-editor';
import { type FlatNode, type NodeId, type Position, type RoleView, roleTree, type Tree } from './role-tree';

/**
 * Edits of a role's draft. They are ignored while the role loads or saves. Edits that change nothing don't make it
 * unsaved.
 */

export interface NewItem {
  kind: string;
  view?: RoleView;
}

export function set_role_value(editor: RoleEditorScreen, name: string, value: unknown) {
  if (editor.locked) return;
  editor.roleDraft = { ...editor.roleDraft, [name]: value };
  editor._touch();
}

/** Replaces the menu, and returns whether that changed anything. */
export function change_menu(editor: RoleEditorScreen, menu: Tree): boolean {
  // Trees are compared by identity. An edit counts as no change only if `roleTree` hands back the
  // very tree it was given; an equal copy would count as a change.
  if (editor.locked || menu === editor.menu) return false;
  editor.menu = menu;
  editor._touch();
  return true;
}

function unfold(editor: RoleEditorScreen, id: NodeId | null | undefined) {
  // The explicit checks let an id of 0 pass, which a plain truth test would skip.
  if (id !== null && id !== undefined) editor.collapsed = { ...editor.collapsed, [id]: false };
}

export function move(editor: RoleEditorScreen, id: NodeId, target: NodeId | null, position: Position) {
  const is_moved = change_menu(editor, roleTree.moveNode(editor.menu, id, target, position));
  if (is_moved && position === 'inside') unfold(editor, target);
}

export function shift(editor: RoleEditorScreen, id: NodeId, direction: string) {
  const is_moved = change_menu(editor, roleTree.shiftNode(editor.menu, id, direction));
  // `editor.menu` is already the new tree here, so `parent` is the group that the node has just
  // entered. If that stayed folded, the node would vanish from the rows.
  if (is_moved && direction === 'in') unfold(editor, roleTree.findNode(editor.menu, id)?.parent?.id);
}

export function remove(editor: RoleEditorScreen, id: NodeId) {
  if (!change_menu(editor, roleTree.removeNode(editor.menu, id))) return;
  // The server knows nothing of a new entry, so only ids of stored ones are listed for deletion.
  if (!roleTree.isNew(id)) editor.deleted = [...editor.deleted, id];
  if (editor.selectedId === id) editor.selectedId = null;
}

const names = new Map([
  ['category', 'New group'],
  ['heading', 'New section'],
]);

/**
 * The view goes to `view` or to `child_records_view`, depending on the kind. For other kinds it is
 * left out.
 */
function new_node({ kind, view }: NewItem): FlatNode {
  const lists_records = kind === 'child_records';
  return {
    id: roleTree.newId(),
    type: kind,
    name: names.get(kind) ?? '',
    icon: null,
    color: '',
    mobile_hide: false,
    development: false,
    view: (kind === 'view' && view) || null,
    visible_menu: '',
    readonly: false,
    domain: '',
    default_order: '',
    transaction_context: '',
    fields: [],
    child_records_view: (lists_records && view) || null,
    child_records_rec_name: lists_records ? 'rec_name' : '',
    child_records_action: null,
  };
}

export function drop_new(
  editor: RoleEditorScreen,
  item: NewItem,
  target: NodeId | null,
  position: Position,
  quiet: boolean,
): NodeId | null {
  // `change_menu` checks this too, but only after the branch below could have changed the
  // selection and shown a message.
  if (editor.locked) return null;
  if (item.kind === 'view' && item.view) {
    const { id, name } = item.view;
    const present = roleTree.findViewNode(editor.menu, id);
    if (present) {
      if (!quiet) {
        editor.select(present.id);
        editor._snack(`"${name}" is already in this menu`);
      }
      return null;
    }
    const line = editor.supporting.find(({ view }) => view?.id === id);
    if (line) return promote(editor, line.id, target, position) ? line.id : null;
  }
  const node = new_node(item);
  if (!change_menu(editor, roleTree.insertNode(editor.menu, node, target, position))) return null;
  if (position === 'inside') unfold(editor, target);
  if (!quiet) editor.select(node.id);
  return node.id;
}

/**
 * Moves a supporting line into the menu. The entry keeps the line's id, so that the server doesn't create a second
 * line.
 */
export function promote(
  editor: RoleEditorScreen,
  line_id: number,
  target: NodeId | null,
  position: Position,
): boolean {
  const line = editor.supporting.find(({ id }) => id === line_id);
  if (!line) return false;
  // The line's own `parent` and `sequence` are left out, so that they can't contradict the place
  // where the node is inserted.
  const { linked: _linked, parent: _parent, sequence: _sequence, ...settings } = line;
  const node: FlatNode = { ...settings, id: line_id, type: 'view', visible_menu: '1' };
  // The line leaves `supporting` only after the insertion worked. Otherwise the view would be lost
  // from both lists.
  if (!change_menu(editor, roleTree.insertNode(editor.menu, node, target, position))) return false;
  editor.supporting = editor.supporting.filter(each => each !== line);
  editor.select(line_id);
  return true;
}

export function grant(editor: RoleEditorScreen, { id }: { id: number }) {
  if (editor.locked || editor.grants.some(({ view }) => view === id)) return;
  editor.grants = [...editor.grants, { view: id }];
  editor._touch();
}

export function revoke(editor: RoleEditorScreen, line_id: number) {
  if (editor.locked || editor.revokes.includes(line_id)) return;
  editor.revokes = [...editor.revokes, line_id];
  // The line stops counting as a used view at once, while its id stays in `revokes` for
  // `state_of_link`.
  editor.supporting = editor.supporting.filter(({ id }) => id !== line_id);
  editor._touch();
}

/**
 * The line is asked first, so a revoked line shows as 'revoked' even if its view is used
 * elsewhere. A deleted line no longer counts: its view is then 'pending' if it was granted anew,
 * 'granted' if the menu or another line still has it, and otherwise 'missing'.
 */
export function state_of_link(editor: RoleEditorScreen, { line, view }: RoleLinkedView) {
  if (line && !editor.deleted.includes(line)) return editor.revokes.includes(line) ? 'revoked' : 'granted';
  if (editor.grants.some(granted => granted.view === view.id)) return 'pending';
  return editor.usedViewIds.has(view.id) ? 'granted' : 'missing';
}
