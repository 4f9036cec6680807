import { failedAtNetwork } from './answers';
import type { Connection } from './connection/connection';

/**
 * Tells the user that a write they asked for never reached the server. Equal messages share one snack, so
 * every step of one operation may call this. Answers the answer, for use in a chain.
 */
export function tellNetworkFailure<T>(connection: Connection, answer: T): T {
  if (failedAtNetwork(answer)) {
    const message = "Can't reach the server. Your changes are kept: try again when you are connected.";
    connection.notifications.addSnack({
      message: connection.locale?.translate(message) ?? message,
      level: 'error',
    });
  }
  return answer;
}

/** Tells that something the user asked for could not be read. */
export function tellUnreachable(connection: Connection): void {
  const message = "Can't reach the server. Check your connection and try again.";
  connection.notifications.addSnack({
    message: connection.locale?.translate(message) ?? message,
    level: 'error',
  });
}
