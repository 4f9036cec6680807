/*
 * Gives one view a single object through which its state is changed and its work is started. Most
 * methods pass the screen itself to functions in the neighbouring modules, and several of those
 * call back through the screen's methods, so that an override in a subclass takes effect there
 * too. State such as the active record, the order and the running search lives on the instance and
 * is shared by all these modules. Methods that change observed state are MobX actions, which batch
 * the changes of their synchronous part only; whatever follows an await needs an action of its
 * own.
 */
import { action } from 'mobx';
import type { Domain } from '../../expr/types';
import type { Field } from '../../fields/field/field';
import type { MultiLinkField } from '../../fields/multi-link';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { ReferenceTarget } from '../../fields/services';
import type { FieldDefinition, ValueEditor } from '../../fields/types';
import type { Action } from '../../records/action/action';
import { run_method } from '../../records/action/server-methods';
import type { Record } from '../../records/record/record';
import type { Pressed } from '../../records/record/runs';
import { SINGLE_RECORD_TYPES } from '../../records/single-record';
import type { ActionDefinition, RecordValues, StoredRow } from '../../records/types';
import type { DispatchOptions } from '../../session/connection/requests';
import { same_id } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import type { ScreenLayout } from '../layout';
import type { SubScreen } from '../sub-screen';
import type {
  ActionsMap,
  ActionTitles,
  AddRecordButton,
  Direction,
  FileHandler,
  FlipDirection,
  FlipSession,
  HeaderControl,
  LayoutDefinition,
  MaybeSearch,
  ModalAttributes,
  RecordPlacement,
  SaveOptions,
  ScreenContext,
  SearchArgs,
  SearchOptions,
  SmartFilter,
  StyleModifiers,
  ViewDefinition,
  ViewGroupMember,
  ViewId,
} from '../types';
import * as after_work from './after-work';
import { ScreenWithConversations } from './conversations';
import * as design from './design';
import * as hooks from './hooks';
import * as loading from './loading';
import * as panels from './panels';
import * as reads from './reads';
import * as references from './references';
import * as reload from './reload';
import * as save from './save';
import * as search from './search';
import * as set_up from './set-up';
import type { ScreenLock } from './state';
import * as view_group from './view-group';

/**
 * The controller of one view, with its fields, actions, records, search and presentation. `add_screen` creates it and
 * calls `start` once.
 */
export class Screen extends ScreenWithConversations {
  /** Identifies the type of object in design mode. */
  readonly design_kind: string = 'Screen';
  /** View types that show one record. */
  static readonly SINGLE_RECORD_TYPES = SINGLE_RECORD_TYPES;

  /** Sends the first requests, without waiting for the responses. */
  start(): void {
    // The companions are created before the setup runs, and the editor starts only after the setup
    // has returned. Keep this order, because each step may rely on what the one before has put on
    // the screen.
    set_up.create_companions(this);
    this.setup(this.first_view, this.first_search, this.action_titles);
    if (this.editor) this.editor.start();
  }

