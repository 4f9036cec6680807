import { action, computed, observable, observableRef } from 'mobx';
import type { ScreenEditor } from '../design/screen-editor';
import { frozen } from '../expr/common/data';
import { plain_copy } from '../expr/common/json';
import { environment } from '../expr/environment';
import { own } from '../records/by-name';
import type { Record } from '../records/record/record';
import type { Connection } from '../session/connection/connection';
import type { NotificationManager } from '../session/notices/snacks';
import * as design from './layout-design';
import type { Screen } from './screen/screen';
import type { LayoutPart, SubScreen } from './sub-screen';
import type { LayoutDefinition, LayoutItem, Layouts, ViewId } from './types';

export const ui_defaults = frozen({
  grid_layout_defaults: {
    breakpoints: { default: 600, mobile: 200 },
    cols: { default: 12, mobile: 2 },
    default_colspan: 12,
    margin: [10, 10] as [number, number],
  },
  /** Initial size of new elements in the designer. */
  field_default_meassures: {
    default: { h: 1, w: 2 },
    multi_link: { h: 1, w: 4 },
    attachments: { h: 3, w: 6 },
    multi_selection: { h: 1, w: 4 },
    one2many: { h: 6, w: 12 },
    html: { h: 3, w: 6 },
    group: { h: 6, w: 12 },
    text: { h: 3, w: 6 },
    divider: { h: 1, w: 12 },
    'many2one:score': { h: 2, w: 12 },
    content_text: { h: 3, w: 6 },
    content_attachment: { h: 2, w: 2 },
  },
});

/** Something that a layout places on the grid: a field, a filter row or a tile of a dashboard. */
export interface LayoutElement {
  original_name: string;
  default_height?: number;
  collapsed?: boolean;
  focusable?: boolean;
  set_focus?(focused: boolean): void;
  /** Sections have a grid of their own. */
  sub_screen?: { view_layout: ScreenLayout; visible_fields: readonly LayoutElement[] };
  awaits_value?(record: Record): boolean;
}

/** Whether the element is a required field without a value, or a section that contains one. */
const awaits_value = (element: LayoutElement, record: Record): boolean =>
  element.sub_screen
    ? element.sub_screen.visible_fields.some(member => awaits_value(member, record))
    : !!element.awaits_value?.(record);

/** What a layout needs from its owner, which is a screen or a part of one. */
interface LayoutHost {
  id?: ViewId;
  type?: string;
  connection: Connection;
  notifications: NotificationManager;
  editor: ScreenEditor | false;
  current_breakpoint: string;
  active_record?: Record | false;
  single_breakpoint?: boolean;
  visible_fields: readonly LayoutElement[];
  currently_visible_fields: readonly LayoutElement[];
  /** The tiles of a dashboard. */
  widgets?: readonly LayoutElement[];
  top_floating_fields?: readonly LayoutElement[];
  sub_screens?: { [id: string]: SubScreen };
  /** For a part of a screen: the layout of the whole screen, which sets the columns and margins. */
  main_view_layout?: ScreenLayout;
  main_screen?: Screen;
  parent_object?: LayoutPart;
}

type SaveLayout = (layout: string, nested_layouts: { [id: string]: string }) => Promise<unknown>;

/** Places the elements of a screen, or of a part of one, on a grid. Each breakpoint has its own arrangement. */
export class ScreenLayout {
  static readonly script_members = 'all';

  /** Identifies the type of object in design mode, because a part of a screen can have the same id as a view. */
  get design_kind(): string {
    return this.screen.main_screen ? 'PartLayout' : 'ScreenLayout';
  }
  /** Undefined if the server has no layout. The default layout then lists the fields in order. */
  @observableRef private accessor stored: Layouts | undefined;
  @observableRef accessor breakpoints: { [breakpoint: string]: number };
  @observableRef accessor cols: { [breakpoint: string]: number };
  @observableRef accessor margin: [number, number];
  @observableRef accessor inherited_breakpoints: string[] | undefined;
  @observable accessor allow_overlap: boolean;
  /** True if the designer has unsaved changes. */
  @observable accessor changed = false;
  @observable accessor focused_element: string | undefined = '';
  changes_initialized = false;
  readonly compact_type = 'vertical';
  readonly editor: ScreenEditor | false;

