import { action, computed, observable, observableRef, when } from 'mobx';
import { at_most } from '../expr/common/at-most';
import { mergeDomain } from '../expr/domain/join';
import { environment } from '../expr/environment';
import type { Field } from '../fields/field/field';
import type { ContextMenuOption } from '../fields/types';
import { is_long, read_changed } from '../records/group/in-place';
import { work_to_show } from '../records/record/outcomes';
import type { Record } from '../records/record/record';
import { missing_in } from '../session/connection/recovery';
import type { DispatchOptions } from '../session/connection/requests';
import { is_kept } from '../session/open-screens/in-sight';
import { given_search } from '../session/open-screens/search-state';
import { in_background } from '../session/requests/background';
import { latest_only } from '../session/requests/latest';
import { ids_at_once } from '../session/requests/portions';
import type { PlainEvent, SlotInfo } from '../views/calendar/types';
import { read_cells } from './cells/clipboard-text';
import * as fill from './cells/fill';
import { paste } from './cells/paste';
import { ScreenLayout } from './layout';
import { drag_target, keep_position, type RowDrag } from './row-drag';
import { SELECTOR } from './screen/derived';
import { Screen } from './screen/screen';
import { after_gesture, deselect_gone, type SelectionGesture } from './selection';
import * as columns from './spreadsheet-columns';
import type { FieldDomain, MaybeSearch, SearchArgs, SearchOptions, SmartSortOption } from './types';

/** Milliseconds after the last press in a long list, until the rows are read that were not pressed. */
const after_last_press = 2000;

/** Milliseconds. After that, a load behind the list no longer holds up the next one. */
const longest_load = 5000;

/** A list of records, either on its own or embedded in a field. */
export class SpreadsheetScreen extends Screen {
  @observableRef private accessor selection: readonly Record[] = [];
  @observable private accessor presentation: string | undefined;
  /** True if the user may select only one record, as in the picker of a many2one field. */
  single_selection = false;
  @observable accessor row_height = 40;
  @observableRef accessor current_row_map: { [position: number]: { top: number } } | false = false;
  @observable accessor dragging_row = false;
  @observable accessor row_on_drag = -1;
  @observableRef accessor switching_row: [position: number, direction: 'up' | 'down'] | [] | false = false;
  @observableRef accessor fill_drag: fill.FillDrag | false = false;
  private field_filter: string | undefined;
  private readonly rereads = latest_only();
  private loading_behind?: Promise<void>;
  /** The record at the start of a drag. If the list is loaded again meanwhile, its position may hold another record. */
  private dragged: Record | undefined;
  columns_map_args: Partial<columns.ColumnsChange> = {};

  override start(): void {
    this.presentation = this.first_view.list_type;
    super.start();
  }

  override setup(...[view, state, titles, type, ...others]: Parameters<Screen['setup']>): void {
    const with_layout = view.list_type === 'card_list' || environment() === 'native';
    const own_view = with_layout ? { ...view, use_view_layout: true } : view;
    super.setup(own_view, state, titles, view.readonly ? 'list' : type, ...others);
  }

  override async loadFields(
    state?: MaybeSearch,
    pivot_values?: object,
    bypass_cache?: boolean,
    options?: DispatchOptions,
  ): Promise<boolean> {
    const loaded = await super.loadFields(state, pivot_values, bypass_cache, options);
    const computed_rows = this.view.data_source_type === 'custom_method' || this.data_origin === 'none';
    if (computed_rows && this.get_field_by_name('sequence')) {
      this.sequence_ordered = true;
      this.sequence_fname = 'sequence';
    }
    return loaded;
  }

