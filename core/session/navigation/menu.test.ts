/*
 * Runs `Menu` against a stubbed connection and an in-memory `localStorage`, and checks the tree it
 * builds, the active entry, the remembered categories, the order of closing and categories filled
 * from records. Tests take their menu from `new_menu` and then call `setup_tree`, because entries
 * exist only after that call. The storage map and the declared environment outlive a single test,
 * so the hooks reset them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { declare_environment } from '../../expr/environment';
import type { Connection } from '../connection/connection';
import { type CategoryMenuEntry, Menu, type RecordCategoryMenuEntry, type ViewMenuEntry } from './menu';

const items = new Map<string, string>();
beforeEach(() => {
  items.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  // The phone test declares `native`, which would otherwise still hold for the tests after it.
  declare_environment(undefined);
});

const routes = [{ id: 7, type: 'list', name: 'Sales', icon: 'cart' }];
/**
 * Without a user, `user_context` is false, and the storage key then gets no user suffix.
 */
function new_menu(user?: number) {
  const connection = {
    user_context: user ? { base_values: { id: user } } : false,
    // The `::here` ending shows in an expected key that the name went through the connection.
    storageKey: (key: string) => `${key}::here`,
    getRouteById: (id: number) => routes.find(route => route.id === id),
    getRouteDefinitionById: (id: number) => routes.find(route => route.id === id),
  } as unknown as Connection;
  return new Menu(connection, [], [], 'brimora_menu_expanded');
}

const tree = [
  7,
  { type: 'view', view: 7, line: 2, name: 'Open sales' },
  { type: 'category', id: 1, name: 'All', childs: [7, { type: 'category', id: 2, name: 'In', childs: [7] }] },
];

test('builds the menu from views, lines and categories', () => {
  const menu = new_menu();
  menu.setup_tree([], tree);
  const [view, line, category] = menu.tree as [ViewMenuEntry, ViewMenuEntry, CategoryMenuEntry];
  expect([view.view_id, view.icon_id, view.route?.name]).toEqual([7, 'cart', 'Sales']);
  // A null `menu_key` keeps an entry out of the remembered ids.
  expect([line.view_id, line.line, line.name, line.menu_key]).toEqual([7, 2, 'Open sales', null]);
  expect(category.childs.map(child => [child.level, child.parent])).toEqual([
    [1, category],
    [1, category],
  ]);
  view.select();
  line.select();
  // Both entries open view 7, so the active mark must follow the entry and not its view id.
  expect([view.active, line.active, menu.active_entry]).toEqual([false, true, line]);
});

test('an unknown type of entry leaves the tree as it was', () => {
  const menu = new_menu();
  menu.setup_tree([], [7]);
  const before = menu.tree;
  expect(() => menu.setup_tree([], [{ type: 'folder' }])).toThrow('Unsupported Menu Type: folder');
  // `toBe` compares identity. The error is thrown while the new entries are still being mapped, so
  // `tree` is never reassigned.
  expect(menu.tree).toBe(before);
});

test('a category of records whose view is missing does not break the other entries', () => {
  const menu = new_menu();
  // With no `child_records_view` there is nothing to load, so `childs` stays empty and the entry
  // behind it is still built.
  menu.setup_tree([], [{ type: 'child_records', id: 3, name: 'Customers' }, 7]);
  expect(menu.tree.map(entry => [entry.type, entry.childs])).toEqual([
    ['child_records', []],
    ['view', []],
  ]);
});

test('remembers the open categories of each user', () => {
  const menu = new_menu(5);
  menu.setup_tree([], tree);
  menu.tree[2]!.set_expanded(true);
  expect([...items]).toEqual([['brimora_menu_expanded_5::here', '["1"]']]);

  const is_open = (user: number) => {
    // A second menu has to read its state from storage, so nothing can carry over from the first
    // object.
    const other = new_menu(user);
    other.setup_tree([], tree);
    return other.tree[2]!.expanded;
  };
  expect([is_open(5), is_open(6)]).toEqual([true, false]);
  // Unreadable JSON counts as nothing open, so the category starts closed and `setup_tree` does
  // not throw.
  items.set('brimora_menu_expanded_5::here', '{broken');
  expect(is_open(5)).toBe(false);
});

test('closes the outer categories first when closing from inside', () => {
  const menu = new_menu();
  menu.setup_tree([], tree);
  const outer = menu.tree[2]!;
  const inner = outer.childs[1]!;
  outer.set_expanded(true);
  inner.set_expanded(true);
  const closed: string[] = [];
  // The spy is set after both categories were opened, so `closed` holds only the calls made by the
  // cascade, in their order.
  vi.spyOn(menu, 'remember_expanded').mockImplementation(entry => void closed.push(entry.name!));
  inner.childs[0]!.cascade_close();
  expect(closed).toEqual(['All', 'In']);
});

test('opening a root closes the others, but not the one around the entry', () => {
  const menu = new_menu();
  menu.setup_tree(
    [],
    [1, 2, 3].map(id => ({ type: 'category', id, childs: [7] })),
  );
  const [first, second, third] = menu.tree;
  for (const root of menu.tree) root.set_expanded(true);
  // The entry is a child of the second root, so that root stays open while the first and third
  // close.
  menu.toogle_root(second!.childs[0]!);
  expect(menu.expanded_roots).toEqual([second]);
  third!.set_expanded(true);
  // Here the entry is itself a root: the third stays open and the second, left open by the
  // previous call, closes.
  menu.toogle_root(third!);
  expect([first, second, third].map(root => root!.expanded)).toEqual([false, false, true]);
});

const teams = {
  type: 'child_records',
  name: 'Teams',
  child_records_view: { id: 9, type: 'list' },
  child_records_action: { id: 3 },
  child_records_rec_name: 'title',
};

test('the phone loads no records for its menu before their category is opened', () => {
  declare_environment('native');
  const menu = new_menu();
  const load = vi.spyOn(menu.group, 'addScreen').mockReturnValue({ data: { records: [] } } as any);
  menu.setup_tree([], [teams]);
  expect(load).not.toHaveBeenCalled();
  menu.tree[0]!.select();
  // The second selection must not load again, hence the single call expected below.
  menu.tree[0]!.select();
  expect(load).toHaveBeenCalledTimes(1);
});

test('the records of a view become entries that open them', () => {
  const menu = new_menu();
  const execute = vi.fn();
  let loaded = () => {};
  const screen = {
    data: { records: [] as any[] },
    // Only id 3, the one in `child_records_action`, yields an action, so a wrong id would leave
    // `execute` uncalled.
    get_action_by_id: (id: number) => (id === 3 ? { execute } : undefined),
  };
  vi.spyOn(menu.group, 'addScreen').mockImplementation((...args: any[]) => {
    // The eleventh argument of `addScreen` is the callback for loaded records. Holding it lets the
    // test decide when they arrive, but ties it to the order of the parameters.
    loaded = args[10];
    return screen as any;
  });
  menu.setup_tree([], [teams]);
  const category = menu.tree[0] as RecordCategoryMenuEntry;
  expect(category.childs).toEqual([]);
  const record = { _values: { id: 11, title: 'North' } };
  // The records must be in place before `loaded()` runs, because the entries are built from them
  // then. Their names come from `title`, as `child_records_rec_name` says.
  screen.data.records = [record];
  loaded();
  expect(category.childs.map(child => child.name)).toEqual(['North']);
  category.childs[0]!.select();
  // The action receives the record object in an array, not its id.
  expect(execute).toHaveBeenCalledWith([record]);
});
