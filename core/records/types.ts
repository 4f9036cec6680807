import type { Domain } from '../expr/types';
import type { Style } from '../fields/types';
import type { ViewDefinition, ViewId } from '../screens/types';
import type { Missing } from '../session/connection/recovery';
import type { Record } from './record/record';

/** Positive if the server has the record, negative before that. */
export type RecordId = number;

/** One row, as the server sends it. The related object of a field `party` has the name "party.". */
export interface RecordValues {
  id?: RecordId;
  /** Only in rows that stand for a group: the search for its records, and the field that they are grouped by. */
  _childs_domain?: Domain;
  _grouped_by?: string;
  _groupby_parent?: RecordId | false;
  _groupby_expanded?: boolean;
  _styles?: { [field_name: string]: Style };
  /** This row is no record: it holds the markers of a chart. */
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

export interface StoredRow extends RecordValues {
  id: RecordId;
}

export type ChangeMap = Readonly<{ [name: string]: true }>;
export type ErrorMap = Readonly<{ [name: string]: string }>;
/** What the server says in `record_context`. */
export interface RecordContext {
  visible_fields?: string[];
  readonly_fields?: string[];
  [key: string]: unknown;
}

/** Called after each change of a record, with the names of the changed values. */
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

/** Why the latest load brought no rows: the server refused it, could not be reached, or no longer has the record. */
export type LoadFailure = 'refused' | 'network' | 'gone';

/**
 * Options of one load. `server_only`, `is_too_late`, `unasked`, `behind`, `revise` and `again` are for the app. All others are also sent
 * as arguments of the request.
 */
export interface LoadOptions {
  /** Ask the server itself, not the copies on this device. */
  server_only?: boolean;
  /** Called when the rows arrive. If it returns true, they are ignored. */
  is_too_late?: () => boolean;
  /** The app has started this load by itself: it keeps unsaved edits, and its failure is not reported. */
  unasked?: boolean;
  /** Reads the data again after a failure, once the server answers. A load of the whole list does this by default. */
  again?: Missing;
  /** Return the rows without putting them into the list. */
  partial?: boolean;
  /** The user can go on working: nothing shows that data is read, or that it could not be read. */
  behind?: boolean;
  /** Completes or replaces the rows of the answer before they are shown. `again` repeats the whole load later. */
  revise?: (rows: StoredRow[], again?: Missing) => Promise<StoredRow[]>;
  search?: Domain;
  current_grouping?: string;
  limit?: number | null;
  offset?: number;
  _preserve_groups?: boolean;
  [key: string]: unknown;
}

/** The rows of an answer. False if the server refused, undefined if a newer load has replaced this one. */
export type LoadedRows = StoredRow[] | false | undefined;

export interface NewRecordOptions {
  values?: RecordValues;
  index?: number;
  group_parent?: RecordId | false;
  /** `values` is a row of an answer, which must not be changed. */
  is_answer?: boolean;
}

export interface GroupingOptions {
  current_grouping?: string;
  domain?: Domain;
  remove_parent?: boolean;
}

/** An action of a view, as the server describes it. Actions that the app adds have no id. */
export interface ActionDefinition {
  /** What the action does: "link", "report", "classmethod" ... */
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

  // The records that it takes, and what it sends of them.
  multiple_records?: boolean;
  /** Field names, separated by ";". */
  key_fields?: string;
  custom_path?: string;
  custom_method_op?: string;
  custom_method_args?: string[];
  batch_records_field?: number | string;

  // Links.
  target_view?: ViewId;
  target_view_field?: string;
  /** The search of the linked view. The server fills in its parameters. */
  target_view_domain?: string;
  target_view_definition?: ViewDefinition;
  target_title?: string;
  modal?: boolean;
  /** A style, or its JSON text. */
  modal_style?: Style | string | false;
  inline_loading?: boolean;
  include_current_search?: boolean;
  sao_include_current_search?: boolean;

  // Reports.
  report_ids?: string;
  report_data?: string;
  report_filename?: string;
  send_to_queue?: boolean;

  /** The id of the workflow to run. */
  workflow?: number | string;

  // Before and after the run.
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
  /** False if the record can be edited while the step runs. */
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

/** A step of a workflow in which the user fills in a form. */
export interface HumanInputStep {
  type: string;
  view_id: number | string;
  pending_token: string;
  transitions?: HumanInputTransition[];
  defaults?: RecordValues;
  [key: string]: unknown;
}

/** A transition of a workflow. Each is drawn as a button. */
interface TransitionDefinition {
  name: string;
  description?: string;
  /** The button is hidden while this holds. */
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
