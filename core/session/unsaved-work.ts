import { runInAction, when } from 'mobx';
import { escape_text } from '../expr/common/html-scanner';
import type { NoteCaptureHandler } from '../providers/ui-handlers';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { Connection } from './connection/connection';
import { translated } from './language/translated';
import { ask_person } from './notices/questions';
import type { DialogNotification } from './notices/snacks';
import { embedded_in, screens_of, with_opened } from './open-screens/in-sight';
import type { ScreenGroup } from './open-screens/screen-group';
import { in_background } from './requests/background';
import { after_running_work } from './running-work';
import { session_services } from './services';
import { renew_session } from './session-owner';

/**
 * Finds what a user has changed and not saved. Everything that could lose such changes uses this: leaving, refreshing,
 * signing out, a session that the server ends, and closing the page.
 */

/** True for unsaved changes in a screen's records, and for the drafts of its editor. Defaults alone don't count. */
export const has_edits = (screen: Screen): boolean =>
  screen.has_drafts || (screen.is_dirty && !screen.shows_only_defaults);

/** The screens with unsaved changes, here and in all that was opened from here. Dialogs come first. */
export function unsaved_in(screen: Screen): Screen[] {
  try {
    const is_designed = !!screen.editor && screen.editor.pending_changes.size > 0;
    const is_unsaved = is_designed || is_commented(screen) || has_edits(screen);
    return [...opened_in(screen), ...(is_unsaved ? [screen] : [])];
  } catch {
    // The code of a custom view has failed. It may hold unsaved work, and the user can still discard it.
    return [screen];
  }
}

/** True while the user writes a comment on a record of this view, or of a dialog over it. */
function is_commented(screen: Screen): boolean {
  const note = screen.group?.note_capture_handler;
  return !!note && note.commented_screen === screen;
}

function opened_in(screen: Screen): Screen[] {
  return [
    // Edits in an embedded list, or in the form of its row, belong to the record around the list.
    ...embedded_in(screen).flatMap(opened_in),
    ...screens_of(screen.modal_childs).flatMap(child =>
      child.field_instance ? opened_in(child) : unsaved_in(child),
    ),
    ...screens_of(screen.tiles).flatMap(unsaved_in),
  ];
}

/** Empty if the code of a custom view throws: the user must be able to leave it. */
export function records_in(screen: Screen): readonly Record[] {
  try {
    return screen.loaded_records;
  } catch {
    return [];
  }
}

const discards = new WeakMap<Screen, number>();
/**
 * How often the changes of a screen were discarded, also with those of the record around its list. A save that was
 * waiting at that moment must not go on.
 */
export const discards_in = (screen: Screen): number =>
  (discards.get(screen) ?? 0) + (screen.field_instance && screen.parent ? discards_in(screen.parent) : 0);
export function note_discarded(screen: Screen) {
  discards.set(screen, (discards.get(screen) ?? 0) + 1);
  session_services.kept_forms?.(screen.connection).forget_late_lists(screen);
  // Otherwise the answer to a save under way would take these values for new edits, and put them back into the record.
  for (const record of records_in(screen)) {
    try {
      if (record.is_untouched) continue;
      record.note_sent();
      record.work.is_saving = false;
    } catch {
      // A script has replaced a method of the record. The user must be able to leave it.
    }
  }
}

const unsaved_of = (group: ScreenGroup | false | null | undefined) => screens_of(group).flatMap(unsaved_in);

export const anyScreenDirty = (group: ScreenGroup | false | null | undefined): boolean =>
  unsaved_of(group).length > 0;

/** Removes the screens without unsaved work from the group. They are made anew when they are opened again. */
export function forget_screens(group: ScreenGroup) {
  for (const [key, screen] of [...group.screens]) if (!unsaved_in(screen).length) group.removeScreen(key);
}

// Questions before something is lost.

/** Calls `go_on` once the unsaved changes are saved or discarded. `give_up` resets forms that are kept. */
export function ask_before_leaving(screen: Screen, go_on: () => void, give_up?: () => void) {
  const question = 'You have unsaved changes. Save them before leaving this form?';
  const asked = ask_to_save(screen.connection, question, unsaved_in(screen), go_on, give_up);
  // A save that was under way may close the dialog with the changes.
  if (asked)
    when(
      () => screen.is_open === false || !asked.is_open,
      () => asked.remove(),
    );
}

/** Ends the session, after asking about everything that would be lost with it. */
export function sign_out(connection: Connection) {
  after_running_work(connection, () => ask_before_end(connection));
}

function ask_before_end(connection: Connection) {
  const question = 'You have unsaved changes. Save them before signing out?';
  const screens = screens_of(connection.main_screen_group).filter(screen => !is_begun_elsewhere(screen));
  ask_to_save(connection, question, screens.flatMap(unsaved_in), () => ask_about_messages(connection));
}

/** The company and the view of a form with a begun record that waits in its group. */
const begun_at = (screen: Screen): string | undefined => screen.group.begun?.get(screen);
/**
 * True for a begun record that waits until the user works for its company again. Until then it can't be saved, so signing
 * out leaves it on the device.
 */
