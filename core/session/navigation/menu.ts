/*
 * Turns the raw menu tree into entries and holds the state they share: the active view entry and
 * the ids of the expanded ones. `setup_tree` has to run before there is anything to draw; it reads
 * the ids from browser storage and then creates the entries. Later changes come in through
 * `remember_expanded`, which updates the set and writes it back under a key built from the storage
 * name and the user.
 */
import { action, observableRef } from 'mobx';
import type { ViewDefinition } from '../../screens/types';
import type { Connection } from '../connection/connection';
import { ScreenGroup } from '../open-screens/screen-group';
import { browserStorage } from '../storage';
import { createEntry, type MenuEntry, type MenuTreeEntry, type ViewMenuEntry } from './menu-entries';

export * from './menu-entries';

/** The server's menu tree as entries that a view can draw, and which of them are open. */
export class Menu {
  static readonly script_members = ['tree', 'roots', 'active_entry'];

  @observableRef accessor raw_tree: MenuTreeEntry[];
  @observableRef accessor raw_routes: ViewDefinition[];
  @observableRef accessor group: ScreenGroup;
  @observableRef accessor navigate: (target: string) => unknown = () =>
    console.log('Menu navigation function not defined');
  @observableRef accessor active_entry: ViewMenuEntry | false = false;
  expanded_ids = new Set<string>();
  tree: MenuEntry[] = [];
  tree_breaks: unknown[] = [];

  constructor(
    readonly connection: Connection,
    raw_tree: MenuTreeEntry[] = [],
    raw_routes: ViewDefinition[] = [],
    /** Without a name the expanded entries are not remembered. */
    readonly storage_name: string | false = false,
  ) {
    this.raw_tree = raw_tree;
    this.raw_routes = raw_routes;
    this.group = new ScreenGroup(connection, true);
  }

  get roots(): MenuEntry[] {
    return this.tree.filter(entry => entry.level === 0);
  }

  get expanded_roots(): MenuEntry[] {
    return this.roots.filter(entry => entry.expanded);
  }

  @action setup_tree(raw_routes: ViewDefinition[], raw_tree: MenuTreeEntry[], tree_breaks: unknown[] = []) {
    this.raw_routes = raw_routes;
    // The default value covers only `undefined`; a null is turned into an empty list here.
    this.tree_breaks = tree_breaks ?? [];
    // Must be set before the entries are created, because they read their state from it.
    this.expanded_ids = this.load_expanded();
    this.tree = raw_tree.map(entry => createEntry(entry, this));
  }

  @action set_navigation(navigate: (target: string) => unknown) {
    this.navigate = navigate;
  }

  @action set_active_entry(entry: ViewMenuEntry) {
    // The former entry is switched off first. In the reverse order, selecting the active entry
    // again would leave it inactive.
    if (this.active_entry) this.active_entry.set_active(false);
    this.active_entry = entry;
    entry.set_active(true);
  }

  expanded_storage_key(): string {
    const { user_context } = this.connection;
    const user = user_context && user_context.base_values.id;
    // For user 5 the name `menu` becomes `menu_5`, and without a user it stays `menu`. The key is
    // worked out at each read and write, so it follows the current user.
    return this.connection.storageKey(user ? `${this.storage_name}_${user}` : String(this.storage_name));
  }

  load_expanded(): Set<string> {
    const storage = this.storage_name && browserStorage();
    if (!storage) return new Set();
    try {
      const ids = JSON.parse(storage.getItem(this.expanded_storage_key()) ?? '[]');
      // Ids become strings because the set is searched by `menu_key`: a stored `[1]` and `["1"]`
      // both match "1". JSON that is not an array counts as nothing open.
      return new Set(Array.isArray(ids) ? ids.map(String) : []);
    } catch {
      return new Set();
    }
  }

  is_expanded(entry: MenuEntry): boolean {
    return entry.menu_key !== null && this.expanded_ids.has(entry.menu_key);
  }

  remember_expanded(entry: MenuEntry, expanded: boolean) {
    const storage = this.storage_name && browserStorage();
    // Leaves before `expanded_ids` is touched, so the set changes only when the change can also be
    // written.
    if (!storage || entry.menu_key === null) return;
    if (expanded) this.expanded_ids.add(entry.menu_key);
    else this.expanded_ids.delete(entry.menu_key);
    try {
      // Writes the whole set, including ids from storage that have no entry in the current tree.
      storage.setItem(this.expanded_storage_key(), JSON.stringify([...this.expanded_ids]));
    } catch {
      // If the storage is full or locked, only the open entries aren't remembered.
    }
  }

  collapse_all() {
    for (const entry of this.tree) if (entry.expanded) entry.set_expanded(false);
  }

  /** Closes the other open roots; a root that holds the entry stays open. */
  toogle_root(entry: MenuEntry) {
    // `expanded_roots` returns a new array, so closing a root inside the loop cannot make it skip
    // the next one.
    for (const root of this.expanded_roots) {
      if (root !== entry && !root.childs.includes(entry)) root.set_expanded(false);
    }
  }
}
