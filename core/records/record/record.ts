import { action } from 'mobx';
import { outdated_by } from '../../expr/dependencies';
import { script_run } from '../../expr/scripts/caller';
import type { Domain } from '../../expr/types';
import type { ResourceCounts } from '../../fields/attachments';
import type { BinaryField } from '../../fields/binary';
import type { Field } from '../../fields/field/field';
import type { Style } from '../../fields/types';
import { is_object } from '../../session/requests/answers';
import type { Action } from '../action/action';
import { own } from '../by-name';
import type { BinaryValue } from '../holders/binary-value';
import type { NewCalculatedValue } from '../holders/calculated-value';
import { StateAttrs } from '../holders/state-attrs';
import type { ChangeCallback, ErrorMap, GroupingOptions, RecordContext, RecordValues } from '../types';
import { answers_due, ended, note_coming } from './before-save';
import { RecordData } from './data';
import * as defaults from './defaults';
import { field_index, is_one2many } from './field-index';
import * as group_row from './group-row';
import * as on_change from './on-change';
import * as presentation from './presentation';
import { reload_values } from './reload';
import { latest_record, successor_of } from './replacing';
import * as save from './save';
import * as values from './values';

/**
 * One row of a model, as a screen shows it. It holds the values and knows which have changed. The screen's fields
 * read, format and check them.
 */
export class Record extends RecordData {
  // Values

  get_field(name: string): Field | undefined {
    return field_index(this.screen).by_name.get(name);
  }
  isField(name: string): boolean {
    return field_index(this.screen).by_name.has(name);
  }
  /**
   * A script that has saved the record still holds this object. It must read what the server has filled in and what the
   * user has typed since, or it would write back the former values.
   */
  override get_value(name: string): unknown {
    const successor = script_run() && successor_of(this);
    return successor ? successor.get_value(name) : super.get_value(name);
  }
  /**
   * True while the server has yet to tell the value, such as the price of a product that was chosen without a network. Any
   * answer replaces it, it is never sent, and the user doesn't have to fill it in. A value that was left empty is null.
   */
  awaits(name: string): boolean {
    this.observed(name);
    const field = this.get_field(name);
    // While a screen shows the rows of a list, the record has no value for them.
    return (
      Object.hasOwn(this.stored, name) && this.stored[name] === undefined && !(field && is_one2many(field))
    );
  }
  /**
   * True while the server works out another value because of an edit, or has yet to tell a value of a saved row. If the total is
   * awaited, too, it is shown empty: the row may be one that the server has refused.
   */
  is_outdated(name: string): boolean {
    const changed = [...this.asked, ...(this.awaits(name) ? [] : values.incomplete_lists(this))];
    return changed.length > 0 && outdated_by(this.screen.fields, changed).includes(name);
  }
  set_value(name: string, value: unknown) {
    this.set_values({ [name]: value });
  }
  /** Takes values that the user has not typed, such as defaults. They will be saved, but count as no edit. */
  @action take_values(given: RecordValues, edit = 0) {
    this.store(given);
    const names = Object.keys(given);
    this.work.edits.note_answer(names, edit);
    const fields = names.filter(name => this.isField(name));
    this.mark_changed(fields);
    // A new row of a list is saved even if nobody typed into it. The blank record of a form is no unsaved work.
    if (fields.length && this.group && !this.group.single_record) this.group.setChanged(true);
    values.hand_rows(this, given);
    this.run_on_change_callbacks(names);
  }
  /** Copies what was typed into another `Record` object of the same row. It is still unsaved. */
  @action adopt_edits(former: Record, names = Object.keys(former._changed)) {
    on_change.adopt_edits(this, former, names);
  }
  @action set_values(given: RecordValues, one2many = false, force = false) {
    const kept = values.without_later_edits(this, given);
    const successor = successor_of(this);
    if (!successor) return values.set_values(this, kept, one2many, force);
    // A script that has saved the record still holds this object, and reads here what it writes.
    this.store(kept);
    successor.set_values(kept, one2many, force);
  }
  /** Sets each value through its field. Ignores names without a field. */
  @action strict_set_values(given: RecordValues) {
    for (const [name, value] of Object.entries(given)) this.get_field(name)?.set_value(value, this);
  }
  @action discard_field_edit(name: string, value: unknown) {
    this.store({ [name]: value });
    const { [name]: _, ...others } = this._changed;
    this._changed = others;
  }
  @action clear_values() {
    const names = Object.keys(this.stored);
    this.stored = {};
    for (const name of names) this.changed(name);
    this.changed('values');
  }
  /** Marks fields as changed without running callbacks. */
  mark_changed(names: string[]) {
    const added = names.filter(name => !own(this._changed, name));
    if (!added.length) return;
    this._changed = { ...this._changed, ...Object.fromEntries(added.map(name => [name, true as const])) };
  }
  /** Call this when a request about the record is sent. Edits that the request doesn't have stay unsaved. */
  note_sent(has_edits = true) {
    const { work } = this;
    work.sent_at = has_edits ? work.edits.position : 0;
    if (!has_edits) return;
    const sent = Object.keys(this._changed).map(name => [
      name,
      [...new Set([...(own(work.sent_values ?? {}, name) ?? []), this.get_value(name)])],
    ]);
    work.sent_values = { ...work.sent_values, ...Object.fromEntries(sent) };
  }
  changed_since_sent(): string[] {
    const { edits, sent_at, is_saving } = this.work;
    if (sent_at === undefined) return [];
    const since = is_saving ? 0 : sent_at;
    // Defaults that the server filled in late need no save.
    return Object.keys(this._changed).filter(name => edits.is_later(name, since) && !edits.is_default(name));
  }
  @action set_changed(names: string[], force = false) {
    values.set_changed(this, names, force);
  }
  /** For subclasses: work that the change callbacks must wait for. */
  on_change(): Promise<unknown>[] {
    return [];
  }
  run_on_change_callbacks(names: string[]) {
    if (this.on_change_callback) this.on_change_callback(this, names);
    if (this.group) this.group.runCallback(this);
  }
  set_on_change_callback(callback: ChangeCallback) {
    this.on_change_callback = callback;
  }
  setFieldInEdition(name: string | false) {
    this.field_in_edition = name;
  }
  get_values(names?: string[]): RecordValues {
    return values.get_values(this, names);
  }
  get_all_values(): RecordValues {
    return values.get_all_values(this);
  }
  get_raw_values(options: values.RawOptions = {}): RecordValues {
    return values.get_raw_values(this, options);
  }
  get_template_values(): RecordValues {
    return this.get_raw_values({ only_template_values: true });
  }
  get_childs_records(): { [field_name: string]: readonly Record[] } {
    return values.get_childs_records(this);
  }
  async extend_values(names?: string[], flag = false): Promise<void> {
    values.extend_values(this, names, flag);
  }
  set_binary_value(field: BinaryField): BinaryValue {
    return values.binary_value(this, field);
  }
  set_new_calculated_value(field: Field): unknown {
    return values.calculated_value(this, field);
  }
  intialize_formula_fields() {
    for (const field of this.formula_fields) field.get_value(this);
  }
  get backend_values(): RecordValues {
    return values.backend_values(this);
  }
  get listener_fields(): readonly Field[] {
    return field_index(this.screen).of_type('lookup');
  }
  get binary_fields(): readonly Field[] {
    return field_index(this.screen).of_type('binary');
  }
  get formula_fields(): readonly Field[] {
    return field_index(this.screen).of_type('formula');
  }
  get formula_fnames(): string[] {
    return this.formula_fields.map(field => field.name);
  }

