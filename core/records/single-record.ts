import type { CustomPackage } from '../screens/types';

/** View types that show one record. */
export const SINGLE_RECORD_TYPES: readonly string[] = [
  'form',
  'report_editor',
  'workflow_editor',
  'code_editor',
  'agent_tool_editor',
  'scenario_editor',
  'package_editor',
  'agent_session_viewer',
  'agent_plan_viewer',
  'role_editor',
  'team_config_editor',
  'custom_view_editor',
  'computed_view_editor',
];

interface TypedView {
  type: string;
  custom_package?: CustomPackage | null;
}

export function isSingleRecordView({ type, custom_package }: TypedView): boolean {
  if (type === 'custom') return custom_package?.record_mode === 'single';
  return SINGLE_RECORD_TYPES.includes(type);
}

/** Whether a load chooses or creates the active record. */
export function seedsActiveRecord(view: TypedView): boolean {
  return view.type === 'html' || isSingleRecordView(view);
}

interface Searched {
  singleton?: unknown;
  current_search?: readonly unknown[];
  action_params?: readonly unknown[];
}

/** Whether a form opens an existing record. Without a search, it begins a new one. */
export const is_searched = ({ singleton, current_search, action_params }: Searched): boolean =>
  !!(singleton || current_search?.length || action_params?.length);
