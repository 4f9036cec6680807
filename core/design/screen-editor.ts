/*
 * Keeps the state of design mode for a screen and passes the work on fields, filters, actions and
 * views to functions of the sibling modules. An edit enters through `add_pending_change`, which
 * stores it in the topmost editor and shows the Save button. `save_pending_changes` has `save_all`
 * check the changes, then save fields before layouts; a change leaves the map once its save
 * succeeds, and the button goes with the last one. Shared state is forwarded to any `main_editor`,
 * but settings, the shown breakpoint and the field in edition only from a part of a screen.
 */
import { action, computed, observable, observableRef } from 'mobx';
import type { Field } from '../fields/field/field';
import type { Attributes, FieldId, Style } from '../fields/types';
import type { Record } from '../records/record/record';
import { ui_defaults } from '../screens/layout';
import type { Screen } from '../screens/screen/screen';
import type { ViewDefinition, ViewId, ViewPermissions } from '../screens/types';
import { latest_only } from '../session/requests/latest';
import * as actions from './action-edition';
import * as computed_views from './computed-view-link';
import * as contract_fields from './contract-field';
import * as design_mode from './design-mode';
import { type DesignedScreen, is_part, main_of } from './edited-screen';
import * as options from './edition-options';
import type { EditorConfig, ToolbarAction, ViewWizard } from './editor-config';
import * as elements from './element-edition';
import * as fields from './field-edition';
import * as filters from './filter-edition';
import * as pending from './pending-changes';
import * as reloads from './reloads';
import * as unsaved from './unsaved';
import * as views from './view-edition';

/**
 * Except for 'default', which means full width, each `value` is looked up among the breakpoints of
 * the grid layout to get a width.
 */
export const EDITOR_BREAKPOINTS = [
  { value: 'default', label: 'Desktop' },
  { value: 'mobile', label: 'Mobile' },
];

/**
 * `solve_draft_operations` passes `value` to `callback`, so the callback works with what was
 * stored here, not with a value read later.
 */
interface DraftOperation {
  callback: (value: unknown) => unknown;
  value: unknown;
}

/** Settings that a screen or its host can change. */
interface Choices {
  /** The panel that the left toolbar shows in design mode. */
  default_left_toolbar?: string | false;
  /** The key of the view definition that edits fields. */
  default_element_view?: string;
  /** The name of the editor's method that opens an element, for screens with something else than fields. */
  element_editor?: string | false;
}

/**
 * The design mode of one screen. Parts of a screen and lists in its fields have editors of their own. These forward to
 * the screen's editor (`main_editor`), so that all share one switch, the pending changes and the count of new ids.
 */
export class ScreenEditor {
  static readonly script_members = ['openReportElementScreen'];

  /** Empty if the session has no editor configuration. */
  @observableRef accessor config: Partial<EditorConfig>;
  @observableRef accessor permissions: ViewPermissions;
  /**
   * False for the editor that holds the shared state. Calls climb from one main editor to the
   * next, so the chain must end and never form a circle.
   */
  @observableRef accessor main_editor: ScreenEditor | false;
  /**
   * Counts only in an editor without a main editor. Read `design_mode` instead, which asks the
   * right one.
   */
  @observable accessor design_mode_ = false;
  @observable private accessor own_breakpoint = 'default';
  @observable accessor selected_breakpoint = 'default';
  /**
   * Only the reference is observed. Replace the map to change it, because observers don't notice a
   * change made inside it.
   */
  @observableRef accessor draft_operations: ReadonlyMap<string, DraftOperation> = new Map();
  /**
   * False means none. Compare with false instead of testing for truth, since an id may be any
   * number, and those of new fields are negative.
   */
  @observable accessor field_in_edition: number | string | false = false;
  /**
   * Adding, replacing or removing a button notifies observers. Changing a property of a stored
   * button doesn't, because the map is not deep.
   */
  readonly edition_buttons = observable.map<string, options.EditionButton>(undefined, { deep: false });
  /**
   * Keyed by `change_id`. It is filled only in the editor without a main editor, and it isn't
   * observable: the interface learns of changes through the Save button.
   */
  readonly pending_changes = new Map<string, pending.PendingChange>();
  /**
   * Counts down from -1. Other code takes a negative id as the sign of an unsaved field, so this
   * must stay below zero.
   */
  next_field_id = -1;
  /** The tool that shows the designed screen inside itself, if any. */
  left_toolbar_host: string | null = null;
  /** The view whose actions the "actions" panel lists. */
  _actions_view_id: ViewId | undefined;
  /** Ids of the actions in the server's last list. */
  known_actions: ViewId[] = [];
  readonly action_lists = latest_only();
  /**
   * The save that was started or queued last. `is_whole` is true if it was asked for without ids
   * and so covers all changes.
   */
  private running_save: { work: Promise<void>; is_whole: boolean } | undefined;
  /**
   * A key that is present here counts even if its value is false, so `chosen` tests with `in`.
   */
  private readonly own: Choices = {};

