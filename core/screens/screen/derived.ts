import { computed } from 'mobx';
import type { AgentDefinition } from '../../agents/types';
import { domain_to_object } from '../../expr/common/domains';
import { plain_copy } from '../../expr/common/json';
import type { Field } from '../../fields/field/field';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Action } from '../../records/action/action';
import { has_changes, is_typed_in } from '../../records/record/edits';
import { is_one2many } from '../../records/record/field-index';
import { name_or_start } from '../../records/record/name';
import type { Record } from '../../records/record/record';
import { as_loaded } from '../../records/record/replacing';
import type { RecordGroup } from '../../records/record-group';
import { known_to_server, saved_somewhere } from '../../records/record-ids';
import type { ScreenGroup } from '../../session/open-screens/screen-group';
import type { Direction, FlipSession, SearchState, SmartFilter, ViewId } from '../types';
import * as navigation from './navigation-state';
import type { Screen } from './screen';
import { ScreenState } from './state';

/** View types whose header has no reload button. */
const NOT_RELOADABLE = new Set([
  'report_editor',
  'workflow_editor',
  'code_editor',
  'agent_tool_editor',
  'scenario_editor',
  'package_editor',
  'computed_view_editor',
  'agent_session_viewer',
  'agent_plan_viewer',
  'role_editor',
  'team_config_editor',
  'flowchart',
  'html',
  'app_manager',
  'dev_workspace',
]);

/** In the browser host, the fields of a grid start with this entry, which stands for the selection column. */
export const SELECTOR = 'selector';
export const is_selector = (field: unknown) => field === SELECTOR;

/** Values that are derived from the state of a screen. Reading them must not change anything. */
export abstract class DerivedScreen extends ScreenState {
  /** Only list screens have a selection and a presentation. */
  get selected_records(): readonly Record[] | undefined {
    return undefined;
  }
  get list_type(): string | undefined {
    return undefined;
  }
  /** Only set if the user sees the records in another order than `data` has them. */
  get rows_in_order(): readonly Record[] | undefined {
    return undefined;
  }

  abstract has_pending_changes(): boolean;

  // Tree and session.
  private get user_context() {
    return this.connection.user_context || undefined;
  }
  get locale() {
    return this.user_context?.locale;
  }
  get notifications() {
    return this.connection.notifications;
  }
  get root_screen(): Screen {
    return this.parent ? this.parent.root_screen : this.self;
  }
  /** Whether this dialog is open. Undefined for other screens, because groups keep them after the user left. */
  get is_open(): boolean | undefined {
    return this.modal ? [...this.group.screens.values()].includes(this.self) : undefined;
  }
  get is_childed(): boolean {
    return !!(this.field_instance || this.context.board_widget_id);
  }
  get first_root_screen(): Screen {
    if (this.is_childed || !this.parent) return this.self;
    return this.parent.first_root_screen;
  }
  /**
   * The record that this screen belongs to. For a dialog, that is the one whose button has opened it: a press on a
   * button doesn't make a row the active record of its list.
   */
  get parent_record(): Record | false {
    const { opened_for, parent } = this;
    if (!parent) return false;
    const [record = false] = opened_for?.map(as_loaded) ?? [];
    // A form may show another object of a new record, and only that one is saved.
    const is_known = parent.single_record ? record && saved_somewhere(record.id) : opened_for;
    return is_known ? record : parent.active_record;
  }
  get parent_selected_records(): readonly Record[] {
    const selected = this.parent && this.parent.selected_records;
    return (selected && this.opened_for?.map(as_loaded)) || selected || [];
  }
  /** The record of the outermost screen that this screen belongs to. */
  get root_parent_record(): Record | false {
    const { parent } = this;
    if (parent && parent.parent) return parent.root_parent_record;
    const [selected = false] = (parent ? this.parent_selected_records : this.selected_records) ?? [];
    return (parent ? this.parent_record : this.active_record) || selected;
  }
  get current_modals(): Screen[] {
    return [...(this.modal_childs.screens?.values() ?? [])].filter(screen => screen.modal === true);
  }
  get editable_view() {
    return this.user_context?.view_editor;
  }
  get chat_enabled() {
    return this.user_context?.chat_enabled;
  }
  get ai_enabled() {
    return this.user_context?.ai_enabled;
  }

