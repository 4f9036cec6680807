import { runInAction } from 'mobx';
import type { Screen } from '../../screens/screen/screen';
import type { RecordId } from '../types';
import type { Record } from './record';
import { latest_record, latest_records } from './replacing';
import type { Pressed } from './runs';

/** The work of an action on one record, which the screen doesn't show yet. */
export interface Work {
  readonly id: RecordId;
  /** The buttons and actions that have done it. They are busy until the record was read. */
  readonly by: readonly Pressed[];
  /** True until the server has answered. What is read meanwhile doesn't show the work. */
  readonly is_running?: true;
}

/** Why a button takes no press: the user can't see yet what a former press has done. */
export interface Busy {
  /** When that press was, in `uptime`. */
  readonly since: number;
  /** True if another button of the form was pressed. */
  readonly by_other: boolean;
}

/** `button` is what `one_run` got as its last argument. */
export const busy_by = (runs: readonly Pressed[], button: string): Busy | undefined =>
  runs.length
    ? {
        since: Math.min(...runs.map(({ began }) => began)),
        by_other: !runs.some(run => run.button === button),
      }
    : undefined;

/** Set while the form is on its way to another record. The lists in the form are covered together with it. */
export const step_under_way = ({ data, field_instance, parent }: Screen): Pressed | undefined =>
  data.step ?? ((field_instance && parent && parent.data.step) || undefined);

/**
 * What this button or action has done, until the records show it. Only a form that was read again shows what can be done
 * next, so there all buttons wait for each other. `records` is a function because thousands may be selected.
 */
export function not_shown(screen: Screen, what: string, records: () => readonly Record[]): Pressed[] {
  const step = step_under_way(screen);
  if (step) return [step];
  const works = [...screen.acted_on].filter(({ by }) =>
    by.some(run => screen.single_record || run.what === what || run.button === what),
  );
  if (!works.length) return [];
  const ids = new Set(latest_records(records()).map(({ id }) => id));
  return [...new Set(works.filter(({ id }) => ids.has(id)).flatMap(({ by }) => by))];
}

/** Lets buttons wait for what is sent to the server now, until the returned function is called. */
export function work_sent(
  { acted_on }: Screen,
  records: readonly Record[],
  by: readonly Pressed[],
): () => void {
  const works = records.map(
    (record): Work => ({
      // A save gives a new record its id.
      get id() {
        return latest_record(record).id;
      },
      by,
      is_running: true,
    }),
  );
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
  const works = [...acted_on].filter(({ is_running }) => !is_running);
  return () =>
    runInAction(() => {
      for (const work of works) acted_on.delete(work);
    });
}
