import type { Screen } from '../../screens/screen/screen';
import { succeeded } from '../../session/requests/answers';
import { tell_failure } from '../../session/requests/failures';
import { is_same_record } from '../same-record';
import { names_in_message } from './name';
import type { Record } from './record';

/** An action whose own work has not begun yet. */
interface Waiting {
  records: readonly Record[];
  /** Set if the server gave no answer about their edits. */
  is_unanswered?: true;
}
const waiting = new Set<Waiting>();

/** The records around the lines of this screen, which are saved together with the lines. */
const around = ({ field_instance, parent, parent_record }: Screen): Record[] => [
  ...(parent_record ? [parent_record] : []),
  ...(field_instance && parent ? around(parent) : []),
];

/**
 * Runs what an action needs before its own work, such as a save. If that gets no answer, the work isn't done, and the user
 * may have gone on to another record. So the message names the records of the action.
 */
export async function before_work<T>(
  screen: Screen,
  given: readonly Record[],
  step: () => Promise<T>,
): Promise<T> {
  const action: Waiting = { records: [...given, ...around(screen)] };
  const name = names_in_message(screen, given);
  waiting.add(action);
  try {
    const result = await step();
    // The lost answer may concern what was typed later.
    if (action.is_unanswered) tell_failure(screen, succeeded(result) ? 'repeat' : 'not_done', name);
    return result;
  } finally {
    waiting.delete(action);
  }
}

/** Tells the user that the server gave no answer about the record's edits, and what that means for their work. */
export function tell_no_answer(record: Record) {
  const { screen, work } = record;
  const concerned = [record, ...around(screen)];
  const action = [...waiting].find(({ records }) =>
    records.some(each => concerned.some(other => is_same_record(each, other))),
  );
  if (action) action.is_unanswered = true;
  else tell_failure(screen, work.takes_back ? 'unreachable' : 'repeat');
}
