import { action, computed, observable, observableRef } from 'mobx';
import type { FieldAgentManager } from '../../agents/field-manager';
import type { AgentDefinition } from '../../agents/types';
import type { OpenFieldOptions } from '../../design/field-edition';
import { shows_value, type_of } from '../../expr/field-types';
import { own } from '../../records/by-name';
import type { NewCalculatedValue } from '../../records/holders/calculated-value';
import type { Record } from '../../records/record/record';
import type { Filter } from '../../screens/filter';
import type { Screen } from '../../screens/screen/screen';
import type { Locale } from '../../session/language/locale';
import * as filters from '../filter-operators';
import type {
  Attributes,
  AttributesUpdate,
  Condition,
  ContextMenuOption,
  FieldDefinition,
  FieldId,
  FieldState,
  FieldTooltip,
  GivenStyle,
  Maybe,
  MetadataScope,
  MobileSettings,
  PickedFile,
  Style,
  UploadOptions,
  ValueEditorOptions,
  WidgetContext,
} from '../types';
import * as change from './change';
import * as resources from './comments-and-attachments';
import * as context_menu from './context-menu';
import * as design from './design';
import * as editing from './editing';
import * as labels from './labels';
import * as state from './state';

/** Short name for members that have the same type as in the definition. */
type Given = FieldDefinition;
/** An on-change script. For an embedded list, both `value` and `record` are its rows. */
export type ChangeScript = ((
  change: {
    value: unknown;
    record: Record | readonly Record[] | undefined;
  },
  /** Position of the user's edit. The script must not overwrite anything typed later. */
  edit?: number,
) => unknown) & {
  /** Resolves when the script engine is loaded. */
  ready?(): Promise<void>;
};

/** The focused field of each screen. */
const focused_fields = new WeakMap<Screen, Field>();

const containers = ['button', 'divider', 'group', 'notebook'];

/**
 * A field of a screen. It stores no values itself: its methods read and write those of any record on the screen.
 * Create fields with `createField`, which also calls `start`.
 */
export class Field {
  static readonly script_members = 'all';

  /** The screen that contains this field. */
  readonly layout_screen: Screen | undefined;
  /** The server's definition. Never modify it. */
  readonly attributes: FieldDefinition;

  id: FieldId;
  original_id: FieldId;
  name: string;
  original_name: string;
  type: string;
  editable: Given['editable'];
  states: Given['states'];
  pyson_invisible_expr: Condition;
  pyson_readonly_expr: Condition;
  pyson_required_expr: Condition;
  transition_condition: Condition;
  on_change: ChangeScript | false = false;
  on_change_method: Given['on_change_method'];
  parent_widget_id: Given['parent_widget'];
  hide_value: Given['hide_value'];
  prefix: Given['prefix'];
  tooltip: Maybe<FieldTooltip>;
  custom_style: Style | '' | false = false;
  predefined_style: Style | '' | false = false;
  conditional_style: Given['conditional_style'];
  conditional_style_dependencies: string[];
  widget: Given['widget'];
  widget_context: WidgetContext;
  mobile_available: Given['mobile_available'];
  floating_position: Given['floating_position'];
  value_editor: Given['value_editor'];
  value_edition_view: Given['value_edition_view'];
  default_value_editor_style: Style;
  default_value: unknown;
  include_in_template: Given['include_in_template'];
  searchable: Given['searchable'];
  char_search: Given['char_search'];
  filter: Filter | false;
  filter_operators: Given['filter_operators'];
  operation_mode_agent: AgentDefinition | false;
  metric_id: FieldId | false;
  metric_key: string | false;
  group_by: Given['group_by'];
  sortable: Given['sortable'];
  width: Given['width'];
  height: Given['height'];
  background_color: Given['background_color'];
  text_color: Given['text_color'];
  lazy: Given['lazy'];
  column_start: Given['column_start'];
  freeze: boolean;

  focusable: boolean;
  default_height = 1;
  default_width = 2;
  /** Width of the label field. Only the host's named widgets set it. */
  external_label_colspan: number | undefined = undefined;
  /** For computed fields: the ordinary field that displays the value. */
  field_widget: Field | undefined = undefined;
  /** Names of the fields that a computed value depends on. */
  formula_dependencies: string[] = [];
  edition_record: Record | false = false;
  edition_screen: Screen | false = false;
  hide_value_editor = false;
  attributes_save_function: ((body: AttributesUpdate) => unknown) | false = false;
  /**
   * If set, called after a save instead of replacing the field on the screen. `saved` is a record or a definition,
   * depending on the edition form.
   */
  on_field_saved: ((field: Field, saved: Record | FieldDefinition) => unknown) | false = false;
  ai_created = false;
  ai_modified = false;

