import { runInAction } from 'mobx';
import { saved_somewhere } from '../records/record-ids';
import { is_searched } from '../records/single-record';
import { ask_person } from '../session/notices/questions';
import type { ScreenGroup } from '../session/open-screens/screen-group';
import { company_in } from '../session/session-owner';
import { unsaved_in, ways_on } from '../session/unsaved-work';
import type { Screen } from './screen/screen';
import type { SearchState, ViewDefinition, ViewId } from './types';

/*
 * A begun new record keeps its whole form, with all that is open there. When its view shows another record, the form waits
 * in its group, and the other record opens in a fresh one. "New" leads back to it. There is one for each view in each
 * company.
 */

const place_of = ({ connection }: ScreenGroup, view: ViewId) => `${company_in(connection)} ${view}`;

/** Whether the form shows a new record with unsaved changes. */
export function is_begun(screen: Screen): boolean {
  const { active_record: record, type } = screen;
  return type === 'form' && !!record && !saved_somewhere(record.id) && unsaved_in(screen).length > 0;
}

/** Whether a link to this view begins a new record, as "New" does. */
export const begins_record = ({ data_origin, singleton }: ViewDefinition, state: SearchState): boolean =>
  data_origin === 'none' || !is_searched({ ...state, singleton });

/**
 * Makes room for another record in the view of this form. False if there is no begun record in the form, or if another one
 * waits there already.
 */
export function put_aside(screen: Screen): boolean {
  const { group, id, view } = screen;
  const key = view.custom_id || id;
  const place = place_of(group, key);
  const waiting = group.begun.get(place);
  if (!is_begun(screen) || (waiting && unsaved_in(waiting).length)) return false;
  runInAction(() => {
    group.removeScreen(key);
    group.begun.set(place, screen);
  });
  // A running save can lead to another screen when it is done, but the user has left this form.
  screen.navigate = () => {};
  return true;
}

/** Shows the begun record again that waits in this view, unless it has been saved meanwhile. */
export function take_up(group: ScreenGroup, key: ViewId): Screen | undefined {
  const place = place_of(group, key);
  const screen = group.begun.get(place);
  if (!screen) return undefined;
  return runInAction(() => {
    group.begun.delete(place);
    if (!unsaved_in(screen).length) return undefined;
    group.screens.set(key, screen);
    group.set_active_screen(screen);
    return screen;
  });
}

/** Asks over a begun record whether the user goes on with it, because they have pressed "New". */
export function ask_about_begun(screen: Screen, begin_another: () => void, give_up?: () => void) {
  const { are_saved, save, discard, about } = ways_on(unsaved_in(screen), begin_another, give_up);
  ask_person(
    screen.connection,
    'You have begun this before and not saved it. Go on with it?',
    [
      ['Go on', 'primary'],
      ...(are_saved ? [['Save & new', 'transparent_border', save] as const] : []),
      ['Discard', 'secondary', discard],
    ],
    { once: true, html: true, about },
  );
}
