import type { Screen } from '../screens/screen/screen';

/**
 * The screen in the field of an embedded screen. An embedded screen leaves its group when the user goes elsewhere, and
 * its field still shows it when they return.
 */
function screen_in_field({ field_instance: field }: Screen): Screen | false | undefined {
  return field && ('view_screen' in field ? field.view_screen : field.list_screen);
}

/** False once a screen is closed. A dialog leaves its group then. Screens of routes stay in theirs. */
export function is_kept(screen: Screen): boolean {
  const { group, parent } = screen;
  // A group made by a script may have no `screens`.
  const has_place =
    !group.screens || [...group.screens.values()].includes(screen) || screen_in_field(screen) === screen;
  return has_place && (!parent || is_kept(parent));
}

/** True for a screen that the user sees. A group shows one route at a time, with everything opened from it. */
export function is_in_sight(screen: Screen): boolean {
  const { group, parent } = screen;
  if (parent) return is_in_sight(parent);
  return group.sub_group || !group.active_screen || group.active_screen === screen;
}