  /** Id of the record whose widget has the focus. */
  @observable accessor in_edition: number | false | undefined = false;
  @observable accessor colspan = 4;
  @observable accessor sequence: number | undefined;
  @observable accessor default_visible: boolean | undefined;
  @observable accessor readonly: boolean | undefined;
  @observable accessor required: boolean | undefined;
  @observable accessor focused = false;
  @observable accessor description: string;
  @observable accessor hide_label: boolean | undefined;
  @observable accessor content_only: boolean | undefined;
  @observable accessor no_wrap: boolean | undefined;
  @observable accessor external_label: boolean | undefined;
  @observable accessor pending_changes = false;
  @observable accessor in_editor = false;
  @observable accessor dragging = false;
  @observableRef accessor style: Style | '' | false = false;
  @observableRef accessor label_style: Style | '' = {};
  @observableRef accessor container_style: Style | '' = {};
  @observableRef accessor mobile_settings: MobileSettings;

  constructor(definition: FieldDefinition, screen?: Screen) {
    const d = definition;
    this.layout_screen = screen || undefined;
    this.attributes = d;

    this.editable = 'editable' in d ? d.editable : true;
    this.colspan = d.colspan || screen?.default_columns || 4;
    this.id = d.id;
    this.original_id = d.original_id || d.id;
    this.name = d.name;
    this.original_name = d.original_name || d.name;
    this.type = d.type;
    this.description = d.description ?? '';
    this.default_visible = d.visible;
    this.readonly = d.readonly;
    this.required = d.required;
    this.states = d.states;
    this.external_label = d.external_label;
    this.hide_label = d.hide_label;
    this.hide_value = d.hide_value;
    this.prefix = d.prefix;
    this.filter = d.filter || false;
    this.filter_operators = d.filter_operators;
    this.default_value = d.default_value;
    this.searchable = d.searchable;
    this.char_search = d.char_search;
    this.metric_id = d.metric_id || false;
    this.metric_key = d.metric_key || false;
    this.group_by = d.group_by;
    this.sortable = d.sortable;
    this.width = d.width;
    this.height = d.height;
    this.background_color = d.background_color;
    this.text_color = d.text_color;
    this.lazy = d.lazy;
    this.column_start = d.column_start;
    this.freeze = d.freeze || false;
    this.mobile_available = d.mobile_available;

    if (d.style) this.custom_style = state.parse_style(d.name, d.style);
    if (d.predefined_style) this.predefined_style = state.parse_style(d.name, d.predefined_style);
    this.style = state.merged_style(this.predefined_style, this.custom_style) ?? false;
    this.label_style = state.parse_style(d.name, d.label_style);
    this.container_style = state.parse_style(d.name, d.container_style);

    this.conditional_style = d.conditional_style;
    this.conditional_style_dependencies = d.conditional_style_dependencies
      ? String(d.conditional_style_dependencies).split(';')
      : [];
    this.tooltip = d.tooltip || false;
    this.content_only = d.content_only;
    this.no_wrap = d.content_only ? true : d.no_wrap;
    this.include_in_template = d.include_in_template;
    this.sequence = d.sequence;
    this.parent_widget_id = d.parent_widget;

    this.focusable = !d.readonly;
    this.floating_position = d.floating_position;
    this.value_editor = d.value_editor;
    this.value_edition_view = d.value_edition_view;
    this.widget = d.widget;
    this.widget_context = d.widget_context || {};
    this.default_value_editor_style = editing.editor_style(d, { height: 40, width: 600 });
    this.mobile_settings = d.mobile_settings || {};
    this.operation_mode_agent = d.operation_mode_agent || false;

    this.pyson_invisible_expr = d.invisible_if || d.pyson_invisible_expr || false;
    this.pyson_readonly_expr = d.readonly_if || false;
    this.pyson_required_expr = d.required_if || false;
    this.transition_condition = d.transition_condition || false;
    this.on_change_method = d.on_change_method || false;
  }