  constructor(
    readonly screen: LayoutHost,
    readonly original_layout: LayoutDefinition | null | undefined,
    readonly save_layout: SaveLayout | false = false,
  ) {
    this.editor = screen.editor;
    const defaults = ui_defaults.grid_layout_defaults;
    const given: Partial<LayoutDefinition> = original_layout ? plain_copy(original_layout) : {};
    const parent = screen.main_view_layout;
    this.stored = given.layouts;
    this.breakpoints = screen.single_breakpoint ? { default: 0 } : defaults.breakpoints;
    // Prefer the layout's own number of columns: on the default twelve, a list made for two would be narrow.
    this.cols = (parent ? parent.cols : given.cols) || defaults.cols;
    this.margin = (parent ? parent.margin : given.margin) || defaults.margin;
    this.inherited_breakpoints = given.inherited_breakpoints;
    this.allow_overlap = given.allow_overlap || false;
  }

  get id(): ViewId | undefined {
    return this.screen.id;
  }
  get parent_layout(): ScreenLayout | false {
    return this.screen.main_view_layout || false;
  }
  @computed get layouts(): Layouts {
    return this.stored || this.default_layout.layouts;
  }
  get default_layout(): LayoutDefinition {
    const { breakpoints, cols, margin, default_colspan } = ui_defaults.grid_layout_defaults;
    const elements = this.screen.type === 'board' ? this.screen.widgets || [] : this.screen.visible_fields;
    const items = elements.map(({ original_name, default_height }, y) => {
      return { x: 0, y, w: default_colspan, h: default_height || 1, i: original_name };
    });
    return { layouts: { default: items }, breakpoints, cols, margin, allow_overlap: false };
  }
  @computed get definition(): LayoutDefinition {
    const { layouts, breakpoints, inherited_breakpoints, allow_overlap } = this;
    const { cols, margin } = this.parent_layout || this;
    return { layouts, breakpoints, cols, margin, inherited_breakpoints, allow_overlap };
  }
  get definition_clone(): { layouts: Layouts } {
    return { layouts: plain_copy(this.layouts) };
  }

  get current_breakpoint(): string {
    return this.editor ? this.editor.current_breakpoint : this.screen.current_breakpoint;
  }
  get current_cols(): number {
    if (this.parent_layout) return this.parent_layout.current_cols;
    return own(this.cols, this.current_breakpoint) || (this.cols['default'] as number);
  }
  get x_margin(): number {
    return this.parent_layout ? this.parent_layout.x_margin : this.margin[0];
  }
  get y_margin(): number {
    return this.parent_layout ? this.parent_layout.y_margin : this.margin[1];
  }
  get current_allow_overlap(): { value: boolean; label: string } {
    return { value: this.allow_overlap, label: this.allow_overlap ? 'Si' : 'No' };
  }
  get available_breakpoints(): { label: string; value: string }[] {
    return Object.keys(this.breakpoints).map(name => ({ label: name, value: name }));
  }

  /** The visible elements at the current breakpoint, as drawn by the grid. */
  @computed get current_layout(): { layouts: Layouts } {
    const clone = this.definition_clone;
    const { type, currently_visible_fields, top_floating_fields, active_record, parent_object } = this.screen;
    if ((this.editor && this.editor.design_mode) || type === 'report_editor') return clone;

    const { layouts } = clone;
    // Ignore empty arrangements, because they would draw an empty screen.
    for (const [name, items] of Object.entries(layouts)) if (!items.length) delete layouts[name];
    if (type === 'board') return clone;

    const name = layouts[this.current_breakpoint] ? this.current_breakpoint : 'default';
    const elements = new Map(currently_visible_fields.map(element => [element.original_name, element]));
    const stored = layouts[name] || this.default_layout.layouts['default'];
    const items = stored.filter(({ i }) => elements.has(i)).sort((one, other) => one.y - other.y);
    const placed = new Set(items.map(({ i }) => i));
    const on_page = new Set(Object.values(layouts).flatMap(list => list.map(({ i }) => i)));
    for (const [i, element] of elements) {
      if (placed.has(i)) continue;
      // A notebook shows a field that is on no page on all of them. And a record can't be saved before its required
      // fields are filled in, so draw those even if the layout leaves them out.
      const is_on_all_pages = parent_object?.standalone_layout && !on_page.has(i);
      if (!is_on_all_pages && !(active_record && awaits_value(element, active_record))) continue;
      items.push({ x: 0, y: (items.at(-1)?.y ?? 0) + 1, w: this.current_cols, h: 1, i });
    }
    for (const item of items) if (elements.get(item.i)?.collapsed) item.h = 1;
    if (environment() === 'native') {
      const w = this.current_cols || 1;
      for (const { original_name } of top_floating_fields || []) {
        items.unshift({ x: 0, y: -1, w, h: 1, i: original_name });
      }
    }
    layouts[name] = items;
    return clone;
  }

