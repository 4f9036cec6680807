import { action, observable, observableRef } from 'mobx';
import type { Domain } from '../expr/types';
import type { Field } from '../fields/field/field';
import type { One2ManyField } from '../fields/one2many/one2many';
import type { DataCallback, LoadCallback, SearchArgs } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import { translated } from '../session/language/translated';
import type { RequestArgs } from '../session/types';
import * as expansion from './group/expansion';
import * as loading from './group/loading';
import { show_page } from './group/paging';
import { count_args } from './group/requests';
import { fill_new_record } from './record/defaults';
import { is_one2many } from './record/field-index';
import { in_place_of } from './record/group-row';
import { next_row_id, note_deleted_row, note_row } from './record/new-rows';
import { Record } from './record/record';
import { reload_rows } from './record/reload';
import type { Pressed } from './record/runs';
import type { RecordGroupHost } from './record-group-host';
import { saved_somewhere } from './record-ids';
import { is_same_record } from './same-record';
import { isSingleRecordView } from './single-record';
import type {
  ChartMarker,
  LoadedRows,
  LoadFailure,
  LoadOptions,
  NewRecordOptions,
  PageSizeOption,
  RecordGroupOptions,
  RecordId,
  RecordValues,
} from './types';

export type PagePlace = Pick<RecordGroup, 'current_page' | 'moved_up' | 'deleted_here'>;

/** The records of one screen, in the order shown. The rows of an open group follow the group's own row. */
export class RecordGroup {
  static readonly script_members = 'all';

  readonly model: string;
  readonly data_callback: DataCallback;
  /** Replaced as a whole. */
  @observableRef accessor records: readonly Record[] = [];
  /** The number of records on the server that match the search. */
  @observable accessor count = 0;
  /** False until the server has counted. `count` says nothing before that. */
  @observable accessor is_counted = false;
  /** True while rows are read. */
  @observable private accessor is_reading = false;
  @observable accessor load_failure: false | LoadFailure = false;
  /** While this is set, nothing is loaded. */
  @observable accessor loadingInitialData = false;
  @observable accessor current_page = 1;
  @observable accessor pagination_enabled = false;
  @observable accessor limit: number | null = null;
  /** Records deleted on earlier pages, and on this one since it was read. Those after them have moved up. */
  @observable accessor moved_up = 0;
  @observable accessor deleted_here = 0;
  @observable accessor show_records_count = false;
  @observable accessor single_record = false;
  @observableRef accessor markers: ChartMarker[] = [];
  default_page_size = 0;
  page_size_options: PageSizeOption[] = [];
  next_new_id = 0;
  /** Some record has unsaved changes. */
  _changed = false;
  /** Grows with each change, so that a save can tell whether the list was changed after the request was sent. */
  @observable accessor changes = 0;
  readonly loads = new loading.Loads();
  /** Set while another page is loading. `former` is the page to return to if that fails. */
  @observableRef accessor turn: { former: PagePlace } | undefined;
  /**
   * Set while a form is on its way to another record: from the press on an arrow until that record is shown, or can't be
   * had, or the user opens something else. The form is covered then, and its bar takes no press but "Save".
   */
  @observableRef accessor step: Pressed | undefined;
  /** The latest request for `count`, which gives the number. */
  counting?: Promise<number | undefined>;

  constructor(
    readonly connection: Connection,
    options: RecordGroupOptions,
    readonly screen: RecordGroupHost,
  ) {
    this.model = screen.model;
    this.data_callback = screen.data_callback || false;
    this.single_record = isSingleRecordView(screen);
    this.pagination_enabled = Boolean(options.pagination_enabled);
    this.show_records_count = this.pagination_enabled || Boolean(options.show_records_count);
    if (this.pagination_enabled) {
      this.default_page_size = options.default_page_size ?? 0;
      this.limit = options.default_page_size ?? null;
      this.page_size_options = (options.page_size_options ?? []).map(option => this.with_unit(option));
    }
  }
  private with_unit(option: PageSizeOption): PageSizeOption {
    if (String(option.label).length > 5) return option;
    return { ...option, label: `${option.label} ${translated(this.connection.locale, 'Results')}` };
  }