  // Fields.
  @computed get visible_fields(): Field[] {
    return this.fields.filter(field => field.visible);
  }
  @computed get currently_visible_fields(): Field[] {
    return this.active_record ? this.get_visible_fields(this.active_record) : this.visible_fields;
  }
  get_visible_fields(record: Record | false): Field[] {
    if (!record) return [];
    return this.visible_fields.filter(field => is_shown(field, record));
  }
  get grouped_visible_fields(): Field[] {
    return this.fields.filter(field => field.visible && field.is_grouped);
  }
  @computed get filterable_fields(): Field[] {
    return this.fields.filter(field => field.searchable);
  }
  get conditional_style_fields(): Field[] {
    return this.fields.filter(field => field.conditional_style);
  }
  get template_fields(): Field[] {
    return this.fields.filter(field => field.include_in_template);
  }
  get record_dependant_fields(): Field[] {
    return this.fields.filter(field => field.type === 'dynamic_one2many');
  }
  get field_names(): string[] {
    return this.fields.map(field => field.name);
  }
  get mobile_primary_fields(): Field[] {
    return this.visible_fields.filter(field => field.mobile_available === 'primary');
  }
  get mobile_secondary_fields(): Field[] {
    return this.visible_fields.filter(field => field.mobile_available === 'secondary');
  }
  get mobile_record_image_header_field(): Field | undefined {
    return this.fields.find(field => field.name === this.mobile_record_header_image);
  }
  /** Lower-case names of the fields whose change must be sent to the server. */
  get on_change_trigger_fields(): Set<string> {
    const names = new Set<string>();
    for (const field of this.fields) {
      if (field.on_change_method) names.add(field.name.toLowerCase());
      for (const name of field.formula_dependencies || []) if (name) names.add(name.toLowerCase());
    }
    return names;
  }
  get excludedFieldTypes(): string[] {
    return this.data_origin === 'standard' ? ['attachments'] : [];
  }

  // Actions, in the server's order.
  get visible_actions(): Action[] {
    return this.actions.filter(({ invisible }) => !invisible || Number(invisible) === 0);
  }
  @computed get link_actions(): Action[] {
    return this.visible_actions.filter(
      ({ type, group_action }) => (type === 'link' || type === 'sao_link') && !group_action,
    );
  }
  get report_actions(): Action[] {
    return this.visible_actions.filter(({ type }) => type === 'report');
  }
  get action_actions(): Action[] {
    return this.visible_actions.filter(({ type }) => type === 'action');
  }
  get view_group_actions(): Action[] {
    return this.visible_actions.filter(({ group_action }) => group_action === true);
  }
  get button_actions(): Action[] {
    return this.actions.filter(({ show_button }) => show_button === true);
  }
  get visible_button_actions(): Action[] {
    return this.visible_actions.filter(({ show_button }) => show_button === true);
  }
  get floating_button_actions(): Action[] {
    return this.actions.filter(({ floating_button }) => floating_button === true);
  }
  get visible_floating_button_actions(): Action[] {
    return this.visible_actions.filter(({ floating_button }) => floating_button === true);
  }
  get all_menu_actions(): Action[] {
    return this.visible_actions.filter(({ show_button }) => show_button === false);
  }
  get general_actions(): Action[] {
    return this.actions.filter(({ type }) => type === 'export_data');
  }
  get default_action(): Action | undefined {
    return this.actions.find(action => action.default === true);
  }
  get default_save_action(): Action | undefined {
    return this.actions.find(({ default_save }) => default_save === true);
  }
  get delete_action(): Action | false {
    const [first, second] = this.actions.filter(({ type }) => type === 'delete_record');
    if (second) throw new Error('Only one delete action its allowed');
    return first || false;
  }

  // State of the screen.
  @computed get initialized(): boolean {
    return !this.loadingFields && !this.data?.loadingInitialData;
  }
  get is_dirty(): boolean {
    return this.has_pending_changes() || this.loaded_records.some(has_changes);
  }
  /** Whether the screen has unsaved work outside its records. Editors override this. */
  get has_drafts(): boolean {
    return false;
  }
  /** True for a new form in which the user has not typed anything. */
  get shows_only_defaults(): boolean {
    const record = this.single_record && this.active_record;
    return !!record && !is_typed_in(record);
  }
  /** What has unsaved changes here, such as "Sale: S-0001". Empty for a form that asks a question about no record. */
  get name_of_edits(): string {
    const { active_record, data_origin, fullscreen_context: about, title } = this;
    const edited =
      this.single_record && active_record ? [active_record] : this.loaded_records.filter(has_changes);
    const names = data_origin === 'none' ? [(about && about.rec_name) || ''] : edited.map(name_or_start);
    const shown = names.length > 3 ? [...names.slice(0, 3), '...'] : names;
    return [title, shown.filter(Boolean).join(', ')].filter(Boolean).join(': ');
  }
  /** Screens inside this one that have records of their own, such as the tiles of a dashboard. */
  get tiles(): ScreenGroup | undefined {
    return undefined;
  }
  get can_reload(): boolean {
    return !this.is_childed && !NOT_RELOADABLE.has(this.type);
  }
  get available_agent(): AgentDefinition | false | undefined {
    if (!this.ai_enabled || this.is_childed || !this.agents_config) return false;
    const { edition_mode_agent, operation_mode_agent } = this.agents_config;
    return this.editor && this.editor.design_mode ? edition_mode_agent : operation_mode_agent;
  }

  // A board overrides these, because it has a group of records for each column.
  get loaded_records(): readonly Record[] {
    return this.data.records;
  }
  group_of(_record: Record): RecordGroup {
    return this.data;
  }