export function is_begun_elsewhere(screen: Screen): boolean {
  const { user_context } = screen.connection;
  const key = begun_at(screen);
  return !!key && !!user_context && !key.startsWith(`${user_context.company} `);
}

/** Tells the user what happens to work that has not reached the server, before they sign out. */
function ask_about_offline_work(connection: Connection) {
  const { locale, db_handler, offline_mode } = connection;
  const count = db_handler?.pending_transaction_qty ?? 0;
  const unsent = session_services.unsent_files?.(connection);
  const files = unsent?.files.length ?? 0;
  if (!count && !files && !(offline_mode && db_handler)) return connection.logout();
  const t = (text: string, number = 0) => translated(locale, text, { count: number });
  const sentences = [
    count && t('Changes that have not reached the server: {count}.', count),
    files && t('Files that have not reached the server: {count}.', files),
    (count || files) &&
      t(
        files && !unsent?.are_kept
          ? 'They will be lost.'
          : 'They stay on this device and are sent when you sign in here again.',
      ),
    offline_mode && t('You are offline: signing in again needs the network.'),
  ].filter(Boolean);
  ask_person(connection, sentences.join(' '), [
    ['Sign out', 'secondary', () => connection.logout()],
    ['Cancel', 'transparent_border'],
  ]);
}

/** Messages can't be saved. They are sent in the background, but only while their author is signed in. */
function ask_about_messages(connection: Connection) {
  const unsent = session_services.unsent_of?.(connection);
  if (!unsent || unsent.is_empty) return ask_about_offline_work(connection);
  const discard = () => {
    unsent.discard();
    ask_about_offline_work(connection);
  };
  ask_person(connection, 'Some of your messages have not been sent. Discard them and sign out?', [
    ['Discard', 'secondary', discard],
    ['Cancel', 'transparent_border'],
  ]);
}

function ask_to_save(
  connection: Connection,
  question: string,
  screens: readonly Screen[],
  go_on: () => void,
  give_up?: () => void,
): DialogNotification | undefined {
  if (!screens.length) {
    go_on();
    return undefined;
  }
  const { are_saved, save, discard, about } = ways_on(screens, go_on, give_up);
  return ask_person(
    connection,
    are_saved ? question : 'You have unsaved changes. Discard them?',
    [
      ...(are_saved ? [['Save', 'primary', save] as const] : []),
      ['Discard', 'secondary', discard],
      ['Cancel', 'transparent_border'],
    ],
    // A question that is still open may be about a form that is gone.
    { once: true, html: true, about },
  );
}

/** What the user can do with the unsaved changes of these screens before `go_on`. */
export function ways_on(screens: readonly Screen[], go_on: () => unknown, give_up?: () => void) {
  /** Returns whether all was saved. */
  const save = async (is_wanted: () => boolean) => {
    // The second save stores what the user typed during the first. If they closed the question, they stay.
    const save_now = async () => (await save_all(screens)) && is_wanted();
    if (!(await save_now()) || !(await save_now())) return false;
    await go_on();
    return true;
  };
  const discard = () => {
    screens.forEach(note_discarded);
    give_up?.();
    return go_on();
  };
  // Some changes can't be saved alone, such as the values for a step of a workflow.
  return { are_saved: screens.every(can_save), save, discard, about: in_lines(names_of(screens)) };
}

/** Users may have left these screens long ago, and would discard what they don't remember. */
export function names_of(screens: readonly Screen[]): string[] {
  const names = screens.map(screen => {
    try {
      return screen.name_of_edits;
    } catch {
      return screen.view.title ?? '';
    }
  });
  return names.filter(Boolean);
}
const in_lines = (names: readonly string[]) =>
  names.map(name => `<p><b>${escape_text(name)}</b></p>`).join('');

/** The form of a row writes into the list that holds the row, so it needs no save action. */
export function can_save(screen: Screen): boolean {
  try {
    return !has_edits(screen) || screen.has_drafts || !!screen.default_save_action || !!screen.field_instance;
  } catch {
    return false;
  }
}

async function save_all(screens: readonly Screen[]): Promise<boolean> {
  for (const screen of screens) {
    if (has_edits(screen) && !(await screen.save_before_reload())) return tell_unsaved(screen);
    const { editor } = screen;
    if (!editor || !editor.pending_changes.size) continue;
    await editor.save_pending_changes();
    if (editor.pending_changes.size) return false;
  }
  return true;
}

/** The reason alone, such as a missing value, doesn't tell which of several records was not saved. */
function tell_unsaved(screen: Screen): false {
  // The server may have done the save, although no answer came.
  if (records_in(screen).some(({ work }) => work.lost)) return false;
  const { connection, name_of_edits: name, notifications } = screen;
  const message = translated(connection.locale, 'Not saved: {name}', { name: String(name) });
  if (name) notifications.addSnack({ message, level: 'error' });
  return false;
}

