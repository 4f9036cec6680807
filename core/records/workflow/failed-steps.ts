import { type ObservableMap, observable } from 'mobx';
import { made_once } from '../../expr/common/made-once';
import type { Screen } from '../../screens/screen/screen';
import { session_of } from '../../session/session-owner';
import type { RecordId, WorkflowWait } from '../types';

/** Why the last workflow step of a record has failed. The message disappears soon, and the user may be elsewhere. */
const all_failures = new WeakMap<object, ObservableMap<string, string>>();

const failures = (screen: Screen) =>
  made_once(all_failures, session_of(screen), () => observable.map<string, string>({}, { deep: false }));

const key_of = ({ model, id }: NonNullable<WorkflowWait['record']>) => `${model},${id}`;

/** Without a message, the failure is forgotten, because the next step has begun. */
export function note_failed_step(screen: Screen, { record }: WorkflowWait, message?: string) {
  if (!record) return;
  if (message) failures(screen).set(key_of(record), message);
  else failures(screen).delete(key_of(record));
}

export const failed_step = (screen: Screen, id: RecordId): string | undefined =>
  failures(screen).get(key_of({ model: screen.model, id }));

export const forget_failed_step = (screen: Screen, id: RecordId) =>
  failures(screen).delete(key_of({ model: screen.model, id }));
