import type { AgentDefinition } from '../agents/types';
import type { Domain } from '../expr/types';
import type { Record } from '../records/record/record';
import type { Filter } from '../screens/filter';
import type { Screen } from '../screens/screen/screen';
import type { LayoutDefinition, ViewDefinition, ViewId } from '../screens/types';
import type { UploadRules } from './attachments-field';
import type { Button } from './button';
import type { Field } from './field/field';
import type { NotebookPage } from './notebook';

/** Where the server says "none" in one of these ways. */
export type Maybe<T> = T | false | null;

/**
 * The server's description of one field of a view. Every member but the first ones may be absent. Code that makes fields
 * of its own (filters, labels, forms of the designer) writes the same.
 */
export interface FieldDefinition {
  /** Below 0 for fields that the server doesn't know yet. */
  id: FieldId;
  name: string;
  type: string;
  description?: string;
  /** What the server calls the field for which this one stands. */
  original_id?: FieldId;
  original_name?: string;

  // Where it stands, and how.
  visible?: boolean;
  readonly?: boolean;
  required?: boolean;
  editable?: boolean | null;
  sequence?: number;
  colspan?: number;
  /** The container in which it lies. */
  parent_widget?: Maybe<FieldId>;
  floating_position?: string;
  mobile_available?: string;
  mobile_settings?: MobileSettings;
  /** Rules of the older kind: `{readonly: [[left, operator, right]]}`, or the JSON of it. */
  states?: Maybe<string | object>;
  invisible_if?: Condition;
  pyson_invisible_expr?: Condition;
  readonly_if?: Condition;
  required_if?: Condition;
  transition_condition?: Condition;

  // What it does.
  default_value?: unknown;
  /** A script. */
  on_change?: Maybe<string>;
  on_change_method?: Maybe<string | boolean>;
  include_in_template?: boolean;
  operation_mode_agent?: Maybe<AgentDefinition>;
  value_editor?: Maybe<string>;
  value_editor_style?: GivenStyle;
  value_edition_view?: Maybe<ViewId>;

  // How it looks.
  widget?: Maybe<string>;
  widget_context?: WidgetContext;
  prefix?: Maybe<string>;
  tooltip?: Maybe<FieldTooltip>;
  hide_label?: boolean;
  hide_value?: boolean;
  external_label?: boolean;
  content_only?: boolean;
  no_wrap?: boolean;
  style?: GivenStyle;
  predefined_style?: GivenStyle;
  label_style?: GivenStyle;
  container_style?: GivenStyle;
  conditional_style?: boolean;
  /** Names, parted by ";". */
  conditional_style_dependencies?: Maybe<string>;
  background_color?: string;
  text_color?: string;

  // In searches and tables.
  searchable?: boolean;
  char_search?: boolean;
  /** The row of a filter bar whose value the field edits. */
  filter?: Maybe<Filter>;
  filter_operators?: Maybe<string[]>;
  group_by?: boolean;
  sortable?: boolean;
  width?: number | string;
  height?: number | string;
  lazy?: boolean;
  freeze?: boolean;
  column_start?: number;
  metric_id?: Maybe<FieldId>;
  metric_key?: Maybe<string>;

  // Numbers, dates, choices.
  decimals?: Maybe<number | string>;
  min_date?: Maybe<string>;
  max_date?: Maybe<string>;
  /** A list, the JSON of one, or lines of "value:label:colour". */
  selection_options?: Maybe<SelectionOption[] | string>;

  // Relations.
  target_model?: Maybe<string>;
  target_model_string?: string;
  rec_name_field?: Maybe<string>;
  value_field?: string;
  /** Paths, parted by ";". */
  key_fields?: Maybe<string>;
  read_fields?: Maybe<string>;
  group_options?: string;
  record_style?: Maybe<string>;
  no_cache?: boolean;
  domain?: Maybe<string | Domain>;
  values_category?: Maybe<{ score_category?: ViewId }>;
  edition_view?: Maybe<ViewId>;
  selection_mode?: Maybe<string>;
  selection_view?: Maybe<ViewId>;
  display_as_view?: boolean;
  open_in_lims?: boolean;

  // Lists of rows.
  display_view?: ViewDefinition;
  display_form_view?: ViewDefinition;
  relate_field?: Maybe<FieldId>;
  o2m_mode?: Maybe<string>;
  navigation_mode?: Maybe<'inline' | 'modal'>;
  new_record_button?: Maybe<NewRecordButton>;
  record_form_action?: RecordFormAction;
  confirm_form_action?: RecordFormAction;

