import { type ObservableMap, observable } from 'mobx';
import type { Screen } from '../../screens/screen/screen';
import type { RecordId, WorkflowWait } from '../types';

/** Why the last step of a record has failed: its message is soon gone, and the person may be elsewhere. */
const all_failures = new WeakMap<object, ObservableMap<string, string>>();

/** They end with the screens of their session. */
function failures({ connection }: Screen): ObservableMap<string, string> {
  const session = connection.main_screen_group || connection;
  const known = all_failures.get(session) ?? observable.map<string, string>({}, { deep: false });
  all_failures.set(session, known);
  return known;
}

const key_of = ({ model, id }: NonNullable<WorkflowWait['record']>) => `${model},${id}`;

/** With the next step, or by a person who has read it, it is over. */
export function note_failed_step(screen: Screen, { record }: WorkflowWait, message?: string) {
  if (!record) return;
  if (message) failures(screen).set(key_of(record), message);
  else failures(screen).delete(key_of(record));
}

export const failed_step = (screen: Screen, id: RecordId): string | undefined =>
  failures(screen).get(key_of({ model: screen.model, id }));

export const forget_failed_step = (screen: Screen, id: RecordId) =>
  failures(screen).delete(key_of({ model: screen.model, id }));