  /** Hosts cover a form while this is true. */
  get loading(): boolean {
    return this.is_reading || !!this.step;
  }
  set loading(loading: boolean) {
    this.is_reading = loading;
  }
  get on_load_data(): LoadCallback {
    return this.screen.on_load_data || false;
  }
  get o2m_fields(): One2ManyField[] {
    return this.screen.fields.filter(is_one2many).filter(field => field.initialized);
  }
  get display_view_fields(): Field[] {
    return this.screen.fields.filter(field => field.render_as_view);
  }
  get page_qty(): number {
    // Before the server has counted, a full page is taken to have another one after it.
    if (this.pagination_enabled && this.limit && !this.is_counted && this.records.length)
      return this.current_page + Number(this.records.length + this.deleted_here >= this.limit);
    const all = this.count + this.moved_up + this.deleted_here;
    return this.count && this.limit ? Math.ceil(all / this.limit) : 0;
  }
  /** The number of records before the shown page. */
  get page_start(): number {
    return Math.max(0, (this.current_page - 1) * (this.limit ?? 0) - this.moved_up);
  }
  /** The position at which the next page begins. */
  get page_end(): number {
    return this.page_start + (this.limit ?? 0) - this.deleted_here;
  }
  get has_more_pages(): boolean {
    return this.pagination_enabled && this.current_page < this.page_qty;
  }

  // Records

  get_record_by_index(position: number): Record | undefined {
    return this.records[position];
  }
  get_record_by_id(id: RecordId): Record | undefined {
    return this.records.find(record => record.id === id);
  }
  setChanged(changed: boolean) {
    this._changed = changed;
    if (changed) this.changes++;
  }
  get_next_new_id(): RecordId {
    return this.screen.field_instance ? next_row_id() : --this.next_new_id;
  }
  /** Unsaved rows from elsewhere keep their provisional ids, so new rows must not get the same ones. */
  note_ids(rows: readonly { id?: RecordId }[]) {
    for (const { id = 0 } of rows) if (id < this.next_new_id) this.next_new_id = id;
  }
  set_markers(row: RecordValues): RecordValues {
    if (row._data_markers) this.markers = row._data_markers;
    return row;
  }
  /** Makes a record without adding it to the list. False if the row holds the markers of a chart. */
  _create_record({
    values = {},
    index,
    group_parent = false,
    is_answer,
  }: NewRecordOptions = {}): Record | false {
    if (values._data_markers) {
      this.set_markers(values);
      return false;
    }
    const position = index ?? this.records.length;
    const extended = this.screen.extend_record_values
      ? { ...values, ...this.screen.extend_record_values(values, position) }
      : values;
    const record = new Record(
      extended,
      this.screen.records_screen,
      this,
      group_parent,
      position,
      false,
      is_answer,
    );
    if (is_empty(extended)) void fill_new_record(record);
    return record;
  }
  @action addRecord({
    existing_record,
    ...options
  }: NewRecordOptions & { existing_record?: Record } = {}): Record {
    if (existing_record) {
      existing_record.group = this;
      this.note_ids([existing_record]);
      this.records = [...this.records, existing_record];
      return existing_record;
    }
    const record = this._create_record(options);
    if (record) this.insert(options.index ?? this.records.length, [record]);
    // There is no record for the markers of a chart. Their callers don't use the result.
    return record as Record;
  }
  /** Adds all rows at once: copying the list for each row would be slow. */
  @action insertRows(rows: readonly RecordValues[], index: number, group_parent: RecordId | false = false) {
    this.insert(index, this.records_of(rows, index, group_parent));
  }
  private insert(index: number, added: readonly Record[]) {
    this.note_ids(added);
    const field = !this.single_record && this.screen.field_instance;
    if (field && is_one2many(field)) for (const row of added) note_row(row, field);
    this.records = [...this.records.slice(0, index), ...added, ...this.records.slice(index)];
  }
  records_of(rows: readonly RecordValues[], first = 0, group_parent: RecordId | false = false): Record[] {
    const made: Record[] = [];
    rows.forEach((values, at) => {
      const record = this._create_record({ values, index: first + at, group_parent, is_answer: true });
      if (record) made.push(record);
    });
    return made;
  }
  @action clearRecords() {
    this.records = [];
    this.next_new_id = 0;
    this.count = 0;
  }
  /** True if the rows could not be read yet. Those in the list were added by the user. */
  get lacks_rows(): boolean {
    const { loads, loading, load_failure, screen } = this;
    return !loads.has_answer && (loading || !!load_failure || !!screen.load_failed);
  }
  @action removeRecords(removed: readonly Record[]) {
    const gone = new Set(removed);
    this.records = this.records.filter(record => !gone.has(record));
    if (this.screen.selected_records) this.screen.set_selected_record?.([]);
  }
  deselect(is_gone: (record: Record) => boolean) {
    const { selected_records: selected = [] } = this.screen;
    const left = selected.filter(record => !is_gone(record));
    if (left.length < selected.length) this.screen.set_selected_record?.(left);
  }
  /** Removes records that the server no longer has, also from the count. */
  @action removeStored(removed: readonly Record[]) {
    const ids = new Set(removed.map(({ id }) => id).filter(saved_somewhere));
    for (const id of ids) this.loads.note_deleted(id);
    if (this.screen.field_instance) removed.forEach(note_deleted_row);
    this.removeRecords(removed);
    this.count = Math.max(0, this.count - ids.size);
    if (!this.pagination_enabled) return;
    // Rows inside a group don't count for the pages.
    const placed = removed.filter(({ id, groupby_parent }) => ids.has(id) && !groupby_parent);
    this.deleted_here += new Set(placed.map(({ id }) => id)).size;
  }
  replaceRecord(old: Record, replacement: Record): Record {
    this.replaceRecords(new Map([[old, replacement]]));
    return replacement;
  }
  /** Puts the new records in place of the old ones, which are the keys. */
  @action replaceRecords(replacements: ReadonlyMap<Record, Record>) {
    for (const replacement of replacements.values()) replacement.group = this;
    this.records = in_place_of(this.records, record => replacements.get(record));
    this.loads.note_renewed(replacements);
    this.screen.replace_selected?.(replacements);
    const { active_record } = this.screen;
    const active = [...replacements].find(([old]) => is_same_record(old, active_record));
    if (active) this.screen.set_active_record(active[1]);
    this.screen.apply_workflow_locks?.();
  }
  @action moveRecord(from: number, to: number) {
    const record = this.records[from];
    if (!record) return;
    this.records = this.records.filter(other => other !== record);
    this.insert(to, [record]);
  }

