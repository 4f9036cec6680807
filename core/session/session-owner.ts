import { observable } from 'mobx';
import { made_once } from '../expr/common/made-once';
import type { Connection } from './connection/connection';
import type { UserContextValues } from './types';

/** Something that belongs to the session in which it began and ends with it, such as a screen or a conversation. */
export interface Owner {
  connection: Connection;
}

/** An object that ends with the screens of a session, for data that must not reach the next user. */
export const session_of = ({ connection }: Owner): object => connection.main_screen_group || connection;

/** The session token under which each owner began. Kept here, because scripts can read the members of a screen. */
const tokens = new WeakMap<Owner, string>();

/** For sessions that the same user has continued: the old token, and the token that replaced it. */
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
  tokens.set(owner, owner.connection.token);
  return owner;
}

/** The current session as an owner, for work that waits for something and has no owner of its own. */
export const this_session = (connection: Connection): Owner => begin_in_session({ connection });

/** Whether the user has signed out since the owner began. An owner that began without a session never ends. */
export function is_session_over(owner: Owner): boolean {
  const token = tokens.get(owner);
  return !!token && current_token(token) !== owner.connection.token;
}

/** Identifies the signed-in user. Empty if nobody is signed in. */
export const person_in = ({ user_context }: Connection): string =>
  String((user_context && user_context.base_values.id) || '');

/** The company for which the user works now. */
export const company_in = ({ user_context }: Connection): string =>
  String((user_context && user_context.company) || '');

/**
 * Makes one object for each user on a server. It outlives their sessions, so users who return find it as it was. Before the
 * user context is there, only the caller can know the `user`.
 */
export function one_for_each_person<T extends Owner>(make: (connection: Connection, person: string) => T) {
  const all = new WeakMap<Connection, Map<string, T>>();
  return (connection: Connection, user?: UserContextValues['id']): T => {
    const person = String(user ?? person_in(connection));
    const known = made_once(all, connection, () => new Map());
    const key = `${person} ${connection.api_path}`;
    const former = known.get(key);
    // Without a user id, the next session may belong to another user.
    const own = former && (person || !is_session_over(former)) ? former : make(connection, person);
    known.set(key, own);
    return own;
  };
}
