/*
 * Spreads member fields over pages and shows the active page in a single sub-screen, whose layout
 * is swapped when the page changes. The layouts of the pages are the only place that says which
 * field is on which page. Edits replace `pages` with changed copies, refresh the sub-screen if its
 * layout may be affected, and are sent to the server by `persist_pages`. The sub-screen exists
 * only after `start`; before that, layout refreshes do nothing.
 */
import { action, computed, observable, observableRef } from 'mobx';
import { plain_copy } from '../expr/common/json';
import { new_uuid } from '../expr/common/uuid';
import type { Screen } from '../screens/screen/screen';
import type { SubScreen } from '../screens/sub-screen';
import type { LayoutDefinition, LayoutItem, Layouts } from '../screens/types';
import { make_sub_screen, members_of } from './containers';
import { Field } from './field/field';
import type { FieldDefinition } from './types';

export interface NotebookPage {
  id: string;
  label: string;
  icon: string;
  visible: string;
  /**
   * Null means that no field has been assigned to the page.
   */
  layout: LayoutDefinition | null;
}

const new_page = (label: string): NotebookPage => ({
  id: new_uuid(),
  label,
  icon: '',
  visible: '',
  layout: null,
});

/** A notebook with pages of fields. It shows one page at a time. A field that is on no page appears on all of them. */
export class NotebookField extends Field {
  /**
   * Only the replacement of the array is observed. A page changed in place wouldn't update
   * `visible_fields`, so every edit has to build new objects and go through `set_pages`.
   */
  @observableRef accessor pages: NotebookPage[] = [];
  @observable accessor active_page_id = '';
  sub_screen: SubScreen | undefined;
  /** The notebook saves its layout itself, separately from the screen's layout. */
  readonly standalone_layout = true;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.pages = normalize_pages(definition.pages);
    // `normalize_pages` returns at least one page, and `remove_page` keeps the last one, so the
    // first page can be relied on.
    this.active_page_id = this.pages[0].id;
    this.value_editor = false;
    this.focusable = false;
  }
  override start() {
    super.start();
    this.sub_screen = make_sub_screen(this, this.active_page.layout ?? undefined);
  }

  get active_page(): NotebookPage {
    // Falls back to the first page if the active id is no longer among the pages.
    return this.pages.find(page => page.id === this.active_page_id) ?? this.pages[0];
  }
  /**
   * A field should be on one page at most. If two pages list it, it counts as being elsewhere for
   * both, and `visible_fields` shows it on neither.
   */
  get other_page_member_names(): Set<string> {
    const { active_page } = this;
    return new Set(
      this.pages.filter(page => page !== active_page).flatMap(page => [...this.page_member_names(page)]),
    );
  }
  @computed get visible_fields(): Field[] {
    const elsewhere = this.other_page_member_names;
    return members_of(this).filter(field => !elsewhere.has(field.original_name));
  }
  normalize_pages(pages: FieldDefinition['pages']): NotebookPage[] {
    return normalize_pages(pages);
  }
  /** The `i` of a layout item is the field's name on the server. */
  page_member_names(page: NotebookPage): Set<string> {
    // Names are collected from the lists of all breakpoints, so a field that is only in the mobile
    // list still belongs to the page.
    return new Set(Object.values(page.layout?.layouts ?? {}).flatMap(items => items.map(item => item.i)));
  }
  /**
   * Returns true only if the page was switched. A field on the active page, or on no page, gives
   * false.
   */
  protected override open_at({ original_name }: Field): boolean {
    const page = this.pages.find(candidate => this.page_member_names(candidate).has(original_name));
    if (!page || page === this.active_page) return false;
    this.set_active_page(page.id);
    return true;
  }
  @action set_pages(pages: NotebookPage[]) {
    this.pages = pages;
  }
  @action set_active_page(id: string) {
    if (id === this.active_page_id) return;
    const left = this.active_page;
    // The sub-screen still shows the page being left, with layout changes that `pages` lacks. They
    // must be stored before `active_page_id` changes, or they would be lost or end up on the wrong
    // page.
    const shown = this.sub_screen?.view_layout;
    // A page without a layout shows the fields that are on no page. A stored list of them would make them its own.
    if (shown && (left.layout || shown.changed))
      this.change_page(left.id, { layout: plain_copy(shown.definition) });
    this.active_page_id = id;
    this.refresh_layout();
  }
  private refresh_layout() {
    this.sub_screen?.set_view_layout(this.active_page.layout);
  }
  private change_page(id: string, change: Partial<NotebookPage>) {
    this.set_pages(this.pages.map(page => (page.id === id ? { ...page, ...change } : page)));
  }
  /** Changes the layout items on all pages. */
  private change_items(change: (items: LayoutItem[]) => LayoutItem[]) {
    const pages = this.pages.map(page => {
      // A page without layouts stays as it is, so that it doesn't get an empty layout of its own.
      if (!page.layout?.layouts) return page;
      return { ...page, layout: { ...page.layout, layouts: change_lists(page.layout.layouts, change) } };
    });
    this.set_pages(pages);
    this.refresh_layout();
  }

  // Design mode

  add_page(): NotebookPage {
    const page = new_page(`Page ${this.pages.length + 1}`);
    this.set_pages([...this.pages, page]);
    // Switching stores the layout of the page being left, so it comes before the save, which then
    // includes that layout.
    this.set_active_page(page.id);
    void this.persist_pages();
    return page;
  }
  rename_page(id: string, label: string) {
    this.change_page(id, { label });
    void this.persist_pages();
  }
  set_page_icon(id: string, icon: string) {
    this.change_page(id, { icon });
    void this.persist_pages();
  }
  set_page_visible(id: string, visible: string) {
    const page = this.pages.find(candidate => candidate.id === id);
    if (!page || (page.visible || '') === visible) return;
    this.change_page(id, { visible });
    void this.persist_pages();
  }
  reorder_pages(from: number, to: number, persist = true) {
    if (from === to || from < 0 || to < 0) return;
    const pages = [...this.pages];
    // The inner splice runs first, so `to` is the final position of the page: moving 0 to 2 in A,
    // B, C leaves B, C, then inserts A at 2 and gives B, C, A.
    pages.splice(to, 0, ...pages.splice(from, 1));
    this.set_pages(pages);
    if (persist) void this.persist_pages();
  }
  @action remove_page(id: string) {
    const page = this.pages.find(candidate => candidate.id === id);
    if (!page || this.pages.length <= 1) return;
    const names = this.page_member_names(page);
    // Loops over a copy, because removing a field can change the list. Fields that are on no page
    // stay on the screen.
    for (const field of [...(this.screen?.fields ?? [])]) {
      if (names.has(field.original_name)) this.screen?.remove_field(field);
    }
    const was_active = page.id === this.active_page_id;
    this.set_pages(this.pages.filter(candidate => candidate !== page));
    if (was_active) {
      // Set directly, because `set_active_page` would store the layout of the page being left.
      // That page is gone and `active_page` already falls back to the first one, which could then
      // receive the removed page's layout.
      this.active_page_id = this.pages[0].id;
      this.refresh_layout();
    }
    void this.persist_pages();
  }
  remove_field_member(name: string, persist = true) {
    this.change_items(items => items.filter(item => item.i !== name));
    if (persist) void this.persist_pages();
  }
  add_field_member(name: string, page_id?: string, persist = true) {
    const page = this.pages.find(candidate => candidate.id === page_id) ?? this.active_page;
    // Place it below everything else.
    const item = { i: name, x: 0, y: 9999, w: 12, h: 1, moved: false, static: false };
    // A page without a layout gets lists for both breakpoints. Each list receives its own copy of
    // the item, so moving it in one doesn't move it in the other, and a name already listed isn't
    // added twice.
    const layouts = change_lists({ default: [], mobile: [], ...page.layout?.layouts }, items =>
      items.some(existing => existing.i === name) ? items : [...items, { ...item }],
    );
    this.change_page(page.id, { layout: { ...page.layout, layouts } });
    this.refresh_layout();
    if (persist) void this.persist_pages();
  }
  /** The server may store a new field under another name. Updates the layouts of the pages. */
  rename_field_member(name: string, new_name: string) {
    this.change_items(items => items.map(item => (item.i === name ? { ...item, i: new_name } : item)));
  }
  move_field_to_page(field: Field | undefined, page_id: string) {
    if (!field) return;
    const name = field.original_name;
    const current = this.pages.find(page => this.page_member_names(page).has(name));
    if (current?.id === page_id) return;
    // Removal works on all pages, so it must come before the addition. Neither step saves, which
    // leaves one request for the whole move.
    this.remove_field_member(name, false);
    this.add_field_member(name, page_id, false);
    void this.persist_pages();
  }
  async persist_pages(): Promise<void> {
    // With a negative id nothing is sent, and the pages change only on this device.
    if (Number(this.id) < 0) return;
    await this.update_field_attributes({ pages: plain_copy(this.pages) }, false);
  }
  async save_layout(layout: LayoutDefinition | string): Promise<void> {
    if (Number(this.id) < 0) return;
    // Invalid JSON throws before any page is changed.
    this.change_page(this.active_page_id, {
      layout: typeof layout === 'string' ? JSON.parse(layout) : layout,
    });
    await this.persist_pages();
  }
}

function normalize_pages(pages: FieldDefinition['pages']): NotebookPage[] {
  // Guarantees the one page that the rest of the class relies on.
  if (!Array.isArray(pages) || !pages.length) return [new_page('Page 1')];
  return pages.map(page => ({
    id: page.id || new_uuid(),
    label: page.label || 'Page',
    icon: page.icon || '',
    visible: page.visible || '',
    layout: page.layout || null,
  }));
}

const change_lists = (lists: Layouts, change: (items: LayoutItem[]) => LayoutItem[]): Layouts =>
  Object.fromEntries(Object.entries(lists).map(([breakpoint, items]) => [breakpoint, change(items)]));
