import { is_one2many } from '../../records/record/field-index';
import type { FlipSession, ViewId } from '../types';
import type { Screen } from './screen';

/** The view to which "back" leads: where the record was opened, otherwise the first view of the group. */
export function back_view_id(screen: Screen): ViewId | false {
  const info = screen.view_group_info;
  if (!info || !info.linked_navigation) return false;
  return screen.connection.ensureNavigationSession(info.id).origin_view_id || info.primary_view || false;
}

/** The list of records that "next" and "previous" step through, or false. */
export function flip_session(screen: Screen): FlipSession | false {
  const info = screen.view_group_info;
  if (!screen.single_record || !info || !info.linked_navigation) return false;
  const field = screen.field_instance;
  if (field && is_one2many(field)) {
    const session = field.get_flip_session();
    // Find the record again, because rows may have moved since the last step.
    if (screen.active_record) session.locate(screen.active_record.id);
    return session.count > 1 ? session : false;
  }
  // Create the session if needed, so that the component that draws "next" and "previous" can observe it.
  const session = screen.connection.ensureNavigationSession(info.id);
  return session.has_result_set ? session : false;
}
