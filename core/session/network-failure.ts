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

/**
 * The same, where the answer of a write says so. Equal messages share one snack, so every step of one operation
 * may call this. Answers the answer, for use in a chain.
 */
export function tellNetworkFailure<T>(connection: Connection, answer: T): T {
  if (failedAtNetwork(answer)) tellUnsent(connection);
  return answer;
}

/**
 * The connection was cut while a new record was on its way. With the device still connected the server may have
 * stored it and only the answer got lost, and nothing in a second request would tell it that it knows the record.
 */
export async function tellLostCreation(connection: Connection): Promise<void> {
  if (!(await connection.status_getter().catch(() => true))) return tellUnsent(connection);
  tell(
    connection,
    "Can't reach the server. Your changes are kept. It may have stored this record: look before you save it again.",
  );
}

/** Tells that something the user asked for could not be read. */
export function tellUnreachable(connection: Connection): void {
  tell(connection, "Can't reach the server. Check your connection and try again.");
}