  // Answers and defaults of the server

  server_on_change(
    names: string[],
    { silent = false, edit }: { silent?: boolean; edit?: number } = {},
  ): Promise<unknown> {
    return on_change.server_on_change(this, names, silent, edit);
  }
  get is_answer_due(): boolean {
    return !!this.running && answers_due(this.running).length > 0;
  }
  /** Makes saves wait for work that may still change the values. */
  note_coming(what: 'scripts' | 'late' | 'uploads', coming: Promise<unknown>) {
    note_coming(this, what, coming);
  }
  /** Asks the server again about edits whose answer was lost. */
  ask_again() {
    if (this.running) on_change.ask_again(this);
  }
  /** Waits for the server and for change scripts to finish with the latest edits. False if one of them failed. */
  answered(): Promise<boolean> {
    return ended(() => answers_due(this.work));
  }
  @action apply_server_on_change(answer: RecordValues, request: on_change.OnChangeRequest = {}) {
    on_change.apply_answer(this, answer, request);
    // After a save, the record that has replaced this one asks again, and gets the rows.
    if (latest_record(this) === this) values.hand_rows(this, answer, request);
  }
  get_parent_defaults(parent?: Record): RecordValues {
    return defaults.get_parent_defaults(this, parent);
  }
  setDefaultValues(pivot_values: unknown[] = []): Promise<void> {
    return defaults.set_default_values(this, pivot_values);
  }
  run_default_on_change(names: string[], edit?: number): Promise<unknown> | undefined {
    const triggers = names.filter(name => this.screen.needs_server_on_change?.(name) ?? true);
    return triggers.length ? this.server_on_change(triggers, { silent: true, edit }) : undefined;
  }
  getDefaultValues(pivot_values: unknown[] = []): Promise<unknown> {
    return defaults.request_defaults(this, pivot_values);
  }
  /** Values that templates can use by name, such as `_model`. Each is computed when it is read. */
  get keywords(): { [name: string]: () => unknown } {
    return defaults.keywords(this);
  }
  get field_with_defaults(): Field[] {
    return this.screen.fields.filter(field => field.default_value);
  }
  get parent_default_fields(): Field[] {
    return defaults.fields_with_default(this, '_parent_record');
  }
  get parent_selected_records_fields(): Field[] {
    return defaults.fields_with_default(this, '_parent_selected_records');
  }

  // Checking and saving

