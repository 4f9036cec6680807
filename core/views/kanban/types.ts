import type { Domain } from '../../expr/types';
import type { RecordGroup } from '../../records/record-group';

/** How the cards get their columns: from groups of the server, from a workflow's states, or from a field's values. */
export type KanbanMode = 'grouping' | 'workflow' | 'field_value' | (string & {});

export interface ColumnDescriptor {
  key: string;
  /** The value of the group field in the column's cards. */
  value: unknown;
  label: string;
  sequence: number;
  /** Selects the column's cards, in place of `value`. */
  childs_domain?: Domain;
  grouped_by?: string;
  color?: string;
}

export interface KanbanColumn {
  readonly descriptor: ColumnDescriptor;
  readonly data: RecordGroup;
}

export interface KanbanTransition {
  transition_id: number | string;
  target_state_id: unknown;
  /** The user may run it. */
  authorized: boolean;
}

export interface KanbanConfig {
  mode?: KanbanMode;
  group_field?: string;
  readonly?: boolean;
  columns?: ColumnDescriptor[];
  /** For each state, the transitions that leave it. */
  transitions?: { [state: string]: KanbanTransition[] };
}

/** The settings of a column, as stored in the view on the server. */
export interface KanbanColumnEntry {
  value: unknown;
  sequence: number;
  color?: string;
  [member: string]: unknown;
}
