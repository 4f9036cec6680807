import type { Screen } from '../screens/screen/screen';

/** What is embedded leaves its group when people go elsewhere, and its field still shows it when they come back. */
function is_in_field({ field_instance: field }: Screen): Screen | false | undefined {
  return field && ('view_screen' in field ? field.view_screen : field.list_screen);
}

/** Groups keep the screens of routes that were left. A dialog is closed by taking it out of its group. */
export function is_kept(screen: Screen): boolean {
  const { group, parent } = screen;
  // The group that a script has made may lack them.
  const has_place =
    !group.screens || [...group.screens.values()].includes(screen) || is_in_field(screen) === screen;
  return has_place && (!parent || is_kept(parent));
}

/** Of the routes' screens one shows at a time, with all that it has opened. */
export function is_in_sight(screen: Screen): boolean {
  const { group, parent } = screen;
  if (parent) return is_in_sight(parent);
  return group.sub_group || !group.active_screen || group.active_screen === screen;
}
