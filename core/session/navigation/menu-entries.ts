/*
 * Turns the menu tree that the server sends into entries that can be shown, expanded and selected.
 * `createEntry` chooses the class for an element and has it build its children, so one call builds
 * everything below it. Records are the exception: their entries are made when a search has
 * answered, directly by the category that holds them. Selecting a view entry makes it the menu's
 * active one, while selecting a category toggles it and builds its children anew. Whether an entry
 * is expanded is asked of the menu at construction and reported back on each change, so it doesn't
 * depend on the entry object.
 */
import { action, computed, observable, observableRef } from 'mobx';
import { environment } from '../../expr/environment';
import type { Action } from '../../records/action/action';
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import type { ViewDefinition, ViewId } from '../../screens/types';
import { add_screen } from '../open-screens/add-screen';
import type { Menu } from './menu';

/** One element of the menu tree as the server sends it: a view's id, or an object with a `type`. */
export type MenuTreeEntry = ViewId | MenuItem;

interface MenuItem {
  type?: string;
  id?: ViewId | null;
  name?: string;
  icon?: ViewId;
  bg_color?: string;
  text_color?: string;
  /** For the type "view", which is a line of a view. */
  view?: ViewId;
  line?: ViewId;
  key?: string;
  /** For the type "category". */
  childs?: MenuTreeEntry[];
  view_id?: ViewId;
  /** For the type "child_records", which lists the records of a view. */
  child_records_view?: ViewDefinition;
  child_records_action?: { id?: ViewId };
  child_records_rec_name?: string;
  /** Set by the client on the entries that it makes for such records. */
  record?: Record;
  /**
   * An entry for a record carries all the record's values here, under whatever names its fields
   * have.
   */
  [key: string]: unknown;
}

/**
 * The check for `record` matters because a record may itself have a field `type` with the value
 * "view".
 */
export function isViewLine(value: MenuTreeEntry): boolean {
  return !!value && typeof value === 'object' && value.type === 'view' && !value.record;
}

export class MenuEntry {
  static readonly script_members = ['type', 'name', 'level', 'childs', 'expanded', 'parent', 'select'];

  readonly type: string = '';
  readonly attributes: MenuItem;
  name: string | undefined;
  icon_id: ViewId | undefined;
  readonly bg_color: string | undefined;
  readonly text_color: string | undefined;
  /** The name under which the expanded state is kept. */
  readonly menu_key: string | null;
  @observable accessor level: number;
  @observable accessor expanded: boolean;
  @observableRef accessor childs: MenuEntry[] = [];

  constructor(
    raw: MenuTreeEntry,
    readonly menu: Menu,
    level = 0,
    readonly parent: MenuEntry | false = false,
  ) {
    // A bare id has no attributes: name, colours and icon start undefined, and `menu_key` is null.
    const attributes = typeof raw === 'object' ? raw : {};
    this.attributes = attributes;
    this.level = level;
    this.name = attributes.name;
    this.bg_color = attributes.bg_color;
    this.text_color = attributes.text_color;
    this.icon_id = attributes.icon;
    // Compared with null so that the id 0 still gives the key "0".
    this.menu_key = attributes.type && attributes.id != null ? String(attributes.id) : null;
    // This has to follow `menu_key`, under which the state is kept. Fields of the subclass aren't
    // set yet: the menu sees an empty `type` here.
    this.expanded = menu.is_expanded(this);
  }

  @computed get custom_style(): { backgroundColor?: string; color?: string } {
    return {
      ...(this.bg_color && { backgroundColor: this.bg_color }),
      ...(this.text_color && { color: this.text_color }),
    };
  }

  /**
   * Replaces the children by new objects, so a reference to a former child goes stale.
   */
  @action set_childs() {
    this.childs = this.get_childs();
  }

  get_childs(): MenuEntry[] {
    return [];
  }

  select(_callback?: () => void) {}

  @action set_expanded(expanded: boolean) {
    this.expanded = expanded;
    this.menu.remember_expanded(this, expanded);
  }

  /** Closes the open categories around this entry, the outermost first. */
  cascade_close() {
    // Stops at the first closed parent. For an entry in C, in B, in A, the order is A, B, C; if C
    // is closed already, A and B stay as they are.
    if (!this.parent || !this.parent.expanded) return;
    this.parent.cascade_close();
    this.parent.set_expanded(false);
  }
}

export class ViewMenuEntry extends MenuEntry {
  override readonly type = 'view';
  readonly line: ViewId | null;
  readonly record: Record | undefined;
  readonly key: string | undefined;
  @observableRef accessor view_id: MenuTreeEntry | undefined;
  @observable accessor active = false;

