import { action, computed, observableRef } from 'mobx';
import { environment } from '../../expr/environment';
import { last_moment } from '../../records/record/edits';
import type { OnChangeRequest } from '../../records/record/on-change';
import type { Record } from '../../records/record/record';
import { local_rows } from '../../records/record/waiting-rows';
import { is_same_record } from '../../records/same-record';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import type { ActionsMap, FieldDomain, ViewDefinition, ViewId } from '../../screens/types';
import { latest_only } from '../../session/requests/latest';
import { run_script } from '../field/change';
import { is_table } from '../field/context-menu';
import type { ChangeScript, Field } from '../field/field';
import { Many2OneField } from '../many2one';
import type { FieldDefinition, FieldState, NewRecordButton, RecordFormAction } from '../types';
import * as full_screen from './full-screen';
import * as list from './list';
import * as members from './members';
import { show_row } from './row-fields';
import { MemberFlipSession } from './stepping';

/**
 * The rows that belong to a record, such as the lines of an order. An embedded list holds them until they are
 * saved together with the record. It shows the rows of one record at a time, the `current_record`.
 */
export class One2ManyField extends Many2OneField {
  view: ViewDefinition | undefined;
  view_form: ViewDefinition | undefined;
  o2m_mode: string | false;
  record_form_action: RecordFormAction | undefined;
  confirm_form_action: RecordFormAction | undefined;
  navigation_mode: 'inline' | 'modal' | false;
  new_record_button: NewRecordButton | false;
  relate_field: number | string | false;
  /** For lists whose view depends on the record: the path to the id of that view. */
  display_view_expr: string;

