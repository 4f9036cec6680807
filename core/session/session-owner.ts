import { observable } from 'mobx';
import { made_once } from '../expr/common/made-once';
import { serve } from '../expr/scripts/caller';
import type { Connection } from './connection/connection';

/** What belongs to the session in which it was begun, and ends with it: a screen, a conversation, a package. */
export interface Owner {
  connection: Connection;
}

/** The token, also for what a script has asked for: it can have the app read members by name, but not call this. */
export const token_of = (connection: Connection): string => serve(false, () => connection.token);

/** What ends with the screens of a session is kept by this: the next person has others. */
export const session_of = ({ connection }: Owner): object => connection.main_screen_group || connection;

/** The token under which each owner was begun. Kept here, as scripts see the members of a screen. */
const tokens = new WeakMap<Owner, string>();

/** Sessions that the same person has gone on with: the token of each, and the one that took its place. */
const successors = observable.map<string, string>();

export function renew_session(former: string, token: string) {
  successors.set(former, token);
  successors.delete(token);
}

function current_token(token: string): string {
  const next = successors.get(token);
  return next ? current_token(next) : token;
}

export function begin_in_session<T extends Owner>(owner: T): T {
  tokens.set(owner, token_of(owner.connection));
  return owner;
}

/** The session as it is now, for work that waits for something and has no owner of its own. */
export const this_session = (connection: Connection): Owner => begin_in_session({ connection });

/** Whether the person in whose session it was begun has signed out since. What was begun without one never ends. */
export function is_session_over(owner: Owner): boolean {
  const token = tokens.get(owner);
  return !!token && current_token(token) !== token_of(owner.connection);
}

/** What outlives the sessions of a person on a server: whoever comes back finds it as it was. */
export function one_for_each_person<T extends Owner>(make: (connection: Connection, person: string) => T) {
  const all = new WeakMap<Connection, Map<string, T>>();
  return (connection: Connection): T => {
    const { user_context, api_path } = connection;
    const person = String((user_context && user_context.base_values.id) || '');
    const known = made_once(all, connection, () => new Map());
    const key = `${person} ${api_path}`;
    const former = known.get(key);
    // Without a name, the next one may be somebody else.
    const own = former && (person || !is_session_over(former)) ? former : make(connection, person);
    known.set(key, own);
    return own;
  };
}