  // The records that a command applies to.
  get metadata_records(): Record[] {
    if (this.selected_records?.length) return this.selected_records.filter(({ id }) => known_to_server(id));
    return this.active_record && known_to_server(this.active_record.id) ? [this.active_record] : [];
  }
  get metadata_record_ids(): number[] {
    return this.metadata_records.map(({ id }) => id);
  }
  get metadata_record_names(): { [id: number]: unknown } {
    return Object.fromEntries(this.metadata_records.map(record => [record.id, record.get_value('rec_name')]));
  }
  get current_records(): readonly Record[] {
    if (this.selected_records?.length) return this.selected_records;
    return this.active_record && saved_somewhere(this.active_record.id) ? [this.active_record] : [];
  }
  get has_current_record(): boolean {
    return this.current_records.length > 0;
  }
  get dossier_target(): { view_id: ViewId; record_id: number } | null {
    const [record, second] = this.metadata_records;
    if (!record || second || !this.view?.id) return null;
    return { view_id: this.view.id, record_id: record.id };
  }
  @computed get chat_scope_unread(): boolean {
    const [record, second] = this.metadata_records;
    return !!record && !second && record.chat_unread;
  }

  // Record side panels.
  @computed get record_metadata_enabled(): boolean {
    return !!this.record_metadata && !!this.record_metadata.enabled;
  }
  get metadata_enabled(): boolean {
    return this.record_metadata_enabled;
  }
  get attachments_enabled(): boolean {
    return this.record_metadata_enabled;
  }
  get notes_enabled(): boolean {
    return this.record_metadata_enabled;
  }
  get metadata_origin_model_name(): string {
    return (this.record_metadata && this.record_metadata.log?.origin_model_name) || this.model;
  }
  @computed get default_knowledge_mode(): 'dossier' | 'docs' {
    return this.metadata_records.length ? 'dossier' : 'docs';
  }
  get right_panel_width(): number {
    if (this.knowledge_open && !this.knowledge_expanded) return 540;
    return this.chat_open ? 400 : 0;
  }

  // Search.
  @computed get search_state(): SearchState {
    const { current_search, action_params, action_id, order, group_by } = this;
    return { current_search, action_params, action_id, order, group_by };
  }
  /** A copy that callers may change. */
  get editable_search_state(): SearchState {
    return plain_copy(this.search_state);
  }
  /** Searched values by field name. Parameters of the action override those of the search. */
  get search_context(): { [name: string]: unknown } {
    return domain_to_object([...this.current_search, ...this.action_params]);
  }
  /**
   * Whether a link has narrowed the list to the records of another one, such as "Sales of Almeida Bakery", and the user
   * may remove that. A dialog is about these records alone.
   */
  get is_linked(): boolean {
    return this.action_params.length > 0 && !this.is_childed && !this.modal;
  }
  @computed get ordered_column(): { name: string | false; order: Direction | false } {
    const [[name, order] = [false, false] as const] = this.chosen_order || this.order;
    return { name, order };
  }
  @computed get tab_domains(): SmartFilter[] {
    return this.field_instance ? [] : this.smart_filters.filter(({ tab_domain }) => tab_domain);
  }
  get show_free_text_search(): boolean {
    return this.free_text_search !== false && !this.field_instance;
  }
  get can_reorder_records(): boolean {
    return (
      this.data_origin !== 'model_mixin' &&
      this.sequence_ordered &&
      !this.readonly &&
      !this.ordered_column.name
    );
  }

  // Navigation in a view group.
  get linked_navigation(): boolean {
    return !!(this.view_group_info && this.view_group_info.linked_navigation);
  }
  get navigation_mode(): 'modal' | 'inline' {
    if (this.force_modal_navigation) return 'modal';
    return (this.view_group_info && this.view_group_info.navigation_mode) || 'inline';
  }
  get default_open_view_id(): ViewId | undefined | false {
    return this.view_group_info && this.view_group_info.default_open_view;
  }
  get default_new_view_id(): ViewId | undefined | false {
    return this.view_group_info && this.view_group_info.default_new_view;
  }
  get default_open_view_field(): string | undefined | false {
    return this.view_group_info && this.view_group_info.default_open_view_field;
  }
  get uses_template_picker(): boolean {
    return !!this.view_group_info && this.view_group_info.new_mode === 'template_picker';
  }
  get can_open_record(): boolean {
    return !!(
      this.default_open_view_id ||
      this._dynamic_open_action ||
      this.default_action ||
      this.line_form_field
    );
  }
  /** For a list of lines: the field that opens a line in its form. */
  get line_form_field(): One2ManyField | false {
    const field = this.field_instance;
    return !!field && is_one2many(field) && !!field.view_form && field;
  }
  get back_view_id(): ViewId | false {
    return navigation.back_view_id(this.self);
  }
  get flip_session(): FlipSession | false {
    return navigation.flip_session(this.self);
  }
}

/** The entry of the selection column is not a field. */
function is_shown(field: Field, record: Record): boolean {
  return is_selector(field) || field.is_visible(record);
}
