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

/** A value that the server may also send as false or null. */
export type Maybe<T> = T | false | null;

/**
 * The server's description of one field of a view. Only the first few members are always present. Filters, labels
 * and designer forms build definitions of their own in the same format.
 */
export interface FieldDefinition {
  /** Negative for fields that are not stored on the server yet. */
  id: FieldId;
  name: string;
  type: string;
  description?: string;
  /** Id of the server's field that this one represents, for example in a label. */
  original_id?: FieldId;
  original_name?: string;

  // Position and state.
  visible?: boolean;
  readonly?: boolean;
  required?: boolean;
  editable?: boolean | null;
  sequence?: number;
  colspan?: number;
  /** Id of the section or notebook that contains the field. */
  parent_widget?: Maybe<FieldId>;
  floating_position?: string;
  mobile_available?: string;
  mobile_settings?: MobileSettings;
  /** Older format of these rules: `{readonly: [[left, operator, right]]}`, as an object or as JSON text. */
  states?: Maybe<string | object>;
  invisible_if?: Condition;
  pyson_invisible_expr?: Condition;
  readonly_if?: Condition;
  required_if?: Condition;
  transition_condition?: Condition;

  // Behaviour.
  default_value?: unknown;
  /** Text of a script that runs after each change. */
  on_change?: Maybe<string>;
  on_change_method?: Maybe<string | boolean>;
  include_in_template?: boolean;
  operation_mode_agent?: Maybe<AgentDefinition>;
  value_editor?: Maybe<string>;
  value_editor_style?: GivenStyle;
  value_edition_view?: Maybe<ViewId>;

  // Appearance.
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
  /** Field names, separated by ";". */
  conditional_style_dependencies?: Maybe<string>;
  background_color?: string;
  text_color?: string;

  // Searches and tables.
  searchable?: boolean;
  char_search?: boolean;
  /** The row of a filter bar whose value this field edits. */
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
  /** An array, its JSON text, or lines of "value:label:colour". */
  selection_options?: Maybe<SelectionOption[] | string>;

  // Relations.
  target_model?: Maybe<string>;
  target_model_string?: string;
  rec_name_field?: Maybe<string>;
  value_field?: string;
  /** Paths, separated by ";". */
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
  /** Set by the app, never by the server: runs instead of the button's action. */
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

  // Read only by the view designer.
  subtype?: string;
  ai_created?: boolean;
  ai_modified?: boolean;

  [key: string]: unknown;
}

export type FieldId = number | string;
/** A PYSON expression, or its result. */
export type Condition = Maybe<string | boolean>;

/** Style properties in camel case. Each host converts them to its own format. */
export interface Style {
  color?: string;
  /** For the style of a row: styles of single cells, by field name. */
  _fields?: { [field_name: string]: Style };
  [property: string]: unknown;
}
/** A style, or its JSON text. */
export type GivenStyle = Maybe<Style | string>;

export interface MobileSettings {
  visible?: boolean;
}

export interface FieldTooltip {
  /** HTML text. */
  content?: string;
  template?: string;
}

/** Options for the widgets of particular field types. */
export interface WidgetContext {
  /** For relations: the server path that returns the options. */
  options_endpoint?: string;
  /** For embedded lists: the path to the id of the view to show. */
  target_view_expr?: string;
  /** For fixed content: the attachment to show. */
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

/** Request body that changes the attributes of several fields. */
export type AttributesUpdate = {
  values: { [field_id: string]: Attributes };
  /** Attributes of columns that show metrics, by metric id. */
  metrics?: { [metric_id: string]: Attributes };
  order_change?: boolean;
};

/** Whether a field is hidden, read-only or required on one record. */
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

/** The linked record, with the values that the server has sent for it. */
export interface RelatedRow {
  id?: FieldId;
  rec_name?: string;
  style?: GivenStyle;
  color?: string;
  [name: string]: unknown;
}

/** One option of a relation. `data` is the row as the server sent it. */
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
  /** Explains why the option is disabled. */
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

/** The field that a comment or attachment belongs to. */
export interface MetadataScope {
  id: FieldId;
  name: string;
  label: string;
}

export interface UploadOptions {
  /** MIME types. When absent, only images are allowed. False and null allow every type. */
  allowed_types?: string[] | false | null;
  /** "caller": the caller reports a lost response itself. */
  if_lost?: 'caller';
}

export interface ValueEditorOptions {
  /** The component to draw and its position, in the host's own format. */
  component?: unknown;
  position?: unknown;
  custom_style?: Style;
  record?: Record | false;
  strict_set_values?: boolean;
  anchor_screen?: Screen | false;
  add_ok_button?: boolean;
  add_close_button?: boolean;
}

/** A value editor that floats over the screen. */
export interface ValueEditor extends ValueEditorOptions {
  field: Field;
}