  @observableRef accessor list_screen: Screen | undefined = undefined;
  /** Fields that the form of a row has, but the list doesn't. */
  row_fields: readonly Field[] = [];
  /** Fields that the form of a row shows. Unknown before the first form is opened. */
  form_names: ReadonlySet<string> | undefined;
  current_record: Record | false = false;
  /** The row that the open form edits. False while the form edits a new row. */
  @observableRef accessor list_active_record: Record | false = false;
  /** The form that is shown in place of the list. */
  @observableRef accessor inline_form_screen: Screen | false = false;
  _flip_session: MemberFlipSession | undefined;
  form_opened_at = 0;
  /** Tells whether a row is still the last one that the user wanted to open. */
  readonly row_reads = latest_only();
  /** The state of the list before it took over edits from an open form. Restored if the form isn't confirmed. */
  unconfirmed: members.Unconfirmed | undefined;
  /** For the record in each form: the position of the last edit that was written into the list. */
  readonly flushed = new WeakMap<Record, number>();

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    const d = definition;
    // Copy it, because the definition belongs to the response cache.
    this.view = d.display_view && {
      ...d.display_view,
      ...(this.original_id && { custom_id: `o2m_${this.original_id}` }),
    };
    this.view_form = d.display_form_view;
    this.o2m_mode = d.o2m_mode || false;
    this.record_form_action = d.record_form_action;
    this.confirm_form_action = d.confirm_form_action;
    this.navigation_mode = d.navigation_mode || false;
    this.new_record_button = d.new_record_button || false;
    this.relate_field = d.relate_field || false;
    this.display_view_expr = this.widget_context.target_view_expr || '';
    this.default_height = 6;
    this.focusable = false;
  }

  override get screen(): Screen | undefined {
    return this.list_screen;
  }
  get initialized(): boolean {
    return !!this.list_screen;
  }
  get parent(): Screen | undefined {
    return this.layout_screen;
  }
  get active_screen(): Screen | undefined {
    return this.inline_form_screen || this.list_screen;
  }
  get effective_navigation_mode(): 'inline' | 'modal' {
    // The phone opens rows in dialogs, never in place of the list.
    if (environment() === 'native') return 'modal';
    const group = this.list_screen?.view_group_info;
    return this.navigation_mode || (group && group.navigation_mode) || 'inline';
  }
  /** Charts and boards show groups of rows. A list always shows single rows, even if its view defines groups. */
  @computed get is_grouped_view(): boolean {
    const { view } = this;
    return !!view && !list.is_list(view) && Object.keys(view.grouping_levels?.levels ?? {}).length > 0;
  }
  /** Whether the views let the user add rows. */
  get allows_new_rows(): boolean {
    const { view_form, list_screen } = this;
    const allows = (view: ViewDefinition) => !view.readonly && view.allow_create !== false;
    return !!view_form && allows(view_form) && (!list_screen || allows(list_screen.view));
  }
  /** The list's screen and all open forms of its rows. */
  get open_screens(): Screen[] {
    const embedded = this.list_screen;
    if (!embedded) return [];
    const inline = this.inline_form_screen ? [this.inline_form_screen] : [];
    return [embedded, ...inline, ...embedded.current_modals];
  }

  // The list

  initialize(
    record: Record,
    force = false,
    callback?: (record: Record, screen: Screen) => unknown,
    always_callback = false,
  ): Screen | false | undefined {
    return list.initialize(this, record, { force, callback, always_callback });
  }
  release() {
    list.release(this);
  }
  async reload(record: Record, unasked = false): Promise<void> {
    await list.reload(this, record, unasked);
  }
  /** Call this when the server has answered a search for the rows that began at the moment `asked_at`. */
  note_read(asked_at: number) {
    list.read_older_record(this, asked_at);
  }
  named_view(record: Record): ViewId | undefined {
    return list.named_view(this, record);
  }
  presentation_type_for(view: ViewDefinition): string | false {
    return list.presentation_type_for(this, view);
  }
  get_domain(record: Record | false = this.current_record): FieldDomain {
    return list.get_domain(this, record);
  }
  /** Whether the list shows this record's rows. */
  is_bound_to(record: Record | false | undefined): boolean {
    return !!record && is_same_record(this.current_record, record);
  }
  private shows(record: Record): boolean {
    return this.initialized && this.parent?.active_record === record;
  }
  override get_state_attrs(record: Record, depth = 0): FieldState {
    const flags = super.get_state_attrs(record, depth);
    // The list for this record appears after the first draw. Reading the screens now makes it draw again then.
    const { open_screens } = this;
    if (this.is_bound_to(record)) {
      for (const screen of open_screens) {
        // A read-only list also makes the forms of its rows read-only.
        const is_locked = flags.readonly || (screen !== this.list_screen && !!this.list_screen?.readonly);
        // This runs while a component draws, so change the screen afterwards.
        if (screen.locks.has('holder') !== is_locked)
          queueMicrotask(() => screen.set_lock('holder', is_locked));
      }
    } else if (this.current_record && this.current_record.id === record.id && this.shows(record)) {
      // Two new records can have the same id, so the form can't tell them apart. Show the rows of this one.
      queueMicrotask(() => this.initialize(record));
    }
    return flags;
  }

  /** Whether the user can enter this value of a row. On the phone, only the forms of rows can be edited. */
  can_fill_in(name: string): boolean {
    return environment() !== 'native' || !this.form_names || this.form_names.has(name);
  }

  // Rows

  getRecords(): readonly Record[] {
    return this.list_screen?.data.records ?? [];
  }
  clearRecords() {
    this.list_screen?.data.clearRecords();
  }
  override get_value(record?: Record): RecordValues[] {
    if (record && !this.is_bound_to(record)) {
      const rows = record.get_value(this.name);
      return Array.isArray(rows) ? rows : [];
    }
    return this.getRecords().map(row => row.get_all_values());
  }
  /**
   * If the list doesn't show the record, its rows are stored in the record's values. The same goes for bare ids,
   * which name rows on the server.
   */
  @action override set_value(given: unknown, record?: Record): unknown {
    const is_shown = this.initialized && (!record || this.is_bound_to(record));
    const rows = list.rows_to_add(this, local_rows(given), { holder: record, in_place: true });
    const names_stored = Array.isArray(given) && rows.length < given.length;
    if (record && (!is_shown || names_stored))
      return record.set_value(this.name, names_stored || !rows.length ? given : rows);
    this.clearRecords();
    this.addRecords(rows);
    this.list_screen?.data.setChanged(true);
    return undefined;
  }
  /** Replaces the rows by those that the server proposes. Keeps what the user has typed since the request. */
  @action take_rows(rows: readonly RecordValues[], request: OnChangeRequest = {}) {
    list.take_rows(this, rows, request);
  }
  override has_value(record?: Record): boolean {
    const is_shown = this.initialized && (!record || this.is_bound_to(record));
    if (is_shown && this.getRecords().length) return true;
    if (!record || (is_shown && !this.list_screen?.data.lacks_rows)) return false;
    // The list is not read yet, but the record knows the ids of its rows.
    const rows = record.get_value(this.name);
    return Array.isArray(rows) && rows.length > 0;
  }
  override must_be_filled_in(record: Record): boolean {
    return this.allows_new_rows && super.must_be_filled_in(record);
  }
  override get_string_value(record: Record): string {
    const { length } = this.get_value(record);
    return length ? String(length) : '';
  }
  @action addRecord({ values, index }: { values: RecordValues; index?: number }): Record {
    return list.add_row(this, list.rows_to_add(this, [values])[0], { index, is_typed: true });
  }
  @action addRecords(rows: RecordValues[]) {
    for (const row of list.rows_to_add(this, rows)) list.add_row(this, row, { is_typed: true });
  }
  async deleteRecords(rows: readonly Record[], confirmed = false): Promise<unknown> {
    const remove = this.list_screen?.delete_action;
    if (!remove) return undefined;
    return remove.execute(rows, false, confirmed);
  }
  /** Call this after rows were deleted. If that was done in the form of a row, closes it and returns true. */
  note_deleted(from: Screen, rows: readonly Record[]): boolean {
    return members.note_deleted(this, from, rows);
  }
  /** Call this after rows have left the list without an edit of the user. */
  update_totals() {
    members.update_totals(this);
  }
  override async extend_value(): Promise<void> {
    const names = this.list_screen?.template_fields.map(field => field.name) ?? [];
    if (names.length) for (const row of this.getRecords()) void row.extend_values(names);
  }
  /** The part of a form's values that a row of the list can hold. */
  cleanValues(values: RecordValues, keep_computed = false): RecordValues {
    return list.clean_values(this, values, keep_computed);
  }

  // Member forms

  openMemberForm(row?: Record): Screen | boolean {
    return members.open_member_form(this, row);
  }
  openFormView(
    row?: Record,
    on_confirm?: (form_id: ViewId) => unknown,
    owner?: Screen | false,
    actions_map: ActionsMap = {},
    inline = false,
    definition?: ViewDefinition,
  ): Screen | false {
    return members.open_form_view(this, row, { on_confirm, owner, actions_map, inline, definition });
  }
  _resolve_form_view(is_new: boolean): ViewDefinition | undefined {
    return members.resolve_form_view(this, is_new);
  }
  confirmForm(rows: readonly Record[], form_id: ViewId, on_confirm?: (form_id: ViewId) => unknown): boolean {
    return members.confirm_form(this, rows, form_id, on_confirm);
  }
  _stash_to_list_record(form_record: Record): Record {
    return members.stash(this, form_record);
  }
  open_member_inline(view_id: ViewId, rows: readonly Record[]): Screen | boolean {
    return members.open_member_inline(this, view_id, rows);
  }
  @action return_to_list() {
    members.return_to_list(this);
  }
  /** Writes the open form into its row even if nothing was typed, because an action will run on it. */
  take_open_form(record: Record) {
    members.take_open_form(this, record);
  }
  get has_open_edits(): boolean {
    return !!members.open_edits(this);
  }
  /** Writes the edits of an open form into its row, before the record is saved, checked or sent. */
  flush_open_form() {
    members.flush_open_form(this);
  }
  /** Call this when a button has put another stored row into the form, such as the new half of a split line. */
  edit_other_row(form_record: Record) {
    members.edit_other_row(this, form_record);
  }
  @action _load_record_into_form(form: Screen, row: Record, rest?: RecordValues) {
    members.load_into_form(this, form, row, rest);
  }

  /** Runs the on-change script with the rows, then sends the on-change request for the record that they belong to. */
  override custom_on_change(edit: Parameters<ChangeScript>[0]) {
    const made_at = last_moment();
    const done = run_script(this, edit.value, edit.record).then(() => this._notify_parent_on_change(made_at));
    if (this.current_record) this.current_record.note_coming('scripts', done);
  }
  /**
   * Sends the on-change request for the record after a row has changed. `edit` is the position of that change,
   * because the user may type more before the request is sent. `silent` questions show no failure.
   */
  _notify_parent_on_change(edit = last_moment(), silent = false) {
    const active = this.parent?.active_record;
    const record = active && this.is_bound_to(active) ? active : this.current_record;
    if (!record || !record.screen.needs_server_on_change(this.name)) return;
    void record.server_on_change([this.name], { edit, silent });
  }
  override async copy_to_clipboard(): Promise<void> {
    const { list_screen } = this;
    if (is_table(list_screen)) await list_screen.copy_to_clipboard();
  }
  override get_key_fields_values(record: Record): string {
    return JSON.stringify(super.get_key_fields_values(record));
  }

  // Stepping through the rows, and the full screen

  get_flip_session(): MemberFlipSession {
    this._flip_session ??= new MemberFlipSession(this);
    return this._flip_session;
  }
  flip_to(form: Screen, session: MemberFlipSession, direction: string) {
    if (form.active_record) session.locate(form.active_record.id);
    const id = direction === 'next' ? session.next() : session.prev();
    const row = id !== null && this.getRecords().find(candidate => candidate.id === id);
    if (row) void show_row(this, form, row);
  }
  open_fullscreen(): Promise<Screen | false> {
    return full_screen.open(this);
  }
  open_member_fullscreen(
    view_id: ViewId,
    rows: readonly Record[],
    current: Screen,
    name: string,
    search_value: full_screen.ParentLink['search_value'],
    label: full_screen.ParentLink['label'],
    context_value: full_screen.ParentLink['context_value'],
  ): Promise<boolean> {
    const link = { name, search_value, label, context_value };
    return full_screen.open_member(this, view_id, rows, current, link);
  }
}