  constructor(
    config: Partial<EditorConfig>,
    readonly screen: DesignedScreen,
    permissions: ViewPermissions | undefined,
    main_editor: ScreenEditor | false = false,
  ) {
    // The constructor only stores what it gets. `start` requests the definition and adds the
    // buttons.
    this.config = config;
    this.permissions = permissions || {};
    this.main_editor = main_editor;
  }
  /**
   * The buttons don't wait for the definition. If loading it fails, the error is dropped here, so
   * that it doesn't surface as an unhandled rejection.
   */
  start(): void {
    this.config.ensure_definition?.(this.default_element_view).catch(() => {});
    this.add_screen_edition_options();
  }

  get connection() {
    return this.screen.connection;
  }
  get is_subscreen(): boolean {
    return is_part(this.screen);
  }
  /** Undefined if this editor belongs to a part of a screen. */
  get whole_screen(): Screen | undefined {
    return is_part(this.screen) ? undefined : this.screen;
  }
  /** The whole screen, in which edition forms open. */
  get main_screen(): Screen {
    return main_of(this.screen);
  }
  /** The editor that holds what all editors of the screen share. */
  get registry(): ScreenEditor {
    // Climbs until an editor has no main editor. That one is its own registry.
    return this.main_editor ? this.main_editor.registry : this;
  }

  // Settings. A part of a screen uses those of the screen.
  private chosen<Name extends keyof Choices>(name: Name): Choices[Name] {
    // Looks first at what was set on this editor, then, for a part, at the main editor, and last
    // at the screen. On the screen, false or an empty string counts as not set, so the default of
    // the getter applies.
    if (name in this.own) return this.own[name];
    if (this.is_subscreen && this.main_editor) return this.main_editor.chosen(name);
    return (this.screen as Choices)[name] || undefined;
  }
  /**
   * With `??`, a false set on the editor survives: `own` holding false gives false, while no
   * setting at all gives 'fields'.
   */
  get default_left_toolbar(): string | false {
    return this.chosen('default_left_toolbar') ?? 'fields';
  }
  set default_left_toolbar(name: string | false) {
    this.own.default_left_toolbar = name;
  }
  get default_element_view(): string {
    return this.chosen('default_element_view') || 'new_field';
  }
  /**
   * Set this before `start`, which requests only the definition whose key is current at that
   * moment.
   */
  set default_element_view(key: string) {
    this.own.default_element_view = key;
  }
  get element_editor(): string | false {
    return this.chosen('element_editor') ?? false;
  }
  set element_editor(name: string | false) {
    this.own.element_editor = name;
  }

  @computed get design_mode(): boolean {
    return this.main_editor ? this.main_editor.design_mode : this.design_mode_;
  }
  get fields_permission(): boolean {
    return !!this.permissions.new_field;
  }
  get view_edition_permission(): boolean {
    return !!this.permissions.view_edition;
  }
  /**
   * A part of a screen reports no fields, because it has no `whole_screen`.
   */
  get local_changed(): Field[] {
    return this.whole_screen?.fields.filter(field => field.pending_changes) ?? [];
  }
  /**
   * Reads the flag on the fields, not the map of pending changes, and gives the same list
   * whichever editor of the screen is asked.
   */
  get changed_fields(): Field[] {
    if (this.main_editor) return this.main_editor.changed_fields;
    return [this, ...design_mode.child_editors(this)].flatMap(editor => editor.local_changed);
  }

