import { runInAction } from 'mobx';
import { environment } from '../../expr/environment';
import { Action } from '../../records/action/action';
import { give_to_host, request_file } from '../../records/action/files';
import type { Record } from '../../records/record/record';
import { isSingleRecordView } from '../../records/single-record';
import type { ActionDefinition } from '../../records/types';
import { missing_in } from '../../session/connection/recovery';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { ask, description, list_of, object_with, or_empty } from '../../session/requests/reading';
import type { ViewId } from '../types';
import type { Screen } from './screen';

const are_definitions = description(or_empty(list_of(object_with<ActionDefinition>({}))));
const are_reports = description(or_empty(list_of(object_with({}))));

/** Loads the view's actions. Returns false if the screen has none, or keeps the former ones after a failure. */
export async function load_actions(screen: Screen, use_cache: boolean): Promise<unknown> {
  if (!screen.initialize_actions) return false;
  const args = { view_id: screen.id, environment: environment() };
  const cached = use_cache || !!screen.modal;
  screen.actions_failed = undefined;
  const again = missing_in(screen, 'actions', () => load_actions(screen, false));
  const found = await ask(screen.connection, '/view/actions', args, are_definitions, { cached, again });
  screen.actions_failed = found instanceof Failure;
  // After a failure, keep the actions that were loaded before.
  if (screen.actions_failed && screen.actions.length) return false;
  runInAction(() => {
    screen.createActions(found instanceof Failure ? [] : found);
    if (screen.on_load_actions) screen.on_load_actions(screen);
    screen.create_view_group_actions();
  });
  // If the records arrived before the actions, nothing was known about workflows then. So look for running steps now.
  if (!screen.workflow) screen.find_background_steps();
}

/** Without its actions, a screen can't save. So try to load them again when the user reloads. */
export function retry_actions(screen: Screen): void {
  if (screen.actions_failed) in_background(screen.loadActions(false));
}

/**
 * True if the user can't save, create or delete, because the actions failed to load. Links between the views of a group
 * don't count, since the app creates them itself.
 */
export const lacks_actions = ({ actions_failed, actions }: Screen): boolean =>
  !!actions_failed && actions.every(({ group_action }) => group_action);

export function create_actions(screen: Screen, definitions: readonly ActionDefinition[]): void {
  screen.actions = definitions.map(definition => new Action(definition, screen));
  if (screen.allow_create) return;
  for (const action of screen.actions.filter(begins_record)) {
    action.invisible = true;
    action.show_button = false;
  }
}

/**
 * Whether the action opens an empty form for a new record. Such actions are only hidden, because the screen also needs
 * them to open records.
 */
function begins_record(action: Action): boolean {
  const { screen, type, target_view, key_fields } = action;
  if (type !== 'link' || !target_view || key_fields || action.default || action.visible_on_select)
    return false;
  const target = screen.connection.getRouteById(target_view);
  return !!target && target.model === screen.model && isSingleRecordView(target);
}

export async function load_reports(screen: Screen): Promise<void> {
  if (!screen.initialize_actions || screen.connection.status !== true) return;
  const again = missing_in(screen, 'reports', () => load_reports(screen));
  const path = `/report/view_reports/${screen.id}`;
  const reports = await ask(screen.connection, path, {}, are_reports, { again });
  if (!(reports instanceof Failure)) screen.reports = reports;
}

/** Creates a report and passes the file to the host. Returns false if there is none. */
export async function get_report(
  screen: Screen,
  report_id: ViewId,
  records: readonly Record[] | false,
): Promise<unknown> {
  const selection = screen.selected_records ?? (screen.active_record ? [screen.active_record] : []);
  const ids = (records || selection).map(({ id }) => id);
  const path = `/report/get/${report_id}`;
  const file = await request_file(screen, 'Report in progress...', path, { report_id, ids });
  return file && give_to_host(screen, file, file.filename || 'Report');
}