  // Set-up, fields and records.
  @action setup(
    view: ViewDefinition,
    state: MaybeSearch,
    titles: ActionTitles,
    type: string | false = false,
    again = false,
    bypass_cache = false,
  ): void {
    // `start` leaves the last three arguments at their defaults. `reinitialize` calls this on a
    // screen already in use, with `again` set and no titles.
    set_up.setup(this, view, state, titles, type, again, bypass_cache);
  }
  initialize(
    state: MaybeSearch,
    layout: LayoutDefinition | undefined,
    again = false,
    bypass_cache = false,
  ): Promise<void> {
    return set_up.initialize(this, state, layout, again, bypass_cache);
  }
  /** Opens a link in this existing screen, with the same result as in a new one. */
  follow(state: MaybeSearch, starts_empty = !!this.start_empty): Promise<void> {
    // Without a second argument the screen's own `start_empty` decides, read at the time of the
    // call.
    return set_up.follow(this, state, starts_empty);
  }
  open_linked(state: MaybeSearch): Promise<void> {
    return set_up.open_linked(this, state);
  }
  /** For a link to the record that the form shows already, with unsaved edits. */
  reopen_with_edits(state: MaybeSearch): Promise<void> {
    // The step and the place in the session are updated first, so that opening the link already
    // works with the new values.
    this.data.step = undefined;
    search.locate_in_session(this);
    return this.open_linked(state);
  }
  loadFields(
    state: MaybeSearch = {},
    pivot_values: object = {},
    bypass_cache = false,
    options: DispatchOptions = {},
  ): Promise<boolean> {
    return set_up.load_fields(this, state, pivot_values, bypass_cache, options);
  }
  @action createFields(definitions: readonly FieldDefinition[]): void {
    set_up.create_fields(this, definitions);
  }
  @action createActions(definitions: readonly ActionDefinition[]): void {
    loading.create_actions(this, definitions);
  }
  @action set_active_record(record: Record | false): void {
    set_up.set_active_record(this, record);
  }
  /** Makes the form read-only if the view's rule says so for this record. */
  @action apply_view_states(record: Record): void {
    set_up.apply_view_states(this, record);
  }
  on_set_active_record(record: Record | false): Promise<void> {
    return set_up.load_record_fields(this, record);
  }
  @action new_record(values: RecordValues): Record {
    return set_up.new_record(this, values);
  }
  @action extend_fields(fields: readonly Field[]): void {
    // The new fields go behind the existing ones. The lookups by name and id below return the
    // first match, so an added field with a name already in use doesn't hide the earlier one.
    hooks.set_fields(this, [...this.fields, ...fields]);
  }
  @action reset_fields(): void {
    // Assigns a new array instead of emptying the old one, so code that still holds the old array
    // keeps its fields.
    this.fields = [];
  }
  @action set_actions_map(map: ActionsMap): void {
    this.actions_map = map;
  }
  get_record_by_index(index: number): Record | undefined {
    return this.data.get_record_by_index(index);
  }
  get_record_by_id(id: number): Record | undefined {
    return this.data.get_record_by_id(id);
  }
  get_field_by_name(name: string): Field | undefined {
    return this.fields.find(field => field.name === name);
  }
  get_field_by_id(id: number | string): Field | undefined {
    // Ids may arrive as numbers or as text, so the comparison is left to `same_id` instead of
    // using ===.
    return this.fields.find(field => same_id(field.id, id));
  }
  get_field_by_original_name(name: string): Field | undefined {
    return this.fields.find(field => field.original_name === name);
  }
  get_field_by_any_name(name: string): Field | undefined {
    // The current name wins over the original one. If one field is named 'total' and another was
    // originally called 'total', the first of these is returned, whatever their order in the list.
    return this.get_field_by_name(name) || this.get_field_by_original_name(name);
  }
  get_action_by_id(id: number | string): Action | undefined {
    return this.actions.find(({ id: other }) => same_id(other, id));
  }
  needs_server_on_change(name: string): boolean {
    // The name is put in lower case before the lookup, so 'Due_Date' is found as 'due_date'. The
    // set must therefore hold its names in lower case, or they never match.
    return this.on_change_trigger_fields.has(name.toLowerCase());
  }

  // Saving.
  has_pending_changes(): boolean {
    // Looks at drafts and the active record only. Edits in other loaded rows of a list don't count
    // here; `save_before_reload` checks those itself.
    return save.has_pending_changes(this);
  }
  save_active_record(options: SaveOptions = {}): Promise<unknown> {
    // Resolves to true without saving if there is no active record or nothing has changed. Edits
    // in embedded lists count as changes only with `with_childs`. If there is something to save
    // but no default save action, the user sees an error and the result is false.
    return save.save_active_record(this, options);
  }
  save_before_reload(): Promise<boolean> {
    // A form, or a screen with drafts, saves its active record, while a list saves all its changed
    // rows in one go. The reload goes ahead only on true, which is also the result when there is
    // nothing to save.
    return save.save_before_reload(this);
  }
  save_parent_before_action(): Promise<boolean> {
    // True means that the action may go on, also when there is no record around this screen. False
    // means that the check before saving or the save itself has failed, and the action must not
    // run.
    return save.save_parent_before_action(this);
  }

