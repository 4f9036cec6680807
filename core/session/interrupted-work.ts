import { runInAction } from 'mobx';
import type { Screen } from '../screens/screen/screen';
import type { Connection } from './connection/connection';
import { has_edits, type ScreenGroup } from './screen-group';
import { renew_session } from './session-owner';
import { translated } from './translated';

interface Work {
  owner: string;
  token: string;
  screens: Screen[];
}

/** Who works on each connection, and what somebody was typing when the server ended the session. */
const owners = new WeakMap<Connection, string>();
const interrupted = new WeakMap<Connection, Work>();

const edited_screens = (group: ScreenGroup | false) =>
  group ? [...group.screens.values()].filter(screen => has_edits(screen)) : [];

/** The server has ended the session in the middle of somebody's work. Call it while the session still stands. */
export function interrupt_work(connection: Connection) {
  const owner = owners.get(connection);
  const screens = edited_screens(connection.main_screen_group);
  if (owner && screens.length) interrupted.set(connection, { owner, token: connection.token, screens });
}

/** The forms that were interrupted are there again, edits and all, if the same person has come back. */
export function take_up_work(connection: Connection, user: number | undefined) {
  const work = interrupted.get(connection);
  interrupted.delete(connection);
  if (!user) return;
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