  /**
   * Starts the search without waiting for it. `data.loading` tells when it ends. Without a state, reads the list again
   * with its current filters, page and selection. An embedded list gets its search from its field.
   */
  override async do_search(
    given?: MaybeSearch,
    _unused?: unknown,
    options: SearchOptions = {},
  ): Promise<unknown> {
    const again = !given && !this.field_instance;
    const state = again ? this.search_state : { ...(given_search(given) ?? { current_search: [] }) };
    const searched = again ? { _keep_page: true, ...options } : { ...options };
    const domain: FieldDomain = this.field_instance ? this.field_instance.get_domain() : {};
    if (domain.empty) {
      this.data.clearRecords();
      this.set_selected_record([]);
      return;
    }
    if (domain.current_search) {
      state.current_search = mergeDomain(state.current_search, domain.current_search);
    }
    this.field_filter = domain.custom_filter && JSON.stringify(domain.custom_filter);
    const reading = super.do_search(state, false, searched);
    this.set_selected_record(searched._keep_page ? [...this.selected_records] : []);
    in_background(deselect_gone(this, reading));
  }

  /**
   * Reads the list again after a button or a deletion: any of its rows may have changed, belong elsewhere now, or be new.
   * The work is done, so nothing shows this load, and after a failure it is repeated later.
   */
  override async reload_behind(since?: number): Promise<void> {
    const { data, view } = this;
    // Charts load their rows in another way, and an embedded list gets its search from its field.
    if (this.field_instance || !['list', 'spreadsheet'].includes(view.type))
      return super.reload_behind(since);
    if (!this.running_search) return;
    const is_latest = this.rereads();
    await when(() => !data.loading);
    if (is_latest() && this.data === data) await this.read_behind(is_latest);
  }
  private async read_behind(is_latest: () => boolean): Promise<void> {
    const { acted_on, data } = this;
    const { latest } = data.loads;
    const again = missing_in(this, 'rows', () => this.reload_behind());
    const options = { behind: true, unasked: true, again };
    const changed = new Set([...acted_on].map(({ id }) => id));
    // After a failure, the list may still show the rows of a former search. Then read all of it.
    if (!data.load_failure && is_long(data, changed.size)) {
      const is_too_late = () => data.loads.latest !== latest;
      const note_shown = work_to_show(this);
      if (await read_changed(data, changed, { ...options, is_too_late })) note_shown();
      // The work may have changed other rows, too. After several presses, these are read once.
      if (data.records.length > ids_at_once) return;
      await new Promise(resolve => setTimeout(resolve, after_last_press));
      if (!is_latest() || is_too_late() || !is_kept(this)) return;
    }
    // Each load cancels the former one. With steady presses and slow answers, none would ever end.
    await at_most(longest_load, this.loading_behind);
    await when(() => !data.loading);
    if (!is_latest() || this.data !== data) return;
    const loading = deselect_gone(this, data.reloadPreservingGroups(false, false, options));
    this.loading_behind = loading.catch(() => {});
    await loading;
  }

  /** Adds the filter of the field that embeds the list, so that it applies to each page. */
  override get_search_args(): SearchArgs {
    const args = super.get_search_args();
    return this.field_filter ? { ...args, custom_filter: this.field_filter } : args;
  }

  override get list_type(): string | undefined {
    return this.presentation;
  }
  get pivot_table(): boolean {
    return !!this.view.pivot_table;
  }
  get smart_sort_options(): SmartSortOption[] {
    return this.view.smart_sort_options || [];
  }
  get header_row_height(): number {
    return this.filters && this.filters.quick_filters.length ? 80 : 40;
  }
  get group_by_fields(): Field[] {
    return this.fields.filter(field => field.group_by);
  }
  get group_by_options(): { value: string; label: string }[] {
    return this.group_by_fields.map(({ name, description }) => ({ value: name, label: description }));
  }
  /** In the browser host, grids start with the selection column. */
  @computed override get visible_fields(): Field[] {
    const visible = this.fields.filter(field => field.visible);
    const cards = this.list_type === 'card_list';
    const fields = cards ? visible.filter(field => !field.is_grouped) : visible;
    const grid = ['spreadsheet', 'graph'].includes(this.type) || (this.type === 'list' && !cards);
    return environment() === 'web' && grid ? [SELECTOR as unknown as Field, ...fields] : fields;
  }