  // Design mode
  toogle_design_mode(force = false, then?: () => unknown): boolean {
    return design_mode.toggle(this, force, then);
  }
  reset(): void {
    design_mode.reset(this);
  }
  confirm_changes(): Promise<boolean> {
    return design_mode.confirm(this);
  }
  show_default_toolbar(): void {
    this.config.set_left_toolbar?.(this.default_left_toolbar, { origin_screen: this.screen }, []);
  }
  show_form(form: Screen, buttons: ToolbarAction[]): void {
    this.config.set_left_toolbar?.('view', { screen: form, origin_screen: this.screen }, buttons);
  }

  // Breakpoints
  get available_breakpoints() {
    return EDITOR_BREAKPOINTS;
  }
  get current_selected_breakpoint() {
    return EDITOR_BREAKPOINTS.find(({ value }) => value === this.selected_breakpoint);
  }
  /** The style that narrows the screen to the selected breakpoint. */
  get selected_breakpoint_style(): Style | false {
    if (this.selected_breakpoint === 'default') return false;
    // A name without a width of its own gets that of 'mobile'. If that were 600, the screen would
    // be limited to 1000 pixels and centred by the automatic margins.
    const widths: { [name: string]: number } = ui_defaults.grid_layout_defaults.breakpoints;
    const width = widths[this.selected_breakpoint] ?? widths['mobile'];
    return { maxWidth: width + 400, marginLeft: 'auto', marginRight: 'auto' };
  }
  /** The breakpoint whose layout is shown. Parts of a screen use that of the screen. */
  get current_breakpoint(): string {
    // The editor of a list also has a main editor, but unless its screen is a part, it keeps a
    // breakpoint of its own.
    return this.is_subscreen && this.main_editor ? this.main_editor.current_breakpoint : this.own_breakpoint;
  }
  @action set_current_breakpoint(name: string): void {
    this.own_breakpoint = name;
  }
  /**
   * Sets the width shown in the designer and tells the screen. `own_breakpoint`, which
   * `current_breakpoint` reads, changes only through `set_current_breakpoint`.
   */
  @action set_selected_breakpoint(name: string): void {
    this.selected_breakpoint = name;
    this.screen.set_current_breakpoint(name);
  }

