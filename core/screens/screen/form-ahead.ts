import { read_definition_ahead } from '../../session/connection/routes';
import { is_in_sight } from '../../session/open-screens/in-sight';
import type { ViewId } from '../types';
import type { Screen } from './screen';

/** Milliseconds. After rows that took longer, the line is left to what the user asks for. */
const slow = 1000;

/** Lists that have asked for their form. */
const known = new WeakSet<Screen>();

/** The view that opens the rows of a list. Undefined if each record names its own. */
export function form_of_rows({
  default_open_view_field,
  default_open_view_id,
  default_action,
}: Screen): ViewId | undefined {
  if (default_open_view_field) return undefined;
  return default_open_view_id || default_action?.target_view;
}

/**
 * Reads the description of a list's form while the user looks at the list, so that the first row opens sooner. Lists
 * call this when they have drawn their rows.
 */
export function read_form_ahead(screen: Screen): void {
  const { connection, data } = screen;
  const view_id = form_of_rows(screen);
  // Lists in forms, in dialogs and on dashboards have a parent.
  if (!view_id || known.has(screen) || screen.parent || !is_in_sight(screen)) return;
  if (connection.offline_mode || data.loads.answer_time > slow) return;
  known.add(screen);
  read_definition_ahead(connection, view_id);
}