  /** Second step of construction, for everything that needs the members of subclasses. `createField` calls it. */
  start() {
    if (this.attributes.on_change) change.compile_change_script(this, this.attributes.on_change);
    if (this.widget && this.layout_screen) {
      // Members of the host's named widget override the definition.
      const members = this.layout_screen.get_widget(this.type, this.widget, true);
      if (members) Object.assign(this, members);
    }
    if (this.external_label) this.update_label_attrs();
  }

  // Derived

  /** Identifies the type of field in design mode. Class names can't be used, because the build changes them. */
  get design_kind(): string {
    return `Field_${this.type}`;
  }

  /** The screen whose records the field works on. An embedded list returns its own screen. */
  get screen(): Screen | undefined {
    return this.layout_screen;
  }
  @computed get visible(): boolean {
    const settings = this.mobile_settings;
    if (
      this.layout_screen?.current_breakpoint === 'mobile' &&
      settings &&
      Object.hasOwn(settings, 'visible')
    ) {
      return Boolean(settings.visible);
    }
    return Boolean(this.default_visible);
  }
  get parent_widget(): Field | undefined {
    const id = this.parent_widget_id;
    return id ? this.layout_screen?.fields.find(field => field.id === id) : undefined;
  }
  /** Opens the folded sections and the notebook page around the field. Returns whether they were hiding it. */
  reveal(): boolean {
    const container = this.parent_widget;
    if (!container || container === this) return false;
    const was_hidden = container.reveal();
    return container.open_at(this) || was_hidden;
  }
  /** Containers override this to bring a member into view. Returns whether that changed anything. */
  protected open_at(_member: Field): boolean {
    return false;
  }
  get is_grouped(): boolean {
    const type = this.parent_widget?.type;
    return type === 'group' || type === 'notebook';
  }
  get locale(): Locale | undefined {
    return this.layout_screen?.connection?.locale;
  }
  get real_id(): FieldId {
    return this.original_id || this.id;
  }
  /** The field type that decides which filter widget and operators are offered. */
  get filter_type(): string {
    return this.type;
  }
  get render_as_view(): boolean {
    return this.field_widget?.render_as_view ?? false;
  }
  get selectable_in_config(): boolean {
    return !containers.includes(this.type);
  }
  get grid_cls(): string {
    const columns = this.layout_screen?.default_columns;
    return `col-span-${columns} md:col-span-${columns}`;
  }
  get default_state_attrs(): FieldState {
    return state.default_state_attrs(this);
  }
  get owns_readonly_state(): boolean {
    return state.owns_readonly_state(this);
  }
  get metadata_scope(): MetadataScope {
    return resources.metadata_scope(this);
  }

  // Values

  /** Some subclasses have several forms of a value. `_form` then asks for the bare id, or for a part of a date. */
  get_value(record: Record, _form?: unknown): unknown {
    return record.get_value(this.name);
  }
  set_value(value: unknown, record: Record): unknown {
    return record.set_value(this.name, value);
  }
  /** Converts text such as a pasted cell to a value for `set_value`. Undefined if the text is unclear. */
  read_text(_text: string, _record: Record): unknown {
    return undefined;
  }
  get_prefix_value(_record?: Record | false): Given['prefix'] {
    return this.prefix;
  }
  /** The value as display text. Links without a target return null. */
  get_string_value(record: Record, value?: unknown, _grain?: unknown): string | null {
    const shown = value || this.get_value(record);
    return this.with_prefix(record, shown ? (this.hide_value ? masked : String(shown)) : '');
  }
  /** Adds the prefix to a display text, even to an empty one. */
  protected with_prefix(record: Record | false, text: string): string {
    return `${this.get_prefix_value(record) || ''}${text}`;
  }
  /** True if the value was never read. Don't show it as empty, edit it, send it or report it as missing. */
  is_unread(record: Record): boolean {
    return shows_value(this.type) && type_of(this.type).shows !== 'rows' && record.is_unread(this.name);
  }
  has_value(record: Record): boolean {
    return Boolean(record.get_value(this.name));
  }
  /** When this returns false, the server gets null instead of the value. */
  validate(_record: Record): boolean {
    return true;
  }
  /** Tells the user why the record can't be saved with this value. */
  fault_in(_record: Record): string | undefined {
    return undefined;
  }
  /** Called after each edit of the record. Empties a link that belongs to the former value of another field. */
  async unlink_former(_record: Record): Promise<void> {}
  /** Loads data that belongs to the value, such as the name of a linked record. */
  async extend_value(_record: Record, _flag?: boolean): Promise<unknown> {
    return undefined;
  }
  @action set_edition(record: Record | false) {
    this.in_edition = record ? record.id : undefined;
  }
  /** In a filter bar: the id of the filter row for the field `name`, which is the key of its value. */
  nameInFilters(name: string): string | false {
    return (this.filter && this.filter.filter_group.get_filter_fname(name)?.id) || false;
  }
  get_agent_manager(record: Record): FieldAgentManager | false {
    return editing.get_agent_manager(this, record);
  }