  // The focus moves through the elements in their order on the grid, including those inside sections.
  get ordered_element_names(): string[] {
    const { layouts } = this.current_layout;
    const items = layouts[this.current_breakpoint] ?? layouts['default'] ?? [];
    const elements = new Map(this.screen.currently_visible_fields.map(each => [each.original_name, each]));
    return this.get_ordered_layout([...items]).flatMap(({ i }) => {
      const element = elements.get(i);
      if (element?.sub_screen)
        return element.collapsed ? [] : element.sub_screen.view_layout.ordered_element_names;
      return element?.focusable ? [i] : [];
    });
  }
  private get all_elements(): LayoutElement[] {
    const elements = this.screen.currently_visible_fields ?? [];
    return elements.flatMap(each => [each, ...(each.sub_screen?.view_layout.all_elements ?? [])]);
  }
  get next_visible_element(): string | undefined {
    const names = this.ordered_element_names;
    const at = names.indexOf(this.focused_element || '');
    return at < 0 ? undefined : names[at + 1];
  }
  @action set_focused_element(name: string | undefined): void {
    // Ends the recursion: the element's own focus handler calls this method again.
    if (String(this.focused_element ?? '') === String(name ?? '')) return;
    const elements = this.all_elements;
    const element = (wanted: string | undefined) =>
      elements.find(({ original_name }) => original_name === wanted);
    const former = this.focused_element;
    this.focused_element = name;
    element(former)?.set_focus?.(false);
    element(name)?.set_focus?.(true);
  }
  focus_next_element(): void {
    this.set_focused_element(this.next_visible_element);
  }

  @action set_layouts(layouts: Layouts): void {
    this.stored = layouts;
  }
  @action set_breakpoints(breakpoints: { [breakpoint: string]: number }): void {
    this.breakpoints = breakpoints;
  }
  @action set_inherited_breakpoints(names: string[]): void {
    this.inherited_breakpoints = names;
  }
  @action set_cols(cols: { [breakpoint: string]: number }): void {
    this.cols = cols;
  }
  @action set_margin(margin: [number, number]): void {
    this.margin = margin;
  }
  @action set_x_margin(value: number | string): void {
    this.margin = [whole_number(value), this.margin[1]];
    this.set_changed(true);
  }
  @action set_y_margin(value: number | string): void {
    this.margin = [this.margin[0], whole_number(value)];
    this.set_changed(true);
  }
  @action set_allow_overlap(flag: boolean): void {
    this.allow_overlap = flag;
    this.set_changed(true);
  }
  @action set_breakpoint_cols(count: number | string, breakpoint: string | false = false): void {
    if (count) this.cols = { ...this.cols, [breakpoint || this.current_breakpoint]: whole_number(count) };
  }
  @action set_layout_change(layouts: Layouts): void {
    this.stored = layouts;
    this.set_changed(true);
  }
  @action replace_layout(items: LayoutItem[]): void {
    this.stored = { ...this.layouts, [this.current_breakpoint]: items };
  }
  /** Unsaved changes are collected by the editor of the whole screen until the designer saves. */
  @action set_changed(changed: boolean): void {
    this.changed = changed;
    if (!changed) return;
    if (this.parent_layout) this.parent_layout.set_changed(true);
    else if (this.editor) this.editor.add_pending_change(this, 'save_view_layout', {}, false, true);
  }

  @action add_element(name: string, { w, h }: { w?: number; h?: number } = {}): void {
    this.stored = design.with_element(this.layouts, name, w || 12, h || 1);
    this.set_changed(true);
  }
  @action replace_element(name: string, new_name?: string | false): void {
    this.stored = design.with_renamed(this.layouts, name, new_name);
  }
  get_ordered_layout(items: LayoutItem[]): LayoutItem[] {
    return items.sort((one, other) => one.y - other.y || one.x - other.x);
  }
  @action complete_layout_breakpoints(): { new_layouts: Layouts; inherited_breakpoints: string[] } {
    return design.complete_breakpoints(this);
  }
  merge_current_breakpoint(target: Layouts): Layouts {
    return design.merge_breakpoint(this, target);
  }
  save_view_layout(): Promise<boolean> {
    return design.save_view_layout(this);
  }
  @action apply_new_layout(answer: unknown): void {
    design.apply_answer(this, answer);
  }
  copy_breakpoint_layout(from_breakpoint: string, to_breakpoint: string): Promise<void> {
    return design.copy_breakpoint(this, from_breakpoint, to_breakpoint);
  }
}

function whole_number(value: number | string): number {
  return Number.parseInt(String(value), 10) || 0;
}