  // Reloading.
  /** Overridden by editors, which have unsaved work outside their records. */
  async discard_changes(): Promise<void> {}
  /**
   * Keeps unsaved edits. The variant that discards them is called directly in the reload module,
   * so an override of this method doesn't take part in it.
   */
  reload_data(): Promise<void> {
    return reload.reload_data(this);
  }
  catch_up(since?: number): void {
    // Loads that began at `since` or later aren't repeated: with 500, a load begun at 520 is
    // enough. Without a value the limit is infinity, so no earlier load counts as recent enough.
    reload.catch_up(this, since);
  }
  resume(): Promise<void> {
    // If the screen's own load had failed, only that load is retried, and the steps for records
    // and workflows are skipped.
    return reload.resume(this);
  }
  request_reload(): Promise<void> {
    return reload.request_reload(this);
  }
  /** `discard` also discards unsaved edits of records, for the reset of design mode. */
  reinitialize(options: { bypassFieldsCache?: boolean; discard?: boolean } = {}): Promise<void> {
    // If the definition can't be had, the screen stays as it is. If the view has changed its type,
    // the route is replaced and the screen isn't set up again.
    return reload.reinitialize(this, !!options.bypassFieldsCache, !!options.discard);
  }
  loadDefinition(view_id: ViewId = this.id): Promise<ViewDefinition | false> {
    // A result of false makes `reinitialize` stop before it has changed anything.
    return this.connection.ensureRouteDefinition(view_id, { force: true });
  }
  reload_field_childs(skip: Field | false = false): Promise<void> {
    // The promise resolves once the reads have been started, not when the rows have arrived.
    // `skip` names one field whose list isn't to be read, and a record that isn't on the server
    // yet has no lists to read.
    return reload.reload_field_childs(this, skip);
  }
  reinitialize_field_childs(): void {
    // Unlike `reload_field_childs`, this makes no exception for lists with unsaved rows or for
    // records that aren't saved yet.
    reload.reinitialize_field_childs(this);
  }
  reload_root_screen(): Promise<void> {
    return after_work.reload_root_screen(this);
  }
  reload_parent(): Promise<void> {
    return after_work.reload_parent(this);
  }
  /** Reads the screen again while the user goes on working. Overridden by lists. */
  reload_behind(since?: number): Promise<void> {
    // A form skips reading its record if such a read was requested after `since`: with 10, a
    // request at moment 12 is enough. Without a value, the moment of this call is used. Failures
    // are swallowed, because the work before the reload is done either way.
    return reload.reload_behind(this, since);
  }
  /**
   * Call this when the server has worked on the records. All screens in sight that may show it are read once, when no
   * short action is running on the records any more. With `in_place`, the rows of this screen stay where they are. `by` is
   * what was pressed, if that isn't an action on the records.
   */
  show_work(
    records: readonly Record[],
    { in_place = false, by }: { in_place?: boolean; by?: readonly Pressed[] } = {},
  ): void {
    // The caller gets no promise and can't wait for the reads.
    in_background(after_work.show_work(this, records, in_place, by));
  }
  deselect_done(records: readonly Record[]): void {
    after_work.deselect_done(this, records);
  }
  reload_parent_record(): Promise<void> {
    return after_work.read_record_around(this);
  }
  reload_after_workflow(): Promise<void> {
    return after_work.reload_after_workflow(this);
  }