// When the server ends a session.

/** The unsaved changes of a session that the server has ended, and what is needed to continue them. */
interface Work {
  /** The user's id, and the address of the server. */
  owner: string;
  company: string;
  token: string;
  screens: Screen[];
  /** The place of each form in its list. */
  places: Connection['navigation_sessions'];
  comment?: Pick<NoteCaptureHandler, 'field' | 'record' | 'text' | 'label'>;
}

/** Interrupted work waits until its user is back, and is saved for the company for which it was done. */
const interrupted = new WeakMap<Connection, Work[]>();

function owner_of({ user_context, api_path }: Connection): string | undefined {
  const id = user_context && user_context.base_values.id;
  return id ? `${id} ${api_path}` : undefined;
}

/** True when closing the page would lose something. */
export const holds_unsaved = (connection: Connection): boolean =>
  anyScreenDirty(connection.main_screen_group) || !!interrupted.get(connection)?.length;

/** Asks before the user goes to another server, because interrupted work would be lost with this connection. */
export function ask_before_other_server(connection: Connection, go_on: () => unknown) {
  if (!interrupted.get(connection)?.length) return go_on();
  ask_person(
    connection,
    'Unsaved changes wait here until their author signs in again. Discard them?',
    [
      ['Discard', 'secondary', go_on],
      ['Cancel', 'transparent_border'],
    ],
    { once: true },
  );
}

/** Keeps the unsaved changes when the server ends the session. Call this while the session is still complete. */
export function interrupt_work(connection: Connection) {
  const { user_context, main_screen_group: group, token, navigation_sessions } = connection;
  const owner = owner_of(connection);
  if (group && group.attachment_capture_handler) group.attachment_capture_handler.put_aside();
  // Dialogs are kept with their screen. The visible screen comes last, because the last one is shown again.
  const in_sight = (screen: Screen) => Number(!!group && group.active_screen === screen);
  const screens = screens_of(group)
    .filter(screen => unsaved_in(screen).length)
    .sort((one, other) => in_sight(one) - in_sight(other));
  if (!owner || !user_context || !group || !screens.length) return;
  const note = group.note_capture_handler;
  const { company } = user_context;
  const lists = new Set(screens.map(({ view_group_info }) => view_group_info && String(view_group_info.id)));
  const places = new Map([...navigation_sessions].filter(([list]) => lists.has(list)));
  const work: Work = { owner, company, token, screens, places };
  if (note && note.commented_screen) {
    const { field, record, text, label } = note;
    work.comment = { field, record, text, label };
  }
  interrupted.set(connection, [...(interrupted.get(connection) ?? []), work]);
}

/** Called after a sign-in. Continues what an earlier session of this user has left. */
export function take_up_work(connection: Connection) {
  if (!owner_of(connection)) return;
  session_services.unsent_of?.(connection).go_on();
  session_services.unsent_files?.(connection).go_on();
  resume_work(connection);
  session_services.kept_forms?.(connection).go_on();
}

/** Shows interrupted screens again, with their edits and dialogs, once their user is back in the same company. */
export function resume_work(connection: Connection) {
  const { user_context, main_screen_group: group } = connection;
  const owner = owner_of(connection);
  const all = interrupted.get(connection) ?? [];
  const own = all.filter(work => work.owner === owner);
  if (!own.length || !user_context || !group) return;
  const key_of = ({ id, view }: Screen) => view.custom_id || id;
  const is_taken = (screen: Screen) => {
    const shown = !begun_at(screen) && group.screens.get(key_of(screen));
    return !!shown && shown !== screen && unsaved_in(shown).length > 0;
  };
  const resumed = own.filter(
    ({ company, screens }) => company === user_context.company && !screens.some(is_taken),
  );
  interrupted.set(
    connection,
    all.filter(work => !resumed.includes(work)),
  );
  runInAction(() => {
    for (const { token, screens, places, comment } of resumed) {
      renew_session(token, connection.token);
      for (const [list, place] of places) connection.navigation_sessions.set(list, place);
      for (const screen of screens) {
        const begun = begun_at(screen);
        screen.group = group;
        if (begun) group.begun.set(screen, begun);
        else {
          group.screens.set(key_of(screen), screen);
          group.active_screen = screen;
        }
      }
      const note = group.note_capture_handler;
      if (comment && note) Object.assign(note, comment, { active: true });
    }
  });
  for (const screen of resumed.flatMap(({ screens }) => screens).flatMap(with_opened))
    in_background(screen.resume());
  const is_elsewhere = own.some(({ company }) => company !== user_context.company);
  // A calendar takes a move back when the session ends, so its screen may have no unsaved changes any more.
  const is_here = resumed.some(({ screens }) => screens.some(screen => unsaved_in(screen).length));
  if (!is_here && !is_elsewhere) return;
  const message = is_here
    ? 'Your unsaved changes are still here.'
    : 'You have unsaved changes in another company.';
  connection.notifications.addSnack({ message: translated(connection.locale, message), level: 'info' });
}