  // Paging

  setInitialLoading(loading: boolean) {
    this.loadingInitialData = loading;
  }
  setLoading(loading: boolean) {
    this.loading = loading;
  }
  @action setCurrentPage(page: number) {
    this.current_page = page;
    this.moved_up = 0;
    this.deleted_here = 0;
  }
  setLimit(limit: number): Promise<LoadedRows> {
    this.limit = limit;
    return this.loadData(false, true);
  }
  async nextPage(): Promise<void> {
    if (this.current_page + 1 <= this.page_qty) await this.show_page(this.current_page + 1);
  }
  async prevPage(): Promise<void> {
    if (this.current_page - 1 >= 1) await this.show_page(this.current_page - 1);
  }
  private show_page(page: number): Promise<void> {
    return show_page(this, page);
  }
  /** Loads another page if all records of this one were deleted and there are more. */
  async refill(): Promise<void> {
    if (!this.pagination_enabled || this.records.length || !this.count || !this.limit) return;
    await this.show_page(Math.min(this.current_page, Math.ceil(this.count / this.limit)));
  }
  get_pagination_status(reset = false): { limit?: number | null; offset?: number } {
    if (!this.pagination_enabled) return {};
    return { limit: this.limit, offset: reset ? 0 : this.page_start };
  }

  // Loading

  get_args(options: LoadOptions = {}, reset = false): SearchArgs {
    if (reset && this.pagination_enabled) this.setCurrentPage(1);
    return { ...this.screen.get_search_args(), ...this.get_pagination_status(reset), ...options };
  }
  get_data_url(options: LoadOptions, reset = false): string | false {
    const query = this.connection.createQuery(this.get_args(options, reset));
    return this.connection.getFullPath(`/data/get${query}`);
  }
  get_count_args(): RequestArgs | null {
    return count_args(this);
  }
  getRecordsCount(): Promise<number | undefined> {
    this.counting = loading.load_count(this);
    return this.counting;
  }
  loadData(_unused?: unknown, reset = false, options: LoadOptions = {}): Promise<LoadedRows> {
    return loading.load_data(this, reset, options);
  }
  /** Reads records again with few requests. Unsaved edits stay. */
  reload_rows(records: readonly Record[]): Promise<void> {
    return reload_rows(this, records);
  }
  reloadPreservingGroups(_unused?: unknown, reset = false, options: LoadOptions = {}): Promise<LoadedRows> {
    return expansion.reload(this, reset, options);
  }
  _captureExpandedGroups(): Domain[][] {
    return expansion.capture(this);
  }
  _restoreExpandedGroups(chains: Domain[][]): Promise<void> {
    return expansion.restore(this, chains);
  }
  runCallback(record: Record) {
    if (this.data_callback) this.data_callback(record);
  }
  onLoadData(records: readonly Record[]) {
    if (this.on_load_data) this.on_load_data(this.screen.records_screen, records);
  }
}

function is_empty(values: RecordValues): boolean {
  for (const _name in values) return false;
  return true;
}
