import type { Domain, Json } from '../expr/types';
import type { Record as DataRecord } from './record/record';

/** Above 0 on the server, below 0 until it is saved. */
export type RecordId = number;

/**
 * One row as the server sends it and a record keeps it. The related objects of a relation stand under the
 * field's name followed by ".".
 */
export type RecordValues = Record<string, Json>;

export type ChangeMap = Readonly<Record<string, true>>;
export type ErrorMap = Readonly<Record<string, string>>;
/** The record's context as the server sends it. */
export interface RecordContext {
  visible_fields?: string[];
  readonly_fields?: string[];
  [key: string]: Json;
}

/** Called after each change of a record with the changed names. */
export type ChangeCallback = ((record: DataRecord, names: string[]) => unknown) | false;

export interface PageSizeOption {
  label: string;
  [key: string]: Json;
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
  /** The caller inserts the answer's rows itself. */
  partial?: boolean;
  search?: Domain;
  current_grouping?: string;
  limit?: number;
  offset?: number;
  _preserve_groups?: boolean;
  [key: string]: Json;
}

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

/** The server's description of one action of a view. */
export interface ActionDefinition {
  id: number | string;
  name: string;
  type: string;
  [key: string]: Json;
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

export interface HumanInputTransition {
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
  [key: string]: Json;
}

/** One transition of a workflow: the description of a button field. */
export interface TransitionDefinition {
  name: string;
  description?: string;
  /** Hides the button where it holds. */
  conditions?: string;
  hide_button?: boolean;
  visible?: boolean;
  button_variant?: string;
  transition_message?: string;
  transition_id?: number;
  [key: string]: Json;
}

export interface WorkflowDefinition {
  id?: number | string;
  name?: string;
  buttons: TransitionDefinition[];
  [key: string]: Json;
}
