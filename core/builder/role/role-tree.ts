/*
 * Turns the server's flat menu list into a nested tree, edits that tree without changing it, and
 * flattens it again for a save. `buildTree` and `flatten` are the two ends; between them, edits go
 * through `mapTree` or `replace`, which copy only the path to the changed node. Callers can
 * therefore compare references to see whether an edit did anything. While a tree is edited,
 * nesting and list order decide an entry's place; its `parent` and `sequence` fields are brought
 * up to date only by `flatten`.
 */
import type { ViewId } from '../../screens/types';

/** A number for saved entries, a text for new ones. */
export type NodeId = number | string;
export type Position = 'before' | 'after' | 'inside';

export interface RoleFieldRule {
  field: string;
  /** "1" or "0"; empty if the role has no rule. */
  visible: string;
  readonly: string;
  required: string;
}

export interface RoleView {
  id: ViewId;
  name?: string;
  visible_menu?: boolean;
  [name: string]: unknown;
}

/** An entry of a role's menu. The server sends a flat list, in which `parent` and `sequence` tell an entry's place. */
export interface FlatNode {
  id: NodeId;
  type: string;
  parent?: NodeId | null;
  sequence?: number | null;
  name?: string;
  view?: RoleView | null;
  /** "1" shows the entry and "0" hides it; without either the view decides. */
  visible_menu?: string;
  child_records_view?: RoleView | null;
  fields?: RoleFieldRule[];
  [name: string]: unknown;
}
export interface RoleMenuNode extends FlatNode {
  children: Tree;
}
/**
 * Immutable: an edit returns a new tree that shares its unchanged parts. An edit without effect returns the same tree.
 */
export type Tree = readonly RoleMenuNode[];

/**
 * `list` is the array that holds the node: the children of `parent`, or the top level if `parent`
 * is null. `list[index]` is the node.
 */
export interface Place {
  node: RoleMenuNode;
  parent: RoleMenuNode | null;
  index: number;
  list: Tree;
}

/**
 * Keeps ids apart that are made within the same millisecond.
 */
let count = 0;
const newId = () => `new_${Date.now().toString(36)}_${count++}`;
/**
 * The type alone decides: a saved id must stay a number, since even '5' would count as new.
 */
const isNew = (id: unknown): id is string => typeof id === 'string';
const canNest = (node?: FlatNode | null): boolean => node?.type === 'category';

function bySequence(one: FlatNode, other: FlatNode): number {
  const [first, second] = [
    one.sequence ?? Number.POSITIVE_INFINITY,
    other.sequence ?? Number.POSITIVE_INFINITY,
  ];
  // Equal values must not be subtracted, because two missing sequences would give Infinity -
  // Infinity, which is NaN. They go on to the comparison by id, where 9 comes before 10.
  if (first !== second) return first - second;
  return String(one.id).localeCompare(String(other.id), undefined, { numeric: true });
}

/**
 * Works in two passes, so a child may come before its parent in the list. If an id occurs twice,
 * the later entry replaces the earlier one.
 */
function buildTree(entries?: readonly FlatNode[] | null): Tree {
  const nodes = new Map<NodeId, RoleMenuNode & { children: RoleMenuNode[] }>();
  for (const entry of entries ?? []) nodes.set(entry.id, { ...entry, children: [] });
  const top: RoleMenuNode[] = [];
  for (const node of nodes.values()) {
    // An entry whose parent is null, unknown or not a category goes to the top level, so it stays
    // visible in the editor.
    const parent = nodes.get(node.parent as NodeId);
    (parent && canNest(parent) ? parent.children : top).push(node);
  }
  top.sort(bySequence);
  for (const { children } of nodes.values()) children.sort(bySequence);
  return top;
}

/**
 * Whether a list has only stored entries, in their stored order. Then they keep their sequence numbers; otherwise all
 * entries of the list get new ones.
 */
