import type { Field } from '../../fields/field/field';
import type { Screen } from '../../screens/screen/screen';
import type { ScreenGroup } from './screen-group';

/** All screens of a group, with the forms of begun records. A group made by a script may have neither. */
export const screens_of = (group: ScreenGroup | false | null | undefined): Screen[] =>
  group ? [...(group.screens?.values() ?? []), ...(group.begun?.keys() ?? [])] : [];

type Embedding = Extract<Screen['field_instance'], object>;
const is_embedding = (field: Field): field is Embedding => 'view_screen' in field || 'list_screen' in field;

const screen_in_field = (field: Embedding): Screen | false | undefined =>
  'view_screen' in field ? field.view_screen : field.list_screen;

/**
 * The screens in the fields of a form. They leave the group `field_childs` when the user goes elsewhere, but the fields
 * still show them when the user returns.
 */
export function embedded_in({ field_childs, fields }: Screen): Screen[] {
  const shown = (fields ?? []).filter(is_embedding).flatMap(field => screen_in_field(field) || []);
  return [...new Set([...screens_of(field_childs), ...shown])];
}

/** The screens in the fields of a screen, its dialogs and its tiles. */
export const screens_within = (screen: Screen): Screen[] => [
  ...embedded_in(screen),
  ...[screen.modal_childs, screen.tiles].flatMap(screens_of),
];

/** The screen, and all that is shown in it or over it. */
export const with_opened = (screen: Screen): Screen[] => [
  screen,
  ...screens_within(screen).flatMap(with_opened),
];

/** False once a screen is closed. A dialog leaves its group then. Screens of routes stay in theirs. */
export const is_kept = (screen: Screen): boolean =>
  has_place(screen) && (!screen.parent || is_kept(screen.parent));

/** True if `screen` is `outer`, or is shown in it or over it. */
export const is_within = (screen: Screen, outer: Screen): boolean =>
  screen === outer || (!!screen.parent && has_place(screen) && is_within(screen.parent, outer));

function has_place(screen: Screen): boolean {
  const { group, field_instance: field } = screen;
  return (
    !group.screens || screens_of(group).includes(screen) || (!!field && screen_in_field(field) === screen)
  );
}

/** True for a screen that the user sees. A group shows one route at a time, with everything opened from it. */
export function is_in_sight(screen: Screen): boolean {
  const { group, parent } = screen;
  if (parent) return is_in_sight(parent);
  return group.sub_group || !group.active_screen || group.active_screen === screen;
}