  // Presentation.
  @action set_title(title?: string): void {
    // An empty or missing title leaves the current one in place, so this method can't clear it.
    if (title) this.title = title;
  }
  @action set_context(context: ScreenContext): void {
    // Merges one level deep: { a: 1, b: 2 } with { b: 3 } becomes { a: 1, b: 3 }. Keys are
    // replaced or added, but not removed.
    this.context = { ...this.context, ...context };
  }
  @action add_style(styles: StyleModifiers['styles']): void {
    // Copies both levels, so class names and the styles under other keys survive. A key that is
    // given again has its old value replaced as a whole, not merged.
    this.style_modifiers = { ...this.style_modifiers, styles: { ...this.style_modifiers.styles, ...styles } };
  }
  @action add_classname(names: StyleModifiers['classnames']): void {
    const classnames = { ...this.style_modifiers.classnames, ...names };
    this.style_modifiers = { ...this.style_modifiers, classnames };
  }
  @action set_modal_attrs({
    modal_target,
    modal_attrs,
  }: {
    modal_target?: string;
    modal_attrs?: ModalAttributes;
  }): void {
    // Each call sets both values. Leaving one out resets it to its default instead of keeping what
    // an earlier call has set.
    this.modal_target = modal_target || 'modal';
    this.modal_attrs = modal_attrs || {};
  }
  @action set_view_layout(layout: ScreenLayout | undefined): void {
    this.view_layout = layout;
  }
  @action set_current_breakpoint(name: string): void {
    hooks.set_current_breakpoint(this, name);
  }
  @action set_master_breakpoint(name: string | false): void {
    this.master_breakpoint = name;
  }
  add_sub_screen(sub_screen: SubScreen): void {
    // Object keys are text, so the ids 7 and '7' share one place, and the later sub-screen
    // replaces the earlier.
    this.sub_screens[String(sub_screen.id)] = sub_screen;
  }
  @action set_file_handler(handler: FileHandler): void {
    this.fileHandler = handler;
  }
  @action set_add_record_button(button: AddRecordButton | false): void {
    this.add_record_button = button;
  }
  @action set_header_controls(controls?: readonly HeaderControl[] | false | null): void {
    // False, null and a missing value all become an empty array, so readers can loop over it
    // without a check.
    this.header_controls = controls || [];
  }
  @action set_field_instance(field: One2ManyField | MultiLinkField | false): void {
    // While a field is set, the screen counts as embedded: `catch_up` and `resume` leave its
    // reading to the record around it, and the form of a one2many row saves into that field's
    // list.
    this.field_instance = field;
  }
  @action set_processing(processing: boolean | string): void {
    this.processing = processing;
  }
  @action set_readonly(readonly: boolean): void {
    hooks.set_readonly(this, readonly);
  }
  @action set_lock(by: ScreenLock, is_locked: boolean): void {
    hooks.set_lock(this, by, is_locked);
  }
  get_widget(type: string, name: string, definition = false): unknown {
    return hooks.get_widget(this, type, name, definition);
  }
  get_from_cache(key: string, factory: () => unknown): Promise<unknown> {
    return hooks.get_from_cache(this, key, factory);
  }
  reset_local_cache(): void {
    this.local_cache.clear();
  }
  @action request_agent_session(uuid?: string): void {
    // Without an id nothing happens, and the prompt isn't opened either.
    if (!uuid) return;
    // Each request is a new object with its own time, so asking for the same session twice still
    // replaces the earlier request.
    this.agent_session_request = { uuid, at: Date.now() };
    this.prompt_open = true;
  }
  @action clear_agent_session_request(): void {
    this.agent_session_request = null;
  }
  @action toogle_prompt(): void {
    this.prompt_open = !this.prompt_open;
  }

  // Actions, reports and direct reads.
  loadActions(use_cache = true): Promise<unknown> {
    return loading.load_actions(this, use_cache);
  }
  loadReports(): Promise<void> {
    return loading.load_reports(this);
  }
  get_report(report_id: ViewId, records: readonly Record[] | false = false): Promise<unknown> {
    return loading.get_report(this, report_id, records);
  }
  /** Calls a method of the model on the server, and returns the records in its response. */
  run_method(method: string, records: Record | readonly Record[]): Promise<readonly Record[] | false> {
    // The cast is needed because Array.isArray doesn't rule out a readonly array for the type
    // checker in the other branch.
    return run_method(this, method, Array.isArray(records) ? records : [records as Record]);
  }
  resolve_reference_target(model?: string | null): Promise<ReferenceTarget> {
    // Doesn't reject if the server can't be reached; the result is then the target with mode
    // 'none', and the next call asks again.
    return references.resolve_reference_target(this, model);
  }
  open_record_reference(model: string, id: unknown): Promise<unknown> {
    return references.open_record_reference(this, model, id);
  }
  search_read(model: string, options: reads.ReadOptions = {}): Promise<RecordValues[]> {
    return reads.search_read(this, model, options);
  }