const keepsSequences = (list: Tree, parent: NodeId | null): boolean =>
  list.every(
    (node, at) =>
      !isNew(node.id) &&
      node.parent === parent &&
      'sequence' in node &&
      (at === 0 || bySequence(list[at - 1], node) < 0),
  );

/**
 * Lists a parent before its children, which `take_over_saved` in saving.ts needs. Each entry's
 * `parent` is set from its place in the tree.
 */
function flatten(tree: Tree, parent: NodeId | null = null): FlatNode[] {
  // Decided for each list of siblings. If an entry with sequence 50 is moved in front of one with
  // 10, the order no longer matches and the list is numbered 10, 20 and so on. An entry that came
  // from another parent has the same effect.
  const keeps = keepsSequences(tree, parent);
  return tree.flatMap(({ children, ...node }, at) => [
    { ...node, parent, sequence: keeps ? node.sequence : (at + 1) * 10 },
    ...flatten(children, node.id),
  ]);
}

/**
 * Looks through one whole level before going deeper. Ids are compared strictly, so 5 and '5' are
 * different.
 */
function findNode(tree: Tree, id: unknown, parent: RoleMenuNode | null = null): Place | null {
  const index = tree.findIndex(node => node.id === id);
  if (index >= 0) return { node: tree[index], parent, index, list: tree };
  for (const node of tree) {
    const found = findNode(node.children, id, node);
    if (found) return found;
  }
  return null;
}

/**
 * True only for entries below the node, not for the node itself.
 */
const contains = (node: RoleMenuNode, id: unknown): boolean => findNode(node.children, id) !== null;

function shownInMenu({ visible_menu, view }: FlatNode): boolean {
  if (visible_menu === '1') return true;
  // Any value other than '1' or '0', such as an empty text, leaves the decision to the view.
  // Without a view the entry is hidden.
  return visible_menu !== '0' && !!view?.visible_menu;
}

const hasMenuContent = (category: RoleMenuNode): boolean => category.children.some(is_shown);
/**
 * Calls `hasMenuContent` for nested groups, so one visible entry at any depth makes all groups
 * above it visible. A heading doesn't count as content.
 */
function is_shown(node: RoleMenuNode): boolean {
  if (node.type === 'view') return shownInMenu(node);
  if (node.type === 'child_records') return !!node.child_records_view;
  return canNest(node) && hasMenuContent(node);
}

/**
 * Notes for the editor. "heading": the menu shows this group only as a title. "trailing": this title has nothing below
 * it.
 */
function menuNotes(tree: Tree): Map<NodeId, string[]> {
  const notes = new Map<NodeId, string[]>();
  // Adds to the notes a node already has, since a group can get both.
  const note = ({ id }: RoleMenuNode, text: string) => notes.set(id, [...(notes.get(id) ?? []), text]);
  walk(tree, node => {
    // A group without children gets no "heading" note; only one whose entries are all hidden does.
    if (canNest(node) && node.children.length && !hasMenuContent(node)) note(node, 'heading');
  });
  // Goes through the top level from the end. Titles are noted, hidden views are skipped, and the
  // first other entry ends the search, because the titles above it have something below them.
  for (const node of [...tree].reverse()) {
    const is_title = node.type === 'heading' || (canNest(node) && !hasMenuContent(node));
    if (is_title) note(node, 'trailing');
    else if (node.type !== 'view' || shownInMenu(node)) break;
  }
  return notes;
}

/**
 * Visits a node before its children, in menu order.
 */
function walk(
  tree: Tree,
  visit: (node: RoleMenuNode, depth: number, parent: RoleMenuNode | null) => void,
  depth = 0,
  parent: RoleMenuNode | null = null,
): void {
  for (const node of tree) {
    visit(node, depth, parent);
    walk(node.children, visit, depth + 1, node);
  }
}

/**
 * Children are mapped first, so `change` gets a node whose children are already up to date.
 */
