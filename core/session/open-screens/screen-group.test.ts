/*
 * Checks when a `ScreenGroup` reuses a screen and when it makes another, and how it treats offline
 * views, embedded screens, child groups and unsaved changes. Fake screen classes go into the
 * shared type registry, so the group's own code picks and constructs them, and a screen's
 * constructor shows which class was picked. Before each test, a new connection and main group
 * replace the former ones, so stored screens and call counts don't carry over.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Connection } from '../connection/connection';
import { anyScreenDirty } from '../unsaved-work';
import { ScreenGroup } from './screen-group';
import { register_base_screen, screen_type_registry } from './screen-types';

class FakeScreen {
  id: any;
  view: any;
  type: any;
  start_empty: any;
  title = '';
  context: any;
  custom_bundle_hash: any;
  is_dirty = false;
  started = false;
  follow = vi.fn(async () => undefined);
  field_childs: ScreenGroup;
  modal_childs: ScreenGroup;
  constructor(
    readonly group: ScreenGroup,
    view: any,
    connection: Connection,
    ...rest: any[]
  ) {
    this.view = view;
    this.id = view.id;
    this.start_empty = view.start_empty;
    // `rest` starts after the connection, so these indexes follow the order of arguments in
    // `addScreen`'s constructor call: 12 is the context, 13 the type override. An argument added
    // before them there shifts both.
    this.context = rest[12];
    this.type = rest[13] || view.type;
    // Child groups must pass true, or each fake screen would register itself as the connection's
    // main group. `set_active_screen` also reads `field_childs` of the screen being left.
    this.field_childs = group.createGroup(connection, true);
    this.modal_childs = group.createGroup(connection, true);
  }
  start() {
    this.started = true;
  }
  set_title(title: string) {
    this.title = title;
  }
  set_context(context: any) {
    this.context = { ...this.context, ...context };
  }
}
class FakeList extends FakeScreen {}
class FakeForm extends FakeScreen {}

let connection: any;
let group: ScreenGroup;
const add = (view: any, { search, titles, context, type }: any = {}): any =>
  group.addScreen(
    view,
    undefined,
    search,
    titles,
    true,
    false,
    false,
    true,
    true,
    true,
    false,
    false,
    false,
    context,
    type,
  );
const view = { id: 1, type: 'list', title: 'Sales' };

beforeEach(() => {
  register_base_screen(FakeScreen as any);
  screen_type_registry.set('list', FakeList as any);
  screen_type_registry.set('form', FakeForm as any);
  connection = {
    offline_mode: false,
    offlineAvailable: () => false,
    setMainScreenGroup: vi.fn(),
  };
  group = new ScreenGroup(connection);
});

test('opening a view again gives the same screen, with a new search and title', () => {
  const screen = add(view, { context: { a: 1 } });
  expect([screen.constructor, screen.started, screen.title]).toEqual([FakeList, true, 'Sales']);
  // A new screen gets its search through the constructor; `follow` is for reused ones.
  expect(screen.follow).not.toHaveBeenCalled();
  const search = { action_id: 5, current_search: [['a', '=', 1]] };
  // Action 5 has a title of its own, so "Open" replaces the view's "Sales".
  expect(add(view, { search, titles: { 5: { title: 'Open' } }, context: { b: 2 } })).toBe(screen);
  expect(screen.follow).toHaveBeenCalledWith(search, false);
  expect([screen.title, screen.context]).toEqual(['Open', { a: 1, b: 2 }]);
});

// Each case opens view 1 first. The first four use key 1 again, but fail a condition of
// `can_reuse`; the last is stored under "x", where no screen is kept yet. The name "constructor"
// is one that plain objects inherit, yet it must count as unknown and give the base class.
test.each([
  ['several models', { ...view, multi_model_view: true }, undefined, FakeList],
  ['a pivot table', { ...view, pivot_table: true }, undefined, FakeList],
  ['another type', view, 'form', FakeForm],
  ['an unknown type', view, 'constructor', FakeScreen],
  ['an own key', { ...view, custom_id: 'x' }, undefined, FakeList],
])('makes a new screen for %s', (_case, second, type, screen_class) => {
  const screen = add(view);
  const other = add(second, { type });
  expect(other).not.toBe(screen);
  expect(other.constructor).toBe(screen_class);
});

test('a custom view gets the screen class of its bundle', () => {
  const custom = { id: 2, type: 'custom', custom_package: { id: 1, key: 'k', record_mode: 'single' } };
  let entry: any = null;
  // Reads `entry` at each call, so assigning it later acts as a bundle that has arrived.
  group.custom_views = { get: () => entry } as any;
  const without = add(custom);
  expect([without.constructor, without.custom_bundle_hash]).toEqual([FakeForm, null]);
  // Without a bundle both hashes are null, so the screen is reused. Once the hash is "h", it no
  // longer matches and a new screen is made.
  expect(add(custom)).toBe(without);
  entry = { hash: 'h', ScreenClass: FakeList };
  expect(add(custom)).toMatchObject({ constructor: FakeList, custom_bundle_hash: 'h' });
});

test('offline, only views that are available offline open', () => {
  // Opened while still online, to show that the refused view leaves both the active screen and the
  // map as they were.
  const screen = add(view);
  connection.offline_mode = true;
  expect(add({ id: 2, type: 'list' })).toBe(false);
  expect([group.active_screen, group.screens.size]).toEqual([screen, 1]);
});

test('leaving a screen removes the screens that its fields embed', () => {
  const screen = add(view);
  screen.field_childs.addScreen({ id: 9, type: 'list' });
  add({ id: 2, type: 'list' });
  expect(screen.field_childs.screens.size).toBe(0);
});

test('child groups share the handlers and are never the main group', () => {
  expect(connection.setMainScreenGroup).toHaveBeenCalledWith(group);
  group.widgets_registry = { get: () => 1 };
  const child = group.createGroup(connection, true);
  expect(child.widgets_registry).toBe(group.widgets_registry);
  expect(connection.setMainScreenGroup).toHaveBeenCalledTimes(1);
});

test('unsaved changes count in screens and their dialogs, not in embedded screens', () => {
  const screen = add(view);
  // The same view can be open in both groups, as each keeps its own map of keys.
  const embedded = screen.field_childs.addScreen(view);
  embedded.is_dirty = true;
  expect([anyScreenDirty(group), anyScreenDirty(false)]).toEqual([false, false]);
  screen.modal_childs.addScreen(view).is_dirty = true;
  expect(anyScreenDirty(group)).toBe(true);
});