  // State and styles

  get_state_attrs(record: Record, depth = 0): FieldState {
    return state.get_state_attrs(this, record, depth);
  }
  must_be_filled_in(record: Record): boolean {
    return state.must_be_filled_in(this, record);
  }
  /**
   * Whether the user must fill in or correct this required field. Stays true for a typed value until it is saved, so that
   * the field doesn't disappear while they type.
   */
  awaits_value(record: Record): boolean {
    const is_typed = record.work.edits.is_typed(this.name);
    const is_open = is_typed || !this.has_value(record) || !!own(record._errors, this.name);
    return is_open && this.must_be_filled_in(record);
  }
  eval_pyson_state(record: Record, expression: Condition): boolean | undefined {
    return state.eval_pyson_state(this, record, expression);
  }
  is_visible(record: Record): boolean {
    return !this.get_state_attrs(record).invisible;
  }
  is_locked(record: Record): boolean {
    return state.is_locked(this, record);
  }
  is_readonly(record: Record): boolean {
    return this.get_state_attrs(record).readonly;
  }
  parse_style(style: GivenStyle | undefined): Style | '' {
    return state.parse_style(this.name, style);
  }
  get_style(record: Record, _value?: unknown): Style {
    return { ...(this.style || {}), ...record.get_style(this.name) };
  }
  get_conditional_style(holder: NewCalculatedValue): Promise<unknown> {
    return state.get_conditional_style(this, holder);
  }
  @action set_merged_style() {
    this.style = state.merged_style(this.predefined_style, this.custom_style) ?? this.style;
  }
  @action set_style(style: GivenStyle | undefined, write_back = false) {
    this.custom_style = this.parse_style(style);
    this.set_merged_style();
    if (write_back) design.write_back_style(this, this.custom_style || '');
  }
  @action set_predefined_style(style: GivenStyle | undefined) {
    this.predefined_style = this.parse_style(style);
    this.set_merged_style();
  }
  @action set_container_style(style: GivenStyle | undefined) {
    this.container_style = this.parse_style(style);
  }
  @action set_label_style(style: GivenStyle | undefined) {
    this.label_style = this.parse_style(style);
  }
  set_widget_style() {
    design.set_widget_style(this);
  }

  // Label

  /** Shortens the description, because a separate label field shows all of it. */
  @action update_label_attrs() {
    if (this.external_label) this.description = `${(this.description ?? '').slice(0, 50)}...`;
  }
  /** Extra fields that the screen places before this one. */
  get_complementary_fields(): Field[] | undefined {
    return this.external_label ? [labels.label_field(this)] : undefined;
  }
  @action set_description(text: string) {
    labels.set_description(this, text);
  }
  @action set_external_label(flag: boolean) {
    this.external_label = flag;
    if (!flag) return;
    this.update_label_attrs();
    this.layout_screen?.extend_fields(this.get_complementary_fields() ?? []);
  }

  // Plain setters

  @action set_visible(flag: boolean) {
    this.default_visible = flag;
  }
  @action set_mobile_settings(settings: MobileSettings | string) {
    this.mobile_settings = editing.read_settings(settings);
  }
  @action set_readonly(flag: boolean) {
    this.readonly = flag;
    for (const holder of state.state_holders(this)) holder.set_readonly(flag);
  }
  @action set_required(flag: boolean) {
    this.required = flag;
    for (const holder of state.state_holders(this)) holder.set_required(flag);
  }
  @action set_hide_label(flag: boolean) {
    this.hide_label = flag;
  }
  @action set_content_only(flag: boolean) {
    this.content_only = flag;
  }
  @action set_no_wrap(flag: boolean) {
    this.no_wrap = flag;
  }
  @action set_focus(focused: boolean) {
    if (this.focused === focused) return;
    this.focused = focused;
    const screen = this.layout_screen;
    if (!focused || !screen) return;
    // The layout takes the focus only from its own fields, not from the rows of a filter bar.
    const former = focused_fields.get(screen);
    focused_fields.set(screen, this);
    if (former !== this) former?.set_focus(false);
    if (screen.view_layout) screen.view_layout.set_focused_element(this.original_name);
  }
  focus_next_field() {
    if (this.layout_screen?.view_layout) this.layout_screen.view_layout.focus_next_element();
  }

