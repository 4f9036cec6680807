import { runInAction } from 'mobx';
import { is_at_work } from '../records/record/runs';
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
 * in its group, and the other record opens in a fresh one. "New" leads back to it.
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

/** Makes room for another record in the view of this form. False if there is no begun record in the form. */
export function put_aside(screen: Screen): boolean {
  const { group, id, view } = screen;
  const key = view.custom_id || id;
  if (!is_begun(screen)) return false;
  runInAction(() => {
    group.removeScreen(key);
    group.begun.set(screen, place_of(group, key));
  });
  // A running save can lead to another screen when it is done, but the user has left this form.
  screen.navigate = () => {};
  return true;
}

/** Shows the begun record again that has waited longest in this view, unless it was saved meanwhile. */
export function take_up(group: ScreenGroup, key: ViewId): Screen | undefined {
  const [found] = [...group.begun].find(([, place]) => place === place_of(group, key)) ?? [];
  if (!found) return undefined;
  return runInAction(() => {
    group.begun.delete(found);
    if (!unsaved_in(found).length) return take_up(group, key);
    group.screens.set(key, found);
    group.set_active_screen(found);
    return found;
  });
}

interface Ways {
  begin_another(): unknown;
  /** Lets the begun record wait, and begins another one. */
  put_off?(): void;
  give_up?(): void;
}

/** Asks over a begun record whether the user goes on with it, because they have pressed "New". */
export function ask_about_begun(screen: Screen, ways: Ways, may_save = can_be_saved(screen)) {
  const { begin_another, give_up } = ways;
  const put_off = () => {
    if (ways.put_off) return ways.put_off();
    put_aside(screen);
    begin_another();
  };
  // The user has just saved it.
  if (screen.active_record && is_at_work(screen.active_record)) return put_off();
  const { are_saved, save, discard, about } = ways_on(unsaved_in(screen), begin_another, give_up);
  const { connection } = screen;
  const save_or_ask = async (is_wanted: () => boolean) => {
    if ((await save(is_wanted)) || !is_wanted()) return;
    // The save may have asked a question itself, whose answer saves the record. Until then, the record must not be put off.
    if (connection.notifications.dialog_queue.at(-1) === question) ask_about_begun(screen, ways, false);
  };
  const question = ask_person(
    connection,
    'You have begun this before and not saved it. Go on with it?',
    [
      ['Go on', 'primary'],
      are_saved && may_save
        ? ['Save & new', 'transparent_border', save_or_ask]
        : ['Later', 'transparent_border', put_off],
      ['Discard', 'secondary', discard],
    ],
    { once: true, html: true, about },
  );
}

const can_be_saved = ({ active_record: record }: Screen): boolean =>
  !!record && record.required_fields.every(field => field.has_value(record));
