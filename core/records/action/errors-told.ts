import type { Connection } from '../../session/connection/connection';
import type { SnackNotification } from '../../session/notices/snacks';
import { succeeded } from '../../session/requests/answers';
import { told_unreachable } from '../../session/requests/failures';
import type { Record } from '../record/record';
import { is_same_record } from '../same-record';

/** The errors that the user has seen, with the records on which an action had failed. */
const failed_on = new WeakMap<SnackNotification, readonly Record[]>();

/** Removes the errors that don't hold any more once the server has answered about these records. */
export function drop_errors(
  connection: Connection,
  records: readonly Record[],
  among: readonly SnackNotification[] = connection.notifications.snack_queue,
) {
  const unreachable = told_unreachable(connection);
  const is_outdated = (error: SnackNotification) => {
    const failed = failed_on.get(error) ?? [];
    // An error about several records still holds for those that were not worked on.
    const are_all_done = failed.every(one => records.some(other => is_same_record(one, other)));
    return unreachable.includes(error) || (failed.length > 0 && are_all_done);
  };
  for (const error of among.filter(is_outdated)) error.remove();
}

/**
 * Call this at a press, and the result when the work has ended. If it succeeded, earlier errors about the records
 * disappear: the user would think that the corrected values were refused, too.
 */
export function watch_errors(connection: Connection, records: readonly Record[]) {
  const { notifications } = connection;
  const before = [...notifications.snack_queue];
  return (result: unknown) => {
    if (succeeded(result)) return drop_errors(connection, records, before);
    // Other work may have failed meanwhile, with an error about its own records.
    for (const snack of notifications.snack_queue)
      if (snack.level === 'error' && !before.includes(snack) && !failed_on.has(snack))
        failed_on.set(snack, records);
  };
}
