import { runInAction } from 'mobx';
import type { Screen } from '../screens/screen/screen';
import type { Connection } from './connection/connection';
import { files_aside } from './files-aside';
import { ask_person } from './questions';
import type { ScreenGroup } from './screen-group';
import { session_services } from './services';
import { renew_session } from './session-owner';
import { translated } from './translated';

/**
 * What a person has changed and not saved: the one answer for leaving, refreshing, signing out, a session that the
 * server ends and a page that is closed.
 */

/** In the records of a screen, or in what its editor keeps beside them. Defaults alone are no loss. */
export const has_edits = (screen: Screen): boolean =>
  screen.has_drafts || (screen.is_dirty && !screen.shows_only_defaults);

/** A group that a script has made may lack them. */
const screens_of = (group: ScreenGroup | false | null | undefined): Screen[] =>
  group && group.screens ? [...group.screens.values()] : [];

/** The screens that hold something unsaved, in this one and all that it has opened: dialogs before what they cover. */
export function unsaved_in(screen: Screen): Screen[] {
  try {
    const is_designed = !!screen.editor && screen.editor.pending_changes.size > 0;
    return [...opened_in(screen), ...(is_designed || has_edits(screen) ? [screen] : [])];
  } catch {
    // The screen of a custom view has failed. What can't be read may be work, and must not hold anybody there.
    return [screen];
  }
}

function opened_in({ modal_childs, field_childs, tiles }: Screen): Screen[] {
  return [
    // What is typed into an embedded list, or into the form of its row, belongs to the record around it.
    ...screens_of(field_childs).flatMap(opened_in),
    ...screens_of(modal_childs).flatMap(child =>
      child.field_instance ? opened_in(child) : unsaved_in(child),
    ),
    ...screens_of(tiles).flatMap(unsaved_in),
  ];
}

const unsaved_of = (group: ScreenGroup | false | null | undefined) => screens_of(group).flatMap(unsaved_in);

export const anyScreenDirty = (group: ScreenGroup | false | null | undefined): boolean =>
  unsaved_of(group).length > 0;

/** The group forgets its screens, which are made anew when they are opened again. Those with unsaved work stay. */
export function forget_screens(group: ScreenGroup) {
  for (const [key, screen] of [...group.screens]) if (!unsaved_in(screen).length) group.removeScreen(key);
}

// Asking.

/** Goes on once what is unsaved there is saved or given up. `give_up` is for forms that outlive their leaving. */
export function ask_before_leaving(screen: Screen, go_on: () => void, give_up?: () => void) {
  const question = 'You have unsaved changes. Save them before leaving this form?';
  ask_to_save(screen.connection, question, unsaved_in(screen), go_on, give_up);
}

/** Ends the session, once nothing that was typed would be lost with it unasked. */
export function sign_out(connection: Connection) {
  const question = 'You have unsaved changes. Save them before signing out?';
  const screens = unsaved_of(connection.main_screen_group);
  ask_to_save(connection, question, screens, () => ask_about_messages(connection));
}

/** What was saved without network stays on the device, for whoever comes back. */
function ask_about_offline_work(connection: Connection) {
  const { locale, db_handler, offline_mode } = connection;
  const count = db_handler?.pending_transaction_qty ?? 0;
  const aside = files_aside(connection);
  const files = aside.files.length;
  if (!count && !files && !(offline_mode && db_handler)) return connection.logout();
  const t = (text: string, number = 0) => translated(locale, text, { count: number });
  const sentences = [
    count && t('Changes that have not reached the server: {count}.', count),
    files && t('Files that have not reached the server: {count}.', files),
    (count || files) &&
      t(
        files && !aside.are_kept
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

/** They can't be saved: they go out by themselves, as long as their author is signed in. */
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
) {
  if (!screens.length) return go_on();
  const save = async () => {
    // People type on while a slow save runs: that is saved, too.
    if ((await save_all(screens)) && (await save_all(screens))) go_on();
  };
  const discard = () => {
    give_up?.();
    go_on();
  };
  // What is typed for a step of a workflow, for one, only goes out with the step.
  const are_saved = screens.every(can_save);
  ask_person(
    connection,
    are_saved ? question : 'You have unsaved changes. Discard them?',
    [
      ...(are_saved ? [['Save', 'primary', save] as const] : []),
      ['Discard', 'secondary', discard],
      ['Cancel', 'transparent_border'],
    ],
    // A question that is left over would be about a form that is gone.
    { once: true },
  );
}

/** The form of a row writes into the list that holds the row. */
function can_save(screen: Screen): boolean {
  try {
    return !has_edits(screen) || screen.has_drafts || !!screen.default_save_action || !!screen.field_instance;
  } catch {
    return false;
  }
}

async function save_all(screens: readonly Screen[]): Promise<boolean> {
  for (const screen of screens) {
    if (has_edits(screen) && !(await screen.save_before_reload())) return false;
    const { editor } = screen;
    if (!editor || !editor.pending_changes.size) continue;
    await editor.save_pending_changes();
    if (editor.pending_changes.size) return false;
  }
  return true;
}

// A session that the server ends.

interface Work {
  owner: string;
  token: string;
  screens: Screen[];
}

/** Who works on each connection, and what somebody was typing when the server ended the session. */
const owners = new WeakMap<Connection, string>();
const interrupted = new WeakMap<Connection, Work>();

/** The server has ended the session in the middle of somebody's work. Call it while the session still stands. */
export function interrupt_work(connection: Connection) {
  const owner = owners.get(connection);
  // Dialogs come along with the screen that has opened them.
  const screens = screens_of(connection.main_screen_group).filter(screen => unsaved_in(screen).length);
  if (owner && screens.length) interrupted.set(connection, { owner, token: connection.token, screens });
}

/** What was interrupted is there again, edits and dialogs and all, if the same person has come back. */
export function take_up_work(connection: Connection, user: number | undefined) {
  const work = interrupted.get(connection);
  interrupted.delete(connection);
  if (!user) return;
  session_services.unsent_of?.(connection).go_on();
  files_aside(connection).go_on();
  const owner = `${user} ${connection.api_path}`;
  owners.set(connection, owner);
  const group = connection.main_screen_group;
  if (work?.owner !== owner || !group) return;
  renew_session(work.token, connection.token);
  runInAction(() => {
    for (const screen of work.screens) {
      screen.group = group;
      group.screens.set(screen.view.custom_id || screen.id, screen);
      group.active_screen = screen;
    }
  });
  const message = translated(connection.locale, 'Your unsaved changes are still here.');
  connection.notifications.addSnack({ message, level: 'info' });
}
