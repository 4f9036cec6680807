import { type ObservableSet, observable, runInAction } from 'mobx';
import type { Screen } from '../../screens/screen/screen';
import { is_record_dirty } from '../record/edits';
import type { Record } from '../record/record';
import { latest_record, latest_records } from '../record/replacing';
import { has_more, type Taken, taken_now } from '../record/turns';
import { saved_somewhere } from '../record-ids';

/** Saves of records take their own turns, which other screens join. Other work that saves follows the run before it. */
export type Saves = false | 'in turns' | 'after the former';

interface Run {
  what: string;
  records: readonly Record[];
  saves: Saves;
  /** Of work that saves, from the moment on at which it takes along what was typed. */
  taken?: Taken[];
  done: Promise<unknown>;
}

/** They end with the screens of their session. */
const all_runs = new WeakMap<object, ObservableSet<Run>>();

function runs_of({ connection }: Screen): ObservableSet<Run> {
  const session = connection.main_screen_group || connection;
  const runs = all_runs.get(session) ?? observable.set<Run>([], { deep: false });
  all_runs.set(session, runs);
  return runs;
}

/** Reading a record again makes another object of it. */
const identity = (record: Record) => (saved_somewhere(record.id) ? record.id : record);

function are_same(former: readonly Record[], records: readonly Record[]): boolean {
  if (former.length !== records.length) return false;
  const wanted = new Set(latest_records(former).map(identity));
  return latest_records(records).every(record => wanted.has(identity(record)));
}

function find_run(screen: Screen, what: string, records: readonly Record[]): Run | undefined {
  return [...runs_of(screen)].findLast(run => run.what === what && are_same(run.records, records));
}

/**
 * Whether this is being done with these records: the button shows it. The records are only gathered where something of
 * the kind runs: thousands may be selected.
 */
export const is_under_way = (screen: Screen, what: string, records: () => readonly Record[]): boolean =>
  [...runs_of(screen)].some(run => run.what === what && are_same(run.records, records()));

/** Whether some of the records hold more than the run takes along. */
function leaves_out(run: Run, records: readonly Record[]): boolean {
  if (!run.saves) return false;
  const { taken } = run;
  // Another screen has an object of its own, with other edits.
  const given = new Set(latest_records(run.records));
  const gone = new Map(taken?.map(each => [identity(latest_record(each.record)), each]));
  const covers = (record: Record) => {
    const sent = gone.get(identity(record));
    if (taken) return !!sent && !has_more(sent, record);
    return given.has(record) || !is_record_dirty(record);
  };
  return !latest_records(records).every(covers);
}

/**
 * Does one thing with the same records once at a time: who asks for it again meanwhile, by a second press, takes part
 * in it. Work that saves is done once more for what was typed since it called `takes`.
 */
export function one_run<Result>(
  screen: Screen,
  what: string,
  records: readonly Record[],
  work: (takes: (records: readonly Record[]) => void) => Promise<Result>,
  saves: Saves = false,
): Promise<Result> {
  const runs = runs_of(screen);
  const former = find_run(screen, what, records);
  if (former && !leaves_out(former, records)) return former.done as Promise<Result>;
  const run = { what, records, saves } as Run;
  const begin = () =>
    work(taken => {
      if (saves) run.taken = taken.map(taken_now);
    });
  const done = former && saves !== 'in turns' ? former.done.then(begin, begin) : begin();
  run.done = done.finally(() => runInAction(() => runs.delete(run)));
  runInAction(() => runs.add(run));
  return run.done as Promise<Result>;
}