  @action set_list_type(type: string | undefined): void {
    this.presentation = type;
    if (type === 'card_list') {
      this.use_view_layout = true;
      this.set_view_layout(new ScreenLayout(this, this.view.view_layout));
    } else {
      this.use_view_layout = !!this.view.use_view_layout;
      this.set_view_layout(undefined);
    }
  }
  /** Cards are shown on phones, but the view may only have a layout for large screens. So complete it. */
  @action override set_view_layout(layout: ScreenLayout | undefined): void {
    if (this.list_type === 'card_list') layout?.complete_layout_breakpoints();
    super.set_view_layout(layout);
  }
  @action override set_current_breakpoint(name: string): void {
    if (name !== 'mobile' && name !== 'mobile_landscape') this.set_list_type(this.view.list_type);
    else if (this.list_type !== 'card_list') this.set_list_type('card_list');
    super.set_current_breakpoint(name);
  }

  // Selection.
  /** Loading a page again creates new record objects, so replace the selected ones by those. */
  @computed override get selected_records(): readonly Record[] {
    if (!this.selection.length) return this.selection;
    const shown = new Map(this.data.records.map(record => [record.id, record]));
    return this.selection.map(record => shown.get(record.id) ?? record);
  }
  get all_records_selected(): boolean {
    const { records } = this.data;
    return records.length > 0 && records.every(({ id }) => this.is_selected(id));
  }
  @computed private get selected_ids(): Set<number> {
    return new Set(this.selection.map(({ id }) => id));
  }
  record_index(record: Record): number {
    return this.data.records.indexOf(record);
  }
  is_selected(id: number): boolean {
    return this.selected_ids.has(id);
  }
  @action set_selected_record(records: readonly Record[]): void {
    this.selection = records;
    this.set_active_record(records.at(-1) || false);
  }
  @action add_selected_records(records: readonly Record[]): void {
    this.selection = [...this.selection, ...records.filter(({ id }) => !this.is_selected(id))];
  }
  @action remove_selected_records(records: readonly Record[]): void {
    const ids = new Set(records.map(({ id }) => id));
    this.selection = this.selection.filter(({ id }) => !ids.has(id));
  }
  @action replace_selected(replacements: ReadonlyMap<Record, Record>): void {
    const by_id = new Map([...replacements].map(([old, replacement]) => [old.id, replacement]));
    if (this.selection.some(({ id }) => by_id.has(id)))
      this.selection = this.selection.map(record => by_id.get(record.id) ?? record);
  }
  @action changeSelection(gesture: SelectionGesture): void {
    const selection = after_gesture(this, gesture);
    if (selection) this.set_selected_record(selection);
  }
  toogleSelectAll(all: boolean): void {
    this.set_selected_record(all ? [...this.data.records] : []);
  }

  // Dragging a row to another place.
  @action set_row_height(height: number): void {
    this.row_height = height;
  }
  @action set_current_row_map(map: RowDrag['current_row_map']): void {
    this.current_row_map = map;
  }
  @action set_dragging_row(dragging: boolean): void {
    this.dragging_row = dragging;
  }
  @action set_row_on_drag(position: number): void {
    this.row_on_drag = position;
  }
  @action set_switching_row(target: RowDrag['switching_row']): void {
    this.switching_row = target;
  }
  @action onRowMoveStart(position: number, row_map: RowDrag['current_row_map']): void {
    this.current_row_map = row_map;
    this.row_on_drag = position;
    this.dragged = this.data.get_record_by_index(position);
  }
  @action onRowMove(position: number, gesture: { lastY: number }): void {
    this.switching_row = drag_target(this, position, gesture.lastY) || this.switching_row;
  }
  @action onRowMoveEnd({ rowIndex }: { rowIndex: number }): void {
    const target = this.switching_row && this.switching_row[0];
    if (typeof target === 'number' && target >= 0 && this.is_dragged(rowIndex))
      this.moveRecord(rowIndex, target);
    this.dragging_row = false;
    this.row_on_drag = -1;
    this.switching_row = [];
    this.current_row_map = false;
  }
  private is_dragged(row: number): boolean {
    return !!this.dragged && this.data.get_record_by_index(row)?.id === this.dragged.id;
  }
  @action moveRecord(from: number, to: number): void {
    const record = this.data.get_record_by_index(from);
    if (!record) return;
    this.data.moveRecord(from, to);
    in_background(this.persist_record_position(record, to));
  }
  persist_record_position(record: Record, position: number): Promise<unknown> | undefined {
    return keep_position(this, record, position);
  }