  // Searching.
  get_search_args(): SearchArgs {
    return search.get_search_args(this);
  }
  /** Returns the loaded rows, or false if the server refused the search. */
  do_search(state?: MaybeSearch, _unused?: unknown, options: SearchOptions = {}): Promise<unknown> {
    // The promise is kept because a reload of the surrounding record waits for it, and because its
    // presence tells `catch_up` and `resume` that the list has been searched before. A new search
    // replaces it. Callers pass the search options third, so the unused second parameter has to
    // stay.
    this.running_search = search.do_search(this, state, options);
    return this.running_search;
  }
  default_smart_filter_for(state: MaybeSearch): SmartFilter | false {
    return search.default_smart_filter_for(this, state);
  }
  @action apply_smart_filter(filter?: SmartFilter | false | null): void {
    search.apply_smart_filter(this, filter);
  }
  @action apply_tab_domain(filter?: SmartFilter | false | null): void {
    search.apply_tab_domain(this, filter);
  }
  @action quick_search(text?: string): void {
    search.quick_search(this, text);
  }
  set_limit(limit: number): unknown {
    return this.data.setLimit(limit);
  }
  @action set_ordered_column(name: string, direction: Direction): void {
    // Replaces the whole order by this one column. No search is started here, so the loaded rows
    // stay as they are.
    this.order = [[name, direction]];
    this.chosen_order = false;
  }
  set_order(name: string, direction?: Direction | false, run = true, through_url = true): Promise<void> {
    return search.set_order(this, name, direction, run, through_url);
  }
  set_group_by(names: readonly string[], run = true, through_url = true): Promise<void> {
    return search.set_group_by(this, names, run, through_url);
  }
  reorder_record(record: Record | false | undefined, placement: RecordPlacement = {}): Promise<unknown> {
    return search.reorder_record(this, record, placement);
  }
  @action disable_filters(): void {
    search.disable_filters(this);
  }

  // The panel beside the record.
  @action open_knowledge(mode?: panels.KnowledgeMode): void {
    panels.open_knowledge(this, mode);
  }
  @action toggle_knowledge(mode?: panels.KnowledgeMode): void {
    panels.toggle_knowledge(this, mode);
  }
  @action close_knowledge(): void {
    panels.close_knowledge(this);
  }
  toggle_metadata(): void {
    this.toggle_knowledge('dossier');
  }
  @action set_knowledge_expanded(expanded: boolean): void {
    this.knowledge_expanded = !!expanded;
    // Collapsing the panel also closes the record agent, while expanding it opens nothing.
    if (!expanded) this.close_knowledge_record_agent();
  }
  @action set_record_tab(tab?: string): void {
    this.record_tab = tab || 'summary';
  }
  @action open_metadata(tab?: string, options: panels.MetadataOptions = {}): void {
    panels.open_metadata(this, tab, options);
  }
  @action clear_metadata_field_filter(): void {
    // The pending creation goes together with the filter. `clear_metadata_create_pending` does the
    // reverse case, ending the creation while the filter stays.
    this.metadata_field_filter = false;
    this.metadata_create_pending = false;
  }
  @action clear_metadata_create_pending(): void {
    this.metadata_create_pending = false;
  }
  @action refresh_knowledge_docs(): void {
    // Only the counter changes here and nothing is read. Its value matters only in being different
    // from before.
    this.knowledge_docs_rev++;
  }
  @action refresh_knowledge_dossier(): void {
    this.knowledge_dossier_rev++;
  }
  load_record_timeline(): Promise<StoredRow[]> {
    return panels.load_record_timeline(this);
  }
  load_record_notes(): Promise<StoredRow[]> {
    return panels.load_record_resources(this, 'notes');
  }
  load_record_attachments(): Promise<StoredRow[]> {
    // Attachments are requested under the kind 'list', through the same loader as the notes.
    return panels.load_record_resources(this, 'list');
  }
  load_note_categories(): Promise<StoredRow[]> {
    return panels.load_note_categories(this);
  }