  get_o2m_save_values(): RecordValues {
    return save.get_o2m_save_values(this);
  }
  get_changed_values(): RecordValues {
    return save.get_changed_values(this);
  }
  get_changed_childs_records(): { [field_name: string]: readonly Record[] } {
    return save.get_changed_childs_records(this);
  }
  set_errors(errors: ErrorMap) {
    this._errors = errors;
  }
  set_warnings(warnings: { [key: string]: unknown }) {
    this._warnings = warnings;
  }
  set_context(context: RecordContext) {
    this._context = context;
  }
  set_readonly(readonly: boolean) {
    this._readonly = readonly;
  }
  get required_fields(): Field[] {
    return save.required_fields(this);
  }
  validate(fields?: readonly Field[]): boolean {
    return save.validate(this, fields);
  }
  validate_childs(): boolean {
    return save.validate_childs(this);
  }
  /** Saves one record at a time: a call during a save gets its result, unless more was typed since. */
  async save(save_action?: Action): Promise<unknown> {
    const saved = await save.save_record(this, save_action);
    return saved && saved.answer;
  }
  @action set_record_status() {
    save.set_record_status(this);
  }
  /** Reads the record again. Discards what was typed before the call, unless `keep_changes` is set. */
  reload_values({ keep_changes = false } = {}): Promise<Record> {
    return reload_values(this, keep_changes);
  }

  // How the row looks

  /** Undefined for a row that was never drawn. */
  get made_state_attrs(): { [field_name: string]: StateAttrs } | undefined {
    return this.states;
  }
  /** For each field, whether it is read-only, hidden or required on this record. Created on first use. */
  get state_attrs(): { [field_name: string]: StateAttrs } {
    this.observed('states');
    this.states ??= presentation.make_states(this);
    return this.states;
  }
  _set_state_attrs(states: { [field_name: string]: StateAttrs } | undefined) {
    this.states = states;
    this.changed('states');
  }
  async reset_state_attrs(field: Field): Promise<void> {
    this._set_state_attrs({ ...this.state_attrs, [field.name]: new StateAttrs(field, this) });
  }
  async set_state_attrs(): Promise<void> {
    this._set_state_attrs(undefined);
  }
  get base_style(): Style {
    return this.row_styles().base;
  }
  get fields_style(): { [field_name: string]: Style } {
    return this.row_styles().fields;
  }
  private row_styles(): presentation.RowStyles {
    this.observed('styles');
    this.styles ??= presentation.read_styles(this, {});
    return this.styles;
  }
  set_base_style(style?: Style): Style {
    const former = this.row_styles();
    this.styles = style ? { ...former, base: style } : presentation.read_styles(this, former.base);
    this.changed('styles');
    return this.styles.base;
  }
  /** The next draw reads the styles from the values again. */
  forget_styles() {
    this.styles = undefined;
    this.changed('styles');
  }
  get conditional_styles(): { [field_name: string]: NewCalculatedValue } {
    this.observed('conditional styles');
    this.computed_styles ??= presentation.make_conditional_styles(this);
    return this.computed_styles;
  }
  async set_conditional_styles(): Promise<void> {
    this.computed_styles = undefined;
    this.changed('conditional styles');
  }
  get_style(field_name: string): Style {
    return presentation.get_style(this, field_name);
  }
  get_workflow_state_style(): Style {
    const state = this.get_value('state_.');
    return is_object(state) && state.color ? { color: String(state.color) } : {};
  }
  set_resources_count(count: ResourceCounts) {
    this.resources_count = count;
  }
  set_chat_unread(unread: unknown) {
    this.chat_unread = Boolean(unread);
  }
  get_resources_count(): Promise<void> {
    return presentation.load_resources_count(this);
  }
  get attachments_count(): number | undefined {
    return presentation.total(this, 'attachments');
  }
  get notes_count(): number | undefined {
    return presentation.total(this, 'notes');
  }
  /** The row as text, its cells separated by tabs, for the clipboard. */
  get_string_value(fields?: readonly Field[]): string {
    return presentation.get_string_value(this, fields);
  }
  eval_pyson_expr(expression: unknown): unknown {
    return presentation.eval_pyson_expr(this, expression);
  }
  get_extended_attributes(key = 'extended_attributes'): { [name: string]: unknown } {
    return presentation.get_extended_attributes(this, key);
  }
  set_extended_attributes(attributes: { [name: string]: unknown }, key = 'extended_attributes') {
    const merged = { ...this.get_extended_attributes(key), ...attributes };
    this.set_values({ [key]: JSON.stringify(merged) });
  }
  get mobile_record_title(): string {
    return presentation.mobile_record_title(this);
  }

  // Rows that stand for a group

  get groupby_childs(): Record[] {
    return group_row.rows_in(this);
  }
  set_groupby_expanded(expanded?: boolean, options: GroupingOptions = {}) {
    group_row.set_expanded(this, expanded, options);
  }
  get_group_by_domain(): Domain {
    return group_row.get_domain(this);
  }
  loadChilds(options: GroupingOptions = {}): Promise<void> {
    return group_row.load_childs(this, options);
  }
  removeChilds() {
    group_row.remove_childs(this);
  }
  get_leaf_records(): Promise<Record[]> {
    return group_row.get_leaf_records(this);
  }
}
