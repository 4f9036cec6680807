import type { Screen } from '../../screens/screen/screen';
import { is_session_over } from '../../session/own-session';

/** Groups keep the screens of routes that were left. A dialog is closed by taking it out of its group. */
export function is_open(screen: Screen): boolean {
  const { group } = screen;
  if (is_session_over(screen) || ![...group.screens.values()].includes(screen)) return false;
  return group.sub_group || !group.active_screen || group.active_screen === screen;
}

/** The saved record that a viewer is about; null until the viewer is ready, for a new record, and once it is closed. */
export function shown_record(screen: Screen) {
  const record = screen.initialized && is_open(screen) && screen.active_record;
  return record && record.id > 0 ? record : null;
}
