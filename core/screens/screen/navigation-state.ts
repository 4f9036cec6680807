import { made_once } from '../../expr/common/made-once';
import { is_one2many } from '../../records/record/field-index';
import { ViewNavigationSession } from '../../session/navigation/navigation-session';
import type { FlipSession, ViewId } from '../types';
import type { Screen } from './screen';

const places_in_dialogs = new WeakMap<Screen, ViewNavigationSession>();

/**
 * The place of a screen among the records of a list. The views of a linked group share one. A dialog has its own, because
 * the list and the form behind it stay where they are. Undefined if the screen's views are not linked.
 */
export function place_of(screen: Screen): ViewNavigationSession | undefined {
  const { connection, modal, view_group_info: info } = screen;
  if (!info || !info.linked_navigation) return undefined;
  if (!modal) return connection.ensureNavigationSession(info.id);
  return made_once(places_in_dialogs, screen, () => new ViewNavigationSession(connection, info.id));
}

/** The view to which "back" leads: where the record was opened, otherwise the first view of the group. */
export function back_view_id(screen: Screen): ViewId | false {
  const place = place_of(screen);
  if (!place) return false;
  return place.origin_view_id || (screen.view_group_info && screen.view_group_info.primary_view) || false;
}

/** The list of records that "next" and "previous" step through, or false. */
export function flip_session(screen: Screen): FlipSession | false {
  // Create the place if needed, so that the component that draws "next" and "previous" can observe it.
  const place = screen.single_record && place_of(screen);
  if (!place) return false;
  const field = screen.field_instance;
  if (field && is_one2many(field)) {
    const session = field.get_flip_session();
    // Find the record again, because rows may have moved since the last step.
    if (screen.active_record) session.locate(screen.active_record.id);
    return session.count > 1 ? session : false;
  }
  return place.has_result_set ? place : false;
}