  // Pending changes
  add_pending_change(
    object: pending.ChangeOwner,
    method_name: string,
    args: object = {},
    validate: string | false = false,
    view_change = false,
  ): void {
    if (this.main_editor) {
      this.main_editor.add_pending_change(object, method_name, args, validate, view_change);
      return;
    }
    // The id joins kind, object id and method. With the kind 'field', id 12 and method 'save' it
    // is 'field12save', so a second edit of the same field replaces the first instead of adding an
    // entry.
    const id = this.get_change_id(object, method_name);
    // This must be a new object each time. When a save ends, it removes its change only if the map
    // still holds the same object, so an edit made during the save stays pending.
    this.pending_changes.set(id, { object, method_name, args, id, validate, view_change });
    // The fixed id keeps this to one button, however many changes there are. The arrow function
    // drops any arguments of the click, which would otherwise be taken for a list of ids.
    this.add_edition_button('save_changes', 'Save', () => this.save_pending_changes());
  }
  get_change_id(object: pending.ChangeOwner, method_name: string): string {
    return pending.change_id(object, method_name);
  }
  get_pending_change(object: pending.ChangeOwner, method_name: string): pending.PendingChange | undefined {
    return this.registry.pending_changes.get(this.get_change_id(object, method_name));
  }
  /**
   * Asking for the count afterwards is what removes the Save button when this was the last change.
   */
  remove_pending_change(id: string): void {
    this.registry.pending_changes.delete(id);
    this.registry.has_pending_changes();
  }
  /** Returns the number of pending changes. */
  has_pending_changes(): number {
    // Counts the map of this editor, which stays empty if there is a main editor. Ask the
    // `registry` for the shared count.
    const { size } = this.pending_changes;
    if (!size) this.remove_edition_button('save_changes');
    return size;
  }
  /**
   * Discards the changes without saving them. The `pending_changes` flags on the fields are not
   * reset here.
   */
  clear_pending_changes(): void {
    this.pending_changes.clear();
    this.remove_edition_button('save_changes');
  }
  /**
   * An unknown id and a change without a check count as valid. Otherwise the check must return
   * exactly true; another truthy value blocks the save.
   */
  validate_pending_change(id: string): Promise<boolean> {
    return pending.validate(this, id);
  }
  /** Stops at the first change that can't be saved. Its check has opened its form. */
  async validate_pending_changes(ids: readonly string[] = []): Promise<boolean> {
    // The checks run one after another, and an empty list is valid.
    for (const id of ids) if (!(await this.validate_pending_change(id))) return false;
    return true;
  }
  /**
   * Resolves to undefined for an unknown id, to false if the check fails, and otherwise to the
   * result of the object's method. With `remove`, the change is dropped only if that result is
   * truthy.
   */
  save_pending_change(id: string, remove = false, validated = false): Promise<unknown> {
    return pending.save(this.registry, id, remove, validated);
  }
  /** Runs one save at a time. A call during a save of all changes shares its promise. */
  save_pending_changes(ids: readonly string[] = []): Promise<void> {
    if (this.main_editor) return this.main_editor.save_pending_changes(ids);
    const running = this.running_save;
    if (running?.is_whole) return running.work;
    const start = () => pending.save_all(this, ids);
    // A save of some changes may be running. The new one waits for it and starts even if it
    // failed. For example, if Save is clicked while two layouts are being saved, the whole save is
    // queued, and a third call shares that queued save.
    const work = (running ? running.work.then(start, start) : start()).finally(() => {
      // A queued save may have taken this place already. Clearing it unasked would let another
      // save start beside it.
      if (this.running_save?.work === work) this.running_save = undefined;
    });
    this.running_save = { work, is_whole: !ids.length };
    return work;
  }
  /** Saves pending layouts after a new field got its id. A save of all changes does that itself. */
  async save_view_pending_changes(): Promise<void> {
    const { registry } = this;
    // A field's save that waited here for the whole save, which itself waits for that field, would
    // never end.
    if (registry.running_save?.is_whole) return;
    const changes = [...registry.pending_changes.values()].filter(({ view_change }) => view_change);
    // The test is needed because an empty list of ids means all changes to `save_pending_changes`.
    if (changes.length) await registry.save_pending_changes(changes.map(({ id }) => id));
  }
  /** Puts fields with unsaved changes back after the screen has loaded its fields again. */
  put_back_fields(former: readonly Field[]): void {
    unsaved.put_back_fields(this, this.main_screen, former);
  }
  get changed_layout() {
    return unsaved.changed_layout(this, this.screen);
  }
  /**
   * `saved` must already have its layout screen, whose fields are searched. If section -3 was
   * saved as 57, fields with the parent -3 get the parent 57.
   */
  adopt_members(former: Field, saved: Field): void {
    unsaved.adopt_members(saved.layout_screen!, former, saved);
  }
  /**
   * Both objects stand for one field, so with the same kind and id the new pending change replaces
   * the former one, and the save then runs on the new object.
   */
  hand_over(former: Field, field: Field): void {
    unsaved.hand_over(this, former, field);
  }

  // Buttons and options
  @action add_edition_button(
    id: string,
    name: string,
    callback: options.EditionButton['callback'],
    position: 'left' | 'right' = 'left',
  ): void {
    // Adding a known id again replaces its button, so callers needn't check first.
    this.edition_buttons.set(id, { id, name, callback, position });
  }
  @action remove_edition_button(id: string): void {
    this.edition_buttons.delete(id);
  }
  @computed get left_edition_buttons(): options.EditionButton[] {
    return [...this.edition_buttons.values()].filter(({ position }) => position === 'left');
  }
  @computed get right_edition_buttons(): options.EditionButton[] {
    return [...this.edition_buttons.values()].filter(({ position }) => position === 'right');
  }
  add_screen_edition_options(): void {
    options.add_buttons(this);
  }
  add_list_edition_options(): void {
    options.add_list_buttons(this);
  }
  add_board_edition_options(): void {
    options.add_board_buttons(this);
  }
  get edition_options(): options.EditionOption[] {
    return options.edition_options(this);
  }
  get available_wizards(): ViewWizard[] {
    return views.wizards(this, false);
  }
  get available_view_edition_wizards(): ViewWizard[] {
    return views.wizards(this, true);
  }

