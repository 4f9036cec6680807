import type { Domain } from '../expr/types';
import type { Style } from '../fields/types';
import type { ViewDefinition, ViewId } from '../screens/types';
import type { Missing } from '../session/connection/recovery';
import type { Record } from './record/record';

/** Above 0 on the server, below 0 until it is saved. */
export type RecordId = number;

/**
 * One row as the server sends it and a record keeps it. The related objects of a relation stand under the
 * field's name followed by ".".
 */
export interface RecordValues {
  id?: RecordId;
  /** Of a row that stands for a group: the domain of its records, and the field that they are grouped by. */
  _childs_domain?: Domain;
  _grouped_by?: string;
  _groupby_parent?: RecordId | false;
  _groupby_expanded?: boolean;
  /** How each cell of the row looks. */
  _styles?: { [field_name: string]: Style };
  /** Makes the row one of chart markers. */
  _data_markers?: ChartMarker[];
  on_change_callback?: ChangeCallback;
  [name: string]: unknown;
}

/** A line across a chart, such as a limit. */
export interface ChartMarker {
  name?: string;
  axis?: string;
  color?: string;
  lineStyle?: Style;
  [member: string]: unknown;
}

/** A row of an answer: it always has an id. */
export interface StoredRow extends RecordValues {
  id: RecordId;
}

export type ChangeMap = Readonly<{ [name: string]: true }>;
export type ErrorMap = Readonly<{ [name: string]: string }>;
/** The record's context as the server sends it. */
export interface RecordContext {
  visible_fields?: string[];
  readonly_fields?: string[];
  [key: string]: unknown;
}

/** Called after each change of a record with the changed names. */
export type ChangeCallback = ((record: Record, names: string[]) => unknown) | false;

export interface PageSizeOption {
  label: string;
  [key: string]: unknown;
}

export interface RecordGroupOptions {
  pagination_enabled?: boolean;
  default_page_size?: number;
  page_size_options?: PageSizeOption[];
  show_records_count?: boolean;
}

/** Why the latest load brought nothing: the server refused, was out of reach, or no longer has the one record. */
export type LoadFailure = 'refused' | 'network' | 'gone';

/** Options of one load. Every member but `server_only` is also sent as an argument of the request. */
export interface LoadOptions {
  /** The device's own copies can't answer: what counts is what the server holds. */
  server_only?: boolean;
  /** Asked when the rows have arrived: true leaves those that are there. */
  is_too_late?: () => boolean;
  /** Nobody waits for it: another failure is no news. */
  unasked?: boolean;
  /** Reads what was lost, once the server answers again. A whole list has its own way. */
  again?: Missing;
  /** The caller inserts the answer's rows itself. */
  partial?: boolean;
  search?: Domain;
  current_grouping?: string;
  limit?: number | null;
  offset?: number;
  _preserve_groups?: boolean;
  [key: string]: unknown;
}

/** The rows of an answer; false when the server refused; nothing when a newer load has taken over. */
export type LoadedRows = StoredRow[] | false | undefined;

export interface NewRecordOptions {
  values?: RecordValues;
  index?: number;
  group_parent?: RecordId | false;
  /** The values are a row of an answer, which nobody changes. */
  is_answer?: boolean;
}

export interface GroupingOptions {
  current_grouping?: string;
  domain?: Domain;
  remove_parent?: boolean;
}

/** The server's description of one action of a view. Those that the client makes itself have no id. */
export interface ActionDefinition {
  /** What it does: "link", "report", "classmethod" ... */
  type: string;
  id?: number | string;
  name?: string;
  description?: string;
  default?: boolean;
  default_save?: boolean;
  invisible?: boolean;
  show_button?: boolean;
  button_color?: string;
  button_icon?: string;
  floating_button?: boolean;
  floating_position?: string;
  visible_on_select?: boolean;
  group_action?: boolean;

  // Which records it takes and what it sends of them.
  multiple_records?: boolean;
  /** Names of fields, parted by ";". */
  key_fields?: string;
  custom_path?: string;
  custom_method_op?: string;
  custom_method_args?: string[];
  batch_records_field?: number | string;

  // Links.
  target_view?: ViewId;
  target_view_field?: string;
  /** The search of the linked view, to be filled from its parameters. */
  target_view_domain?: string;
  target_view_definition?: ViewDefinition;
  target_title?: string;
  modal?: boolean;
  /** A style, or its JSON. */
  modal_style?: Style | string | false;
  inline_loading?: boolean;
  include_current_search?: boolean;
  sao_include_current_search?: boolean;

  // Reports.
  report_ids?: string;
  report_data?: string;
  report_filename?: string;
  send_to_queue?: boolean;

  /** The id of the workflow that it runs. */
  workflow?: number | string;

  // What happens around a run.
  pre_action?: string;
  post_action?: string;
  return_action?: ActionDefinition;
  keep_field_values?: string[];
  is_async?: boolean;
  requires_confirmation?: boolean;
  confirmation_message?: string;
  show_success_message?: boolean;
  success_message_type?: string;
  success_message?: string;
  loading_message?: string;

  // Scripts.
  validation_function?: string | false;
  custom_frontend_function?: string | false;
  [key: string]: unknown;
}

/** One step of a workflow that runs in the background. */
export interface WorkflowWait {
  id: number | string;
  state?: string;
  failed?: boolean;
  message?: string;
  node?: string;
  workflow?: string;
  next_action?: HumanInputStep;
  session_uuid?: string;
  /** False leaves the record editable meanwhile. */
  lock?: boolean;
  record?: { model: string; id: RecordId };
}

interface HumanInputTransition {
  transition_id: number;
  label?: string;
  variant?: string;
  hide_button?: boolean;
  transition_message?: string;
}

/** A workflow asks a person for input in a form. */
export interface HumanInputStep {
  type: string;
  view_id: number | string;
  pending_token: string;
  transitions?: HumanInputTransition[];
  defaults?: RecordValues;
  [key: string]: unknown;
}

/** One transition of a workflow: the description of a button field. */
interface TransitionDefinition {
  name: string;
  description?: string;
  /** Hides the button where it holds. */
  conditions?: string;
  hide_button?: boolean;
  visible?: boolean;
  button_variant?: string;
  transition_message?: string;
  transition_id?: number;
  [key: string]: unknown;
}

export interface WorkflowDefinition {
  id?: number | string;
  name?: string;
  buttons: TransitionDefinition[];
  [key: string]: unknown;
}