  // After a change

  choose(value: unknown, record: Record, told?: unknown) {
    change.choose(this, value, record, told);
  }
  custom_on_change(edit: { value: unknown; record: Record | undefined }): void {
    change.custom_on_change(this, edit);
  }
  // Context menu, comments and attachments

  open_context_menu(target: unknown, record?: Record, event: unknown = false) {
    context_menu.open_context_menu(this, target, record, event);
  }
  get_context_menu_options(record?: Record, screen?: Screen | false): ContextMenuOption[] {
    return context_menu.get_context_menu_options(this, record, screen || this.layout_screen);
  }
  copy_to_clipboard(record: Record) {
    return context_menu.copy_to_clipboard(this, record);
  }
  open_attachments(record: Record) {
    resources.open_panel(this, record, 'attachments');
  }
  open_new_attachment(record: Record) {
    resources.open_panel(this, record, 'attachments', true);
  }
  open_notes(record: Record) {
    resources.open_panel(this, record, 'comments');
  }
  open_new_note(record: Record) {
    resources.open_new_note(this, record);
  }
  open_quick_note_capture(record: Record) {
    resources.open_quick_capture(this, record, 'note');
  }
  open_quick_attachment_capture(record: Record) {
    resources.open_quick_capture(this, record, 'attachment');
  }
  add_note(
    record: Record,
    note: { body: string; label?: string | number | null },
  ): Promise<{ ok: boolean; error: unknown }> {
    return resources.add_note(this, record, note);
  }
  add_attachments(record: Record, files: PickedFile[], options: UploadOptions = {}): Promise<unknown[]> {
    return resources.add_attachments(this, record, files, options);
  }
  get_attachments_count(record: Record): number {
    return resources.resource_count(this, record, 'attachments');
  }
  get_notes_count(record: Record): number {
    return resources.resource_count(this, record, 'notes');
  }

  // Filters

  get_filter_operators(type: string | false = false): filters.FilterOperator[] {
    return filters.get_filter_operators(this, type || this.type);
  }

  // Value editors and the view designer

  add_value_editor(options: ValueEditorOptions) {
    editing.add_value_editor(this, options);
  }
  remove_value_editor() {
    this.layout_screen?.remove_field_value_editor(this);
  }
  open_edition_view(options: ValueEditorOptions): Promise<void> {
    return editing.open_edition_view(this, options);
  }
  @action set_pending_changes(flag: boolean) {
    this.pending_changes = flag;
  }
  @action set_in_editor(flag: boolean) {
    this.in_editor = flag;
  }
  @action set_dragging(flag: boolean) {
    this.dragging = flag;
  }
  update_field_attributes(attributes: Attributes, apply = true, save = true): Promise<boolean> {
    return design.update_field_attributes(this, attributes, apply, save);
  }
  set_edition_record(record: Record) {
    design.set_edition_record(this, record);
  }
  set_edition_screen(screen: Screen) {
    this.edition_screen = screen;
  }
  live_update(edition_record: Record, names: string[]) {
    design.live_update(this, edition_record, names);
  }
  validate_edition_record(): boolean {
    return design.validate_edition_record(this);
  }
  undo_changes() {
    design.undo_changes(this);
  }
  save(options: { apply_change?: boolean } = {}): Promise<boolean | undefined> {
    return design.save(this, options.apply_change ?? false);
  }
  get_edition_context_menu(): ContextMenuOption[] {
    return design.get_edition_context_menu(this);
  }
  get_container_targets(): ContextMenuOption[] {
    return design.get_container_targets(this);
  }
  _contains_field(container: Field | undefined): boolean {
    return design.contains_field(this, container);
  }
  edit_field(options: OpenFieldOptions = {}): unknown {
    return design.edit_field(this, options);
  }
  remove_from_view() {
    this.layout_screen?.remove_field(this);
  }
  delete_field(): Promise<boolean> {
    return design.delete_field(this);
  }
}

export const masked = '***********';
