/*
 * Checks the tree functions of `roleTree` against one small menu, built once from an unordered
 * flat list and shared by the tests. `outline` turns a tree into a short text, so an edit can be
 * checked by comparing two strings. Because the menu is shared, the tests also rely on edits
 * leaving it as it was. The later tests cover editor notes, drop positions and field rules.
 */
import { expect, test } from 'vitest';
import { type FlatNode, roleTree, type Tree } from './role-tree';

/**
 * `more` is spread last, so a test can replace the computed sequence. It has to for an id such as
 * 'new_1', where `Number(id) * 10` is NaN.
 */
const entry = (id: number | string, type: string, parent: any = null, more: any = {}): FlatNode => ({
  id,
  type,
  parent,
  sequence: Number(id) * 10,
  name: String(id),
  ...more,
});
const shown = { view: { id: 1, name: 'Sales', visible_menu: true } };
/**
 * The entry's own '0' wins over the view's `visible_menu: true`.
 */
const hidden = { view: { id: 2, visible_menu: true }, visible_menu: '0' };

/** Ids, with the children in parentheses: 1 (2, 3 (4)), 5 */
const menu = roleTree.buildTree([
  entry(5, 'view', null, shown),
  entry(4, 'view', 3, hidden),
  entry(1, 'category'),
  entry(3, 'category', 1),
  entry(2, 'view', 1, hidden),
]);
const outline = (tree: Tree): string =>
  tree.map(({ id, children }) => (children.length ? `${id}(${outline(children)})` : `${id}`)).join(' ');

test('a tree is built from a flat list, and flattened again', () => {
  expect(outline(menu)).toBe('1(2 3(4)) 5');
  // Entries 2 and 3 name views as parents, which can't hold entries, so both land at the top
  // level. The three entries with sequence 7 are ordered by id with numbers compared as numbers:
  // 9, 10, new_1. The null sequence sorts last.
  const odd = [
    entry(2, 'view', 9),
    entry(3, 'view', 2),
    entry(10, 'view', null, { sequence: 7 }),
    entry(9, 'view', null, { sequence: 7 }),
    entry('new_1', 'view', null, { sequence: 7 }),
    entry(1, 'view', null, { sequence: null }),
  ];
  expect(outline(roleTree.buildTree(odd))).toBe('9 10 new_1 2 3 1');
  expect(roleTree.flatten(menu).map(({ id, parent, sequence }) => [id, parent, sequence])).toEqual([
    [1, null, 10],
    [2, 1, 20],
    [3, 1, 30],
    [4, 3, 40],
    [5, null, 50],
  ]);
  // Only the list with the new entry gets new sequence numbers.
  const added = roleTree.insertNode(menu, { id: 'new_1', type: 'heading' }, 5, 'before');
  // The top list is now 1, new_1, 5 and is numbered 10, 20, 30. Entries 2, 3 and 4 keep 20, 30 and
  // 40, since their lists have no new entry.
  expect(roleTree.flatten(added).map(({ sequence }) => sequence)).toEqual([10, 20, 30, 40, 20, 30]);
});

test.each<[string, (tree: Tree) => Tree, string]>([
  ['a group moves with its entries', tree => roleTree.moveNode(tree, 3, 5, 'after'), '1(2) 5 3(4)'],
  [
    'an entry without a target moves to the end',
    tree => roleTree.moveNode(tree, 2, null, 'after'),
    '1(3(4)) 5 2',
  ],
  ['the entries of a removed group take its place', tree => roleTree.removeNode(tree, 1), '2 3(4) 5'],
  ['an entry moves up', tree => roleTree.shiftNode(tree, 5, 'up'), '5 1(2 3(4))'],
  ['an entry moves into the group above', tree => roleTree.shiftNode(tree, 5, 'in'), '1(2 3(4) 5)'],
  ['an entry moves out of its group', tree => roleTree.shiftNode(tree, 4, 'out'), '1(2 3 4) 5'],
])('%s', (_case, edit, expected) => {
  expect(outline(edit(menu))).toBe(expected);
  // The edit must not have changed the shared menu.
  expect(outline(menu)).toBe('1(2 3(4)) 5');
});

test.each<[string, (tree: Tree) => Tree]>([
  ['moving a group into itself', tree => roleTree.moveNode(tree, 1, 3, 'inside')],
  ['moving a group after itself', tree => roleTree.moveNode(tree, 1, 1, 'after')],
  ['moving into a view', tree => roleTree.moveNode(tree, 2, 5, 'inside')],
  ['moving an unknown entry', tree => roleTree.moveNode(tree, 99, 5, 'after')],
  ['moving in without a group above', tree => roleTree.shiftNode(tree, 1, 'in')],
  ['moving out at the top level', tree => roleTree.shiftNode(tree, 5, 'out')],
  ['removing an unknown entry', tree => roleTree.removeNode(tree, '5')],
  ['changing an unknown entry', tree => roleTree.updateNode(tree, 99, { name: 'x' })],
])('an edit without effect returns the same tree: %s', (_case, edit) => {
  // `toBe` compares identity: a copy with equal content would fail here. Removing '5' has no
  // effect because ids are compared strictly and the entry's id is the number 5.
  expect(edit(menu)).toBe(menu);
});

test('an edit copies only the changed entry and its parents', () => {
  const edited = roleTree.updateNode(menu, 4, { name: 'x' });
  // Entry 4 lies in 3, which lies in 1, so these three are copied while 2 and 5 are shared.
  expect(edited[0]).not.toBe(menu[0]);
  expect([edited[1], edited[0]!.children[0]]).toEqual([menu[1], menu[0]!.children[0]]);
  expect(edited[1]).toBe(menu[1]);
});

test('notes mark groups that show only as a heading, and headings with nothing below', () => {
  expect([...roleTree.menuNotes(menu)]).toEqual([
    [1, ['heading']],
    [3, ['heading']],
  ]);
  // With 5 moved to the front, group 1 is last and has no visible content, so it gets the second
  // note.
  const ends_empty = roleTree.moveNode(menu, 5, 1, 'before');
  expect(roleTree.menuNotes(ends_empty).get(1)).toEqual(['heading', 'trailing']);
});

// The limits themselves are outside the middle zone: 0.3 still counts as before and 0.7 already as
// after.
test.each([
  ['category', 0.3, 'before'],
  ['category', 0.5, 'inside'],
  ['category', 0.7, 'after'],
  ['view', 0.49, 'before'],
  ['view', 0.5, 'after'],
])('an entry dropped on a %s at height %s is placed %s', (type, fraction, position) => {
  expect(roleTree.dropPosition(entry(1, type), fraction)).toBe(position);
});

test('a field rule is removed with its last flag', () => {
  const rules = roleTree.setFieldRule([], 'total', 'visible', '0');
  expect(rules).toEqual([{ field: 'total', visible: '0', readonly: '', required: '' }]);
  expect(roleTree.setFieldRule(rules, 'total', 'visible', '')).toEqual([]);
  // The second call removed the rule from its own copy, not from the list it was given.
  expect(rules).toHaveLength(1);
  expect(['', '1', '0'].map(roleTree.nextTri)).toEqual(['1', '0', '']);
});