  // Buttons.
  action_type?: string;
  action?: FieldId;
  method?: Maybe<string>;
  workflow?: Maybe<FieldId>;
  button_variant?: string;
  /** Set by the client: runs in place of an action. */
  custom_action?: Maybe<(records: Record[], button: Button) => unknown>;

  // Computed values.
  underlying_field_type?: Maybe<string>;
  formula_field_widget?: Maybe<string>;
  formula_dependencies?: Maybe<string>;
  formula_value?: Maybe<string>;
  backend_method_name?: Maybe<string>;
  lookup_expression?: Maybe<string>;
  storage_mode?: Maybe<string>;

  // Files and fixed content.
  filename_field?: Maybe<string>;
  upload_rules?: Maybe<UploadRules>;
  display?: Maybe<string>;
  content?: Maybe<string>;

  // Containers.
  collapsible?: boolean;
  default_collapsed?: boolean;
  completion_percentage?: boolean;
  headless?: boolean;
  view_layout?: LayoutDefinition;
  pages?: Maybe<Partial<NotebookPage>[]>;

  // Only the designer reads these.
  subtype?: string;
  ai_created?: boolean;
  ai_modified?: boolean;

  [key: string]: unknown;
}

export type FieldId = number | string;
/** A PYSON expression, or what it would give. */
export type Condition = Maybe<string | boolean>;

/** Style properties with camel-case names; the views turn them into their own form. */
export interface Style {
  color?: string;
  /** In the style of a row: how single cells look. */
  _fields?: { [field_name: string]: Style };
  [property: string]: unknown;
}
/** A style, or the JSON of one. */
export type GivenStyle = Maybe<Style | string>;

export interface MobileSettings {
  visible?: boolean;
}

export interface FieldTooltip {
  /** HTML. */
  content?: string;
  template?: string;
}

/** Options of the widgets of single types. */
export interface WidgetContext {
  /** Of a relation: a path that answers its options. */
  options_endpoint?: string;
  /** Of a list: the path to the id of the view that it shows. */
  target_view_expr?: string;
  /** Of fixed content. */
  attachment_id?: number;
  [option: string]: unknown;
}

export interface NewRecordButton {
  text?: string;
  color?: string;
}

export interface RecordFormAction {
  name: string;
  modal_style?: GivenStyle;
}

/** Attributes of a field that the designer changes, by name. */
export interface Attributes {
  [name: string]: unknown;
}

/** A change of several fields as the server takes it. */
export type AttributesUpdate = {
  values: { [field_id: string]: Attributes };
  /** Of columns that stand for metrics. */
  metrics?: { [metric_id: string]: Attributes };
  order_change?: boolean;
};

/** The three flags that decide how a field stands on one record. */
export interface FieldState {
  invisible: boolean;
  readonly: boolean;
  required: boolean;
}

export interface SelectionOption<Value = string | number | boolean | null> {
  value: Value;
  label: string;
  color?: string;
}

/** The record at the other end of a link, as far as the server describes it. */
export interface RelatedRow {
  id?: FieldId;
  rec_name?: string;
  style?: GivenStyle;
  color?: string;
  [name: string]: unknown;
}

/** One selectable target of a relation. `data` is the row as the server sent it. */
export interface RelationOption extends Omit<RelatedRow, 'id'> {
  id: FieldId | null;
  rec_name: string;
  style?: Style;
  data?: RelatedRow;
}

export interface ContextMenuOption {
  label: string;
  icon?: { name: string; size?: number };
  action?: () => unknown;
  disabled?: boolean;
  /** Why it is disabled. */
  title?: string;
  children?: ContextMenuOption[];
  style?: Style;
  label_classname?: string;
  classname?: string;
}

/** A file that the user picked. `data` is a base64 data URL. */
export interface PickedFile {
  name: string;
  type: string;
  data: string;
  size: number;
}

/** Tells the record panels and captures which field a comment or attachment belongs to. */
export interface MetadataScope {
  id: FieldId;
  name: string;
  label: string;
}

export interface UploadOptions {
  /** Absent: images only. An empty value: every type. */
  allowed_types?: string[] | false | null;
  /** "caller": who adds the file says itself that no answer came. */
  if_lost?: 'caller';
}

export interface ValueEditorOptions {
  /** What the host draws, and where. */
  component?: unknown;
  position?: unknown;
  custom_style?: Style;
  record?: Record | false;
  strict_set_values?: boolean;
  anchor_screen?: Screen | false;
  add_ok_button?: boolean;
  add_close_button?: boolean;
}

/** An editor that floats over the screen, as the host draws it. */
export interface ValueEditor extends ValueEditorOptions {
  field: Field;
}
