import { failedAtNetwork } from './answers';
import type { Connection } from './connection/connection';
import { translated } from './translated';

function tell(connection: Connection, message: string) {
  connection.notifications.addSnack({ message: translated(connection.locale, message), level: 'error' });
}

/** Tells the user that a write they asked for never reached the server. */
export function tellUnsent(connection: Connection): void {
  tell(connection, "Can't reach the server. Your changes are kept: try again when you are connected.");
}

/** Tells that something may have been done, though no answer came. */
export function tellUncertain(connection: Connection): void {
  tell(connection, "The server didn't answer. It may have done this: look before you try again.");
}

/**
 * The same as `tellUnsent`, where the answer of a write says so. Equal messages share one snack, so every step of one
 * operation may call this. Answers the answer, for use in a chain.
 */
export function tellNetworkFailure<T>(connection: Connection, answer: T): T {
  if (failedAtNetwork(answer)) tellUnsent(connection);
  return answer;
}

/** Tells that something the user asked for could not be read. */
export function tellUnreachable(connection: Connection): void {
  tell(connection, "Can't reach the server. Check your connection and try again.");
}

/** The same, where something else than the server's answer came back: a gateway's page, a sign-in page of a network. */
export function tellUnreadable(connection: Connection): void {
  tell(connection, "The server's answer can't be used. Try again later.");
}
