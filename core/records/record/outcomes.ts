import { runInAction } from 'mobx';
import type { Screen } from '../../screens/screen/screen';
import type { RecordId } from '../types';
import type { Record } from './record';
import { latest_records } from './replacing';

/** The work of an action on one record, which the screen doesn't show yet. */
export interface Work {
  readonly id: RecordId;
  /** The buttons and actions that have done it, as `one_run` names them. They are busy until the record was read. */
  readonly by: readonly string[];
}

/**
 * True until the records show what this button or action has done. Only a form that was read again shows what can be done
 * next, so there all buttons wait for each other. `records` is a function because thousands may be selected.
 */
export function awaits_outcome(screen: Screen, what: string, records: () => readonly Record[]): boolean {
  const works = [...screen.acted_on].filter(({ by }) =>
    screen.single_record ? by.length : by.includes(what),
  );
  if (!works.length) return false;
  const ids = new Set(latest_records(records()).map(({ id }) => id));
  return works.some(({ id }) => ids.has(id));
}

/** Lets buttons wait for what is sent to the server now, until the returned function is called. */
export function work_sent(
  { acted_on }: Screen,
  records: readonly Record[],
  by: readonly string[],
): () => void {
  const works = records.map(({ id }) => ({ id, by }));
  runInAction(() => {
    for (const work of works) acted_on.add(work);
  });
  return () =>
    runInAction(() => {
      for (const work of works) acted_on.delete(work);
    });
}

/**
 * Call this when records are requested, and the returned function when the answer is shown. Work that was done during the
 * request may be missing in the answer, so its buttons go on waiting.
 */
export function work_to_show({ acted_on }: Screen): () => void {
  const works = [...acted_on];
  return () =>
    runInAction(() => {
      for (const work of works) acted_on.delete(work);
    });
}