  // The field whose form is open
  @action set_field_in_edition(field: Pick<Field, 'id' | 'set_in_editor'> | false = false): void {
    if (this.is_subscreen && this.main_editor) {
      this.main_editor.set_field_in_edition(field);
      return;
    }
    // Must come before the assignment, because the former field is found by the id still stored in
    // `field_in_edition`.
    this.remove_all_fields_in_edition();
    this.field_in_edition = field ? field.id : false;
    if (field) field.set_in_editor(true);
  }
  remove_field_in_edition(): void {
    if (this.is_subscreen && this.main_editor) {
      this.main_editor.remove_field_in_edition();
      return;
    }
    const id = this.field_in_edition;
    // Clears only the flag on the field; `field_in_edition` keeps its id. The field may have left
    // the screen since, hence the optional call.
    if (id !== false) this.screen.get_field_by_id(id)?.set_in_editor(false);
  }
  remove_all_fields_in_edition(): void {
    if (this.main_editor) {
      this.main_editor.remove_all_fields_in_edition();
      return;
    }
    // Goes through the whole screen, so that opening a field in a list also unmarks one marked
    // outside it. Unmarking the same field twice does no harm.
    for (const editor of [this, ...design_mode.child_editors(this)]) editor.remove_field_in_edition();
  }

  // Work of child screens that waits until the layout is saved
  get_draft_operation(key: string): DraftOperation | false {
    return this.draft_operations.get(key) ?? false;
  }
  /**
   * An operation with the same key replaces the former one. The copy gives observers a new
   * reference to notice.
   */
  @action add_draft_operation(key: string, operation: DraftOperation): void {
    this.draft_operations = new Map(this.draft_operations).set(key, operation);
  }
  @action remove_draft_operation(key: string): void {
    this.draft_operations = new Map([...this.draft_operations].filter(([name]) => name !== key));
  }
  solve_draft_operations(): void {
    // Results are not awaited, and an operation stays until `remove_draft_operation` is called. A
    // callback may do that itself: the loop continues on the old map, since removal makes a new
    // one.
    for (const { callback, value } of this.draft_operations.values()) callback(value);
  }
  solve_childs_draft_operations(): void {
    for (const editor of design_mode.child_editors(this)) editor.solve_draft_operations();
  }

  getNextFieldId(): number {
    // Returns the number before counting down: -1, then -2. One counter for all editors of the
    // screen keeps the ids of new fields distinct.
    return this.main_editor ? this.main_editor.getNextFieldId() : this.next_field_id--;
  }
  editable_field(): boolean {
    const { config } = this;
    // Besides an editable view, this needs a form to edit fields with: the contract forms or the
    // 'new_field' definition. With an empty configuration the answer is false.
    return (
      !!this.screen.editable_view && !!(config.field_contract_enabled || config.get_definition?.('new_field'))
    );
  }
  editable_widget(): boolean {
    return !!this.screen.editable_view && !!this.config.get_definition?.('board_widget_edit_form');
  }

  // Reloading
  reloadScreen(
    records: readonly Record[],
    form: Screen,
    target: Screen,
    given: { reload_fields?: boolean } = {},
  ) {
    // The result tells whether the save succeeded, not whether the target was reloaded, which
    // happens in both cases.
    return reloads.save_and_reload(records, form, target, given.reload_fields ?? false);
  }
  executeAndReload(record: Record, form: Screen): Promise<boolean> {
    return reloads.save_and_reload_fields(record, form, this.main_screen);
  }
  async reloadRoutes(): Promise<void> {
    await this.connection.loadRoutes();
  }