function mapTree(tree: Tree, change: (node: RoleMenuNode) => RoleMenuNode): Tree {
  const mapped = tree.map(node => {
    const children = mapTree(node.children, change);
    return change(children === node.children ? node : { ...node, children });
  });
  // Returning the old array if no node differs is what keeps unchanged branches shared, and an
  // edit without a match free of effect.
  return mapped.some((node, at) => node !== tree[at]) ? mapped : tree;
}

type Patch = Partial<RoleMenuNode> | ((node: RoleMenuNode) => Partial<RoleMenuNode>);

const updateNode = (tree: Tree, id: unknown, patch: Patch): Tree =>
  mapTree(tree, node => {
    if (node.id !== id) return node;
    // A shallow merge: fields that the patch leaves out stay. A patch may even change the id, as
    // saving.ts does for entries that have been saved.
    return { ...node, ...(typeof patch === 'function' ? patch(node) : patch) };
  });

/** Replaces a node by those that `put` returns. */
function replace(tree: Tree, id: unknown, put: (node: RoleMenuNode) => Tree): Tree {
  const at = tree.findIndex(node => node.id === id);
  if (at >= 0) return [...tree.slice(0, at), ...put(tree[at]), ...tree.slice(at + 1)];
  for (const [index, node] of tree.entries()) {
    const children = replace(node.children, id, put);
    // A different array means that the node was found in this branch. The search stops there, and
    // siblings are reused as they are.
    if (children !== node.children)
      return [...tree.slice(0, index), { ...node, children }, ...tree.slice(index + 1)];
  }
  return tree;
}

/** Removes a node. Its children take its place. */
const removeNode = (tree: Tree, id: unknown): Tree => replace(tree, id, ({ children }) => children);
/**
 * Unlike `removeNode`, this takes the children out together with the node.
 */
const detach = (tree: Tree, id: unknown): Tree => replace(tree, id, () => []);

function insertNode(
  tree: Tree,
  given: FlatNode & { children?: Tree },
  target_id: NodeId | null | undefined,
  position: Position,
): Tree {
  const node: RoleMenuNode = { ...given, children: given.children ?? [] };
  const target = findNode(tree, target_id)?.node;
  // An unknown or missing target isn't an error: the entry goes to the end of the top level.
  if (!target) return [...tree, node];
  if (position !== 'inside')
    return replace(tree, target.id, found => (position === 'after' ? [found, node] : [node, found]));
  if (!canNest(target)) return tree;
  return updateNode(tree, target.id, ({ children }) => ({ children: [...children, node] }));
}

function moveNode(tree: Tree, id: unknown, target_id: NodeId | null | undefined, position: Position): Tree {
  const node = findNode(tree, id)?.node;
  // A target inside the moved group would disappear together with it, and `insertNode` would then
  // put the group at the end of the menu.
  if (!node || id === target_id || contains(node, target_id)) return tree;
  // This has to be checked before the node is detached. `insertNode` also refuses such a target,
  // but it would return the tree that the node is already missing from.
  if (position === 'inside' && !canNest(findNode(tree, target_id)?.node)) return tree;
  return insertNode(detach(tree, id), node, target_id, position);
}

function shiftNode(tree: Tree, id: unknown, direction: string): Tree {
  const place = findNode(tree, id);
  if (!place) return tree;
  const { index, list, parent } = place;
  // At the ends of a list these are undefined. The conditions below then fail, and the tree is
  // returned unchanged.
  const [above, below] = [list[index - 1], list[index + 1]];
  if (direction === 'up' && above) return moveNode(tree, id, above.id, 'before');
  if (direction === 'down' && below) return moveNode(tree, id, below.id, 'after');
  // The entry becomes the last child of the group directly above it. 'out' does the reverse and
  // puts it right after its former group.
  if (direction === 'in' && canNest(above)) return moveNode(tree, id, above.id, 'inside');
  if (direction === 'out' && parent) return moveNode(tree, id, parent.id, 'after');
  return tree;
}