  // Changes of the view itself, in design mode.
  update_view_attributes(attributes: object, apply = true): Promise<unknown> {
    return design.update_view_attributes(this, attributes, apply);
  }
  @action replace_field(field: Field | undefined | false, definition: FieldDefinition) {
    return design.replace_field(this, field, definition);
  }
  @action add_field(type: string, id = -1, container_id: number | string | false = false): Field {
    return design.add_field(this, type, id, container_id);
  }
  @action place_field(field: Field, size: { w: number; h: number }): void {
    design.place_field(this, field, size);
  }
  @action remove_field(field: Field): Field {
    return design.remove_field(this, field);
  }
  @action move_field_to_container(
    field: Field | undefined,
    target: design.ContainerTarget,
  ): Field | undefined {
    return design.move_field_to_container(this, field, target);
  }
  @action reset_field(field?: Field | false, field_id: number | string | false = false): void {
    design.reset_field(this, field, field_id);
  }
  add_field_value_editor(editor: ValueEditor): void {
    // Keyed by the field's id, so a field has one editor at most, and adding another replaces it.
    // The map is copied, and the change itself goes through the action below.
    this.set_field_value_editors({ ...this.field_value_editors, [editor.field.id]: editor });
  }
  remove_field_value_editor(field: Field): void {
    // Takes the field's entry out of a copy. For a field without an editor, the copy simply has
    // the same entries.
    const { [field.id]: _, ...others } = this.field_value_editors;
    this.set_field_value_editors(others);
  }
  @action set_field_value_editors(editors: { [field_id: string]: ValueEditor }): void {
    this.field_value_editors = editors;
  }
  deleteFilter(filter_ids: readonly number[]): void {
    const question = 'Are you sure you want to delete this filter ?';
    // The deletion is handed over as a callback and doesn't run in this method itself. It goes
    // through the screen's method, so that an override is respected.
    design.confirm_deletion(this, question, () => this._delete_filter(filter_ids));
  }
  _delete_filter(filter_ids: readonly number[]): Promise<void> {
    return design.delete_filter(this, filter_ids);
  }
  deleteSmartFilter(filter_ids: readonly number[]): void {
    const question = 'Are you sure you want to delete this smart filter ?';
    design.confirm_deletion(this, question, () => this._delete_smart_filter(filter_ids));
  }
  _delete_smart_filter(filter_ids: readonly number[]): Promise<void> {
    return design.delete_smart_filter(this, filter_ids);
  }
  @action swap_smart_filters(from: number, to: number): void {
    design.swap_smart_filters(this, from, to);
  }
  queue_smart_filter_order(): void {
    design.queue_smart_filter_order(this);
  }
  save_smart_filter_order(orders: { [filter_id: string]: number }): Promise<boolean> {
    return design.save_smart_filter_order(this, orders);
  }

  // Moving between the views of a group, and between records.
  @action create_view_group_actions(): void {
    view_group.create_view_group_actions(this);
  }
  open_in_view(view_id: ViewId, records: readonly Record[] = []): Promise<unknown> {
    return view_group.open_in_view(this, view_id, records);
  }
  open_record(record?: Record | false): Promise<unknown> {
    return view_group.open_record(this, record);
  }
  switch_to_view(view_id: ViewId): Promise<unknown> {
    // Takes the current records along, whereas `create_in_view` passes an empty list.
    return this.open_in_view(view_id, this.current_records);
  }
  create_in_view(view_id: ViewId): Promise<unknown> {
    return this.open_in_view(view_id, []);
  }
  open_new_in_view(view_id: ViewId): Promise<unknown> {
    return view_group.open_new_in_view(this, view_id);
  }
  /**
   * The result isn't always a promise, so callers must allow for false and undefined.
   */
  back_to_list(): Promise<unknown> | false | undefined {
    return view_group.back_to_list(this);
  }
  go_back() {
    return this.back_to_list();
  }
  request_flip(direction: FlipDirection): void {
    view_group.request_flip(this, direction);
  }
  _do_flip(session: FlipSession, direction: FlipDirection): Promise<void> {
    return view_group.do_flip(this, session, direction);
  }
  _modal_action(view_id: ViewId): Action {
    // The action is returned, not run. `openReferenceModal` runs it with a domain that narrows it
    // to one record.
    return view_group.modal_action(this, view_id);
  }
  _as_modal(opening: Action): Action {
    return view_group.as_modal(this, opening);
  }
  _switch_action(view_id: ViewId): Action | undefined {
    return view_group.switch_action(this, view_id);
  }
  _member(view_id: ViewId): ViewGroupMember | null {
    return view_group.member(this, view_id);
  }
  _resolve_dynamic_open_domain(record?: Record | false): Domain {
    return view_group.resolve_dynamic_open_domain(this, record);
  }
  set_scroll_state(state: object | undefined): void {
    this.scroll_state = state;
  }
  set_pending_scroll_restore(state: object | false): void {
    this.pending_scroll_restore = state;
  }
  consume_pending_scroll_restore(): object | false {
    // Reading the state also resets it to false, so each stored state is handed out once. A second
    // call returns false until a new state has been set.
    const state = this.pending_scroll_restore;
    this.pending_scroll_restore = false;
    return state;
  }
}
