import { runInAction, when } from 'mobx';
import type { Record } from '../records/record/record';
import { is_step_answered } from '../records/workflow/asked-step';
import type { Connection } from '../session/connection/connection';
import { translated } from '../session/language/translated';
import { address_of } from '../session/navigation/screen-names';
import { ask_person } from '../session/notices/questions';
import type { SnackNotification } from '../session/notices/snacks';
import { is_kept } from '../session/open-screens/in-sight';
import { is_session_over } from '../session/session-owner';
import { can_save, names_of, unsaved_in } from '../session/unsaved-work';
import { ask_about_begun, is_begun } from './begun';
import { type Missed, today } from './form-copy';
import type { KeptForms, Left } from './kept-forms';
import type { Screen } from './screen/screen';

// What users are told about forms that they left unsaved, in the app or before it ended.

/** What waits on the device and is named at the start of the app. */
const named_in = ({ company, left }: KeptForms): Left[] =>
  left.filter(copy => copy.company === company && !copy.is_over && (!copy.day || copy.day === today()));

/** Called at the start of the app. The message leads to the forms when it is pressed. */
export async function tell_begun(forms: KeptForms) {
  const { connection } = forms;
  const { locale, notifications } = connection;
  // "Open" needs the menu.
  const can_open = () => connection.routes_loaded && !is_session_over(forms);
  if (!can_open()) await when(can_open);
  for (const copy of forms.left.filter(({ company }) => company === forms.company)) {
    if (!copy.step || !(await is_step_answered(connection, copy.step)) || is_session_over(forms)) continue;
    forms.left.remove(copy);
    const message = translated(locale, 'This step has been answered or closed.');
    notifications.addSnack({ message, about: copy.name, level: 'info' });
  }
  const names = [...new Set(named_in(forms).map(({ name }) => name))];
  if (!names.length || is_session_over(forms)) return;
  const told = tell_unsaved(connection, names, () => lead_to(forms));
  when(
    () => !named_in(forms).length,
    () => told.remove(),
  );
}

function tell_unsaved({ locale, notifications }: Connection, names: readonly string[], open: () => unknown) {
  const message = translated(locale, 'Not saved yet: {names}', { names: names.join('; ') });
  const action = { label: translated(locale, 'Open'), callback: open };
  return notifications.addSnack({ message, level: 'info', action });
}

/**
 * Called when the user goes to another view. If a save is under way, only its end tells whether something is left unsaved.
 * Returns a function that takes the message back. Call it when the user returns.
 */
export function tell_left(screen: Screen, go_back: () => unknown): () => void {
  let told: SnackNotification | undefined;
  const stop = when(
    () => !unsaved_in(screen).some(({ processing }) => processing),
    () => {
      // A page that can't be saved, such as the dates of a report, has nothing to lose.
      const names = names_of(unsaved_in(screen).filter(each => each.modal || can_save(each)));
      if (names.length && !is_session_over(screen)) told = tell_unsaved(screen.connection, names, go_back);
    },
  );
  return () => {
    stop();
    told?.remove();
  };
}

function lead_to(forms: KeptForms) {
  const { connection } = forms;
  const open = (copy: Left) => {
    const [view, id] = copy.page ?? [copy.view, copy.id];
    const form = connection.main_screen_group && connection.main_screen_group.getScreen(view);
    // A form with unsaved changes doesn't make way for the copy. "New" asks about it later.
    copy.is_wanted = !form || !unsaved_in(form).length;
    const route = connection.getRouteById(view);
    const query = id ? connection.createUrl({ search: [['id', '=', id]] }) : '';
    if (route) connection.linkOpener?.(address_of(connection.routes, route) + query);
  };
  const begun = named_in(forms);
  const [first, second] = begun;
  if (!second) return first && open(first);
  const all = begun.map(copy => [copy.name, 'primary', () => open(copy)] as const);
  ask_person(connection, 'Which one do you want to open?', all, { back: true });
}

/** Asks about a begun record that has taken the place of the `blank` one. */
export async function ask_about_copy(forms: KeptForms, screen: Screen, blank: Record) {
  // Only its actions tell whether the form can be saved.
  await when(() => !screen.initialize_actions || screen.actions_failed !== undefined);
  const show_blank = () => {
    forms.wanted_blanks.add(blank);
    screen.data.clearRecords();
    screen.data.addRecord({ existing_record: blank });
    screen.set_active_record(blank);
  };
  const begin_another = async () => {
    // The saved record may still be on its way into the form.
    await screen.do_search({ current_search: [] });
    runInAction(show_blank);
  };
  const put_off = () =>
    runInAction(() => {
      forms.put_aside(screen);
      show_blank();
    });
  if (is_kept(screen) && is_begun(screen) && !is_session_over(screen))
    ask_about_begun(screen, { begin_another, put_off });
}

/** `lost` are the names of files that the device doesn't have. */
export function tell_given_back(connection: Connection, is_whole: boolean, missed: Missed[], lost: string[]) {
  const { locale, notifications } = connection;
  const message = translated(locale, 'Your unsaved changes are still here.');
  if (is_whole && !missed.length) notifications.addSnack({ message, level: 'info' });
  tell(
    connection,
    'This has changed on the server since, so what you had typed was left out:\n{values}',
    missed.flatMap(({ texts }) => texts),
    missed.flatMap(({ use }) => use ?? []),
  );
  tell(connection, 'These files were not kept on the device. Choose them again:\n{values}', lost);
}

function tell(
  connection: Connection,
  message: string,
  lines: readonly string[],
  use_typed: readonly (() => void)[] = [],
) {
  if (!lines.length) return;
  const values = { values: lines.join('\n') };
  const use_all = () => use_typed.map(use => use());
  const choice = use_typed.length ? [['Use what I had typed', 'transparent_border', use_all] as const] : [];
  ask_person(connection, message, [['OK', 'primary'], ...choice], { values });
}