  // Fields
  add_field(type: string, attributes: Attributes = {}): Field | false {
    return fields.add_field(this, type, attributes);
  }
  edit_field(field: Field, attributes: Attributes = {}): Field | contract_fields.FieldForm {
    return fields.edit_field(this, field, attributes);
  }
  openFieldScreen(
    given: fields.OpenFieldOptions = {},
  ): contract_fields.FieldForm | elements.ElementForm | undefined {
    return fields.open_field(this, given);
  }
  map_to_fields(form: Screen, attributes: Attributes, prefix = ''): Attributes {
    return fields.map_to_fields(form, attributes, prefix);
  }
  buildContractFieldScreen(given: contract_fields.ContractFieldOptions): contract_fields.FieldForm {
    return contract_fields.build(this, given);
  }
  openContractFieldScreen(
    given: contract_fields.ContractFieldOptions & { field_id?: FieldId | false | null },
  ): contract_fields.FieldForm | undefined {
    return contract_fields.open(this, given);
  }
  saveContractField(field: Field): Promise<boolean> {
    return contract_fields.save(this, field);
  }
  is_contract_form(form: Screen | false): boolean {
    return contract_fields.is_contract_form(form);
  }

  // Filters
  openFilterScreen(filter_id: filters.FilterId = null): Screen | undefined {
    return filters.open_filter(this, filter_id);
  }
  openSmartFilterScreen(filter_id: filters.FilterId = null, event?: filters.ButtonClick): void {
    filters.open_smart_filter(this, filter_id, event);
  }
  openContractFilterScreen(filter_id: filters.FilterId = null): Screen | undefined {
    return filters.open_contract_filter(this, filter_id);
  }
  saveContractFilter(form: Screen, view_id: ViewId): Promise<boolean> {
    return filters.save_contract_filter(this, form, view_id);
  }

  // Actions
  openActionsScreen(): void {
    actions.open_actions(this);
  }
  openContractActionsList(): Promise<void> {
    return actions.open_list(this);
  }
  _fetchActionsData(view_id: ViewId): Promise<actions.ActionRow[]> {
    return actions.fetch_actions(this, view_id);
  }
  _renderActionsCards(rows: actions.ActionRow[]): void {
    actions.show_cards(this, rows);
  }
  refreshActionsCards(): Promise<void> {
    return actions.refresh(this);
  }
  _confirmDeleteAction(row: actions.ActionRow): void {
    actions.confirm_deletion(this, row);
  }
  _deleteAction(id: ViewId): Promise<void> {
    return actions.delete_action(this, id);
  }
  buildContractActionScreen(given: actions.ActionOptions = {}): actions.ActionForm {
    return actions.build(this, given);
  }
  openContractActionScreen(given: actions.ActionOptions = {}): actions.ActionForm | undefined {
    return actions.open(this, given);
  }
  saveContractAction(form: Screen, record_id: number | false): Promise<boolean> {
    return actions.save(this, form, record_id);
  }
  /** The view that is being designed. */
  get _editedViewId(): ViewId {
    // A part may have no view of its own; then the view of the whole screen counts, and the
    // screen's own id is the last resort.
    return this.screen.view?.id ?? this.main_screen.view?.id ?? this.screen.id;
  }
  get _actionsTypeLabels(): { [type: string]: string } {
    return actions.type_labels(this);
  }

  // Views, wizards, tiles and elements of reports
  openViewScreen(
    definition: string | ViewDefinition = 'view_edition',
    record_id?: ViewId | null,
  ): Screen | undefined {
    return views.open_view(this, definition, record_id);
  }
  openWizardScreen(definition: ViewDefinition): Screen | undefined {
    return views.open_wizard(this, definition);
  }
  saveAndOpenNewView(records: readonly Record[], wizard: Screen, screen: Screen): Promise<void> {
    return views.save_and_open_new_view(this, records, wizard, screen);
  }
  openBoardWidgetScreen(widget_id: ViewId | null = null): Screen | undefined {
    return views.open_widget(this, widget_id);
  }
  openReportElementScreen(given: elements.ElementOptions = {}): elements.ElementForm | undefined {
    return elements.open_element(this, given);
  }
  open_in_computed_view_editor(): boolean {
    return computed_views.open_elsewhere(this);
  }
}