  // Cells of the grids in browser hosts. Column positions include the selection column.
  copy_to_clipboard(records: readonly Record[] | false = false, fields: readonly Field[] | false = false) {
    return fill.copy(this, records, fields);
  }
  pasteValuesFromClipboard({ columnIndex, rowIndex, event }: fill.CellPosition & { event: ClipboardEvent }) {
    event.preventDefault();
    const copied = event.clipboardData;
    const text = copied?.getData('Text') || copied?.getData('text/plain') || '';
    return this.pasteValues(rowIndex, columnIndex, read_cells(text));
  }
  pasteValues(start_row: number, start_column: number, lines: readonly (readonly string[])[]): Promise<void> {
    return paste(this, start_row, start_column, lines);
  }
  @action fill_column({ field, source_row, target_rows, mode = 'all' }: fill.FillOptions): Record[] {
    return fill.fill_column(this, field, source_row, target_rows, mode);
  }
  get_fill_targets({
    source_row,
    direction,
  }: {
    source_row: number;
    direction: fill.FillDirection;
  }): number[] {
    return fill.fill_targets(this, source_row, direction);
  }
  copy_fill_menu(options: {
    field: Field;
    columnIndex?: number;
    source_row: number;
    direction: fill.FillDirection;
  }) {
    fill.ask_and_fill(this, options.field, options.source_row, options.direction);
  }
  persist_filled_records(records: readonly Record[]): Promise<void> {
    return fill.persist(this, records);
  }
  run_fill_on_change(field: Field, records: readonly Record[]): void {
    fill.run_on_change(this, field, records);
  }
  start_fill_drag({ columnIndex, source_row }: { columnIndex: number; source_row: number }): void {
    this.fill_drag = { columnIndex, source_row, current_row: source_row };
    this.dragged = this.data.get_record_by_index(source_row);
  }
  update_fill_drag(current_row: number): void {
    if (this.fill_drag) this.fill_drag = { ...this.fill_drag, current_row };
  }
  cancel_fill_drag(): void {
    this.fill_drag = false;
  }
  end_fill_drag(): void {
    if (this.fill_drag && this.is_dragged(this.fill_drag.source_row)) fill.end_drag(this);
    else this.cancel_fill_drag();
  }
  /** Calendars override this with a menu for events. */
  get_context_menu_options(item?: fill.Cell | PlainEvent | SlotInfo | null): ContextMenuOption[] {
    return item && 'rowIndex' in item ? fill.cell_menu(this, item) : [];
  }
  open_cell_context_menu(cell: fill.Cell, event: Event): void {
    const menu = this.group.context_menu_handler;
    if (menu) menu.open(this, event.target, cell, '', event);
  }

  // Columns, in design mode.
  set_columns_changed(columns_map: columns.ColumnsMap, width: number, order_change = false): void {
    columns.set_changed(this, columns_map, width, order_change);
  }
  update_fields_width(columns_map: columns.ColumnsMap, width: number): void {
    columns.update_widths(this, columns_map, width);
  }
  save_columns_layout(): Promise<unknown> {
    return columns.save_layout(this);
  }
  @action move_column({ from, to }: { from: number; to: number }): void {
    columns.move(this, from, to);
  }

  get_group_by_cls(record: Record): string {
    if (record.groupby_childs_domain) return 'text-black font-bold bg-gray-100 border-gray-300';
    return record.groupby_parent ? 'italic' : '';
  }
}

export { SpreadsheetScreen as RecordListScreen };