export interface MenuRow {
  node: RoleMenuNode;
  depth: number;
}
/**
 * Numeric ids become text keys, so `collapsed[3]` reads the key "3".
 */
export type Collapsed = { readonly [category_id: string]: boolean };

/**
 * A collapsed group keeps its own row; only the rows below it are left out.
 */
function visibleRows(tree: Tree, collapsed: Collapsed = {}, depth = 0): MenuRow[] {
  return tree.flatMap(node => [
    { node, depth },
    ...(collapsed[node.id] ? [] : visibleRows(node.children, collapsed, depth + 1)),
  ]);
}

/** Where a dropped entry goes. `fraction` tells how far down the target's row the pointer is, from 0 to 1. */
function dropPosition(target: FlatNode, fraction: number): Position {
  // A group's row has three zones, and its middle part means inside. Other rows have just two
  // halves: at 0.5 a view gives 'after'.
  if (canNest(target) && fraction > 0.3 && fraction < 0.7) return 'inside';
  return fraction < 0.5 ? 'before' : 'after';
}

const unnamed = new Map([
  ['category', 'Group'],
  ['heading', 'Section'],
]);
/**
 * An empty name counts as missing, so the view's name is tried next, and then a general word for
 * groups and headings.
 */
const nodeLabel = (node?: FlatNode | null): string =>
  node ? node.name || node.view?.name || (unnamed.get(node.type) ?? '') : '';

/**
 * Lists views in menu order and skips entries of type view that carry no view data.
 */
function view_nodes(tree: Tree): { node: RoleMenuNode; view: RoleView }[] {
  const found: { node: RoleMenuNode; view: RoleView }[] = [];
  walk(tree, node => {
    if (node.type === 'view' && node.view) found.push({ node, view: node.view });
  });
  return found;
}
const findViewNode = (tree: Tree, view_id: unknown): RoleMenuNode | null =>
  view_nodes(tree).find(({ view }) => view.id === view_id)?.node ?? null;
const viewIdsIn = (tree: Tree): Set<ViewId> => new Set(view_nodes(tree).map(({ view }) => view.id));

/**
 * A click goes round in a circle: no rule, '1', '0', no rule. An unknown value is treated like no
 * rule.
 */
function nextTri(value: unknown): string {
  if (value === '1') return '0';
  return value === '0' ? '' : '1';
}

type Flag = 'visible' | 'readonly' | 'required';

function setFieldRule(
  rules: readonly RoleFieldRule[] | null | undefined,
  field: string,
  flag: Flag,
  value: string,
): RoleFieldRule[] {
  // Each rule is copied too, because the flag is set on the rule object itself.
  const copy = (rules ?? []).map(rule => ({ ...rule }));
  // If a field has several rules, the last one is changed.
  let rule = copy.findLast(each => each.field === field);
  if (!rule) copy.push((rule = { field, visible: '', readonly: '', required: '' }));
  rule[flag] = value;
  // The text '0' is truthy, so a rule that only forbids something is kept. Only empty texts count
  // as unset.
  const is_empty = !rule.visible && !rule.readonly && !rule.required;
  // Compares the object rather than the field name, so other rules for the same field stay.
  return is_empty ? copy.filter(each => each !== rule) : copy;
}

/** Functions for a role's menu, for the editor and for the host that draws it. */
export const roleTree = {
  newId,
  isNew,
  canNest,
  buildTree,
  // Hides the `parent` parameter, which only the recursion may set.
  flatten: (tree: Tree) => flatten(tree),
  findNode: (tree: Tree, id: unknown) => findNode(tree, id),
  contains,
  shownInMenu,
  hasMenuContent,
  menuNotes,
  walk,
  updateNode,
  removeNode,
  insertNode,
  moveNode,
  shiftNode,
  visibleRows: (tree: Tree, collapsed?: Collapsed) => visibleRows(tree, collapsed),
  dropPosition,
  nodeLabel,
  findViewNode,
  viewIdsIn,
  nextTri,
  setFieldRule,
};