  constructor(raw: MenuTreeEntry, menu: Menu, level = 0, parent: MenuEntry | false = false) {
    super(raw, menu, level, parent);
    const is_line = isViewLine(raw);
    // For a line this is the id in `view`, for a bare id the id itself. For a record it is the
    // whole object, which `own_view` then leaves out.
    this.view_id = is_line ? this.attributes.view : raw;
    this.line = (is_line ? this.attributes.line : null) ?? null;
    this.record = this.attributes.record;
    this.key = this.attributes.key;
    // The category says which field is the label. With "code" as its `child_records_rec_name`, a
    // record with code "A7" and name "Pump" shows as "A7"; without a value the label is empty.
    if (this.record && parent instanceof RecordCategoryMenuEntry) {
      this.name = String(this.attributes[parent.child_records_rec_name] ?? '');
    }
    // The icon of the route goes before the entry's own. A line keeps the one it was sent with.
    if (!is_line) this.icon_id = this.route_definition?.icon || this.icon_id;
  }

  /** The view's id. Undefined when the entry is for a record. */
  private get own_view(): ViewId | undefined {
    return typeof this.view_id === 'object' ? undefined : this.view_id;
  }

  get route() {
    return this.menu.connection.getRouteById(this.own_view);
  }

  get route_definition() {
    return this.menu.connection.getRouteDefinitionById(this.own_view);
  }

  @action set_active(active: boolean) {
    this.active = active;
  }

  /** Opening the entry's route is left to the caller. */
  override select(callback?: () => void) {
    // Without an action in the category the record isn't opened, but its entry still becomes
    // active.
    if (this.record && this.parent instanceof RecordCategoryMenuEntry && this.parent.navigate_action) {
      this.parent.open_record(this.record);
    }
    this.menu.set_active_entry(this);
    callback?.();
  }
}

export class CategoryMenuEntry extends MenuEntry {
  override readonly type = 'category';

  get route() {
    return this.menu.connection.getRouteById(this.attributes.view_id);
  }

  override get_childs(): MenuEntry[] {
    const childs: MenuTreeEntry[] = this.attributes.childs ?? [];
    // `createEntry` takes the parent before the level. The constructors have them the other way
    // round.
    return childs.map(child => createEntry(child, this.menu, this, this.level + 1));
  }

  /**
   * Takes no callback, unlike a view entry: whoever passes one to a category isn't called back.
   */
  @action override select() {
    this.set_expanded(!this.expanded);
    this.set_childs();
  }
}

/** A category whose children are the records of a view. */
export class RecordCategoryMenuEntry extends MenuEntry {
  override readonly type = 'child_records';
  readonly child_records_action: { id?: ViewId } | undefined;
  readonly child_records_rec_name: string;
  /**
   * False until `start` has run. After that it also keeps the records from being loaded twice.
   */
  screen: Screen | false = false;

  constructor(raw: MenuTreeEntry, menu: Menu, level = 0, parent: MenuEntry | false = false) {
    super(raw, menu, level, parent);
    this.child_records_action = this.attributes.child_records_action;
    this.child_records_rec_name = this.attributes.child_records_rec_name || 'name';
  }

  /** Loads the records; the children appear once the first search has answered. */
  start() {
    const { menu } = this;
    const view = this.attributes.child_records_view;
    // `start` is called at creation and again at every selection, so a repeated call must do
    // nothing.
    if (this.screen || !view) return;
    this.screen = add_screen(menu.group, view, {
      navigate: target => menu.navigate(target),
      search: [],
      set_active: false,
      initialize_callback: () => this.set_childs(),
    });
  }

  /**
   * Null as long as the screen isn't there, when the category names no action, or when the screen
   * doesn't know it.
   */
  get navigate_action(): Action | null {
    const id = this.child_records_action?.id;
    return (id && this.screen && this.screen.get_action_by_id(id)) || null;
  }

  override get_childs(): MenuEntry[] {
    const records: readonly Record[] = this.screen ? this.screen.data.records : [];
    // Made without `createEntry`, which would judge the entry by a field `type` of the record.
    return records.map(
      record => new ViewMenuEntry({ ...record._values, record }, this.menu, this.level + 1, this),
    );
  }

  @action override select() {
    // Where creation has not loaded the records, as on the phone, the first selection does.
    this.start();
    this.set_expanded(!this.expanded);
    this.set_childs();
  }

  open_record(record: Record) {
    void this.navigate_action?.execute([record]);
  }
}

/** The parent comes before the level here, unlike in the constructors. */
export function createEntry(
  raw: MenuTreeEntry,
  menu: Menu,
  parent: MenuEntry | false = false,
  level = 0,
): MenuEntry {
  // Bare ids, objects without a `type` of their own and lines of views all become view entries.
  // Any other type must be one of the two below; an unknown one throws, which also ends the
  // building of the categories around it.
  if (typeof raw !== 'object' || !Object.hasOwn(raw, 'type') || isViewLine(raw)) {
    return new ViewMenuEntry(raw, menu, level, parent);
  }
  let entry: MenuEntry;
  if (raw.type === 'category') entry = new CategoryMenuEntry(raw, menu, level, parent);
  else if (raw.type === 'child_records') {
    const category = new RecordCategoryMenuEntry(raw, menu, level, parent);
    // The phone's menu shows no records, so they aren't loaded.
    if (environment() !== 'native') category.start();
    entry = category;
  } else throw new Error(`Unsupported Menu Type: ${raw.type}`);
  // Here the recursion goes down: a category calls `createEntry` for each of its children.
  entry.set_childs();
  return entry;
}
