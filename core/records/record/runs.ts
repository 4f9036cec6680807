import { type ObservableSet, observable, runInAction, when } from 'mobx';
import { uptime } from '../../expr/clock';
import { made_once } from '../../expr/common/made-once';
import { button_behind, script_run } from '../../expr/scripts/caller';
import type { Screen } from '../../screens/screen/screen';
import { note_running } from '../../session/running-work';
import { session_of } from '../../session/session-owner';
import { discards_in } from '../../session/unsaved-work';
import type { RecordGroup } from '../record-group';
import { saved_somewhere } from '../record-ids';
import { let_script_go } from './before-save';
import { is_record_dirty } from './edits';
import { in_place_of } from './group-row';
import type { Record } from './record';
import { latest_record, latest_records, server_id } from './replacing';
import { embedded_list, shown_lists } from './values';

/** A record whose edits a run has sent. `edits` grows with each edit of the record or its lists. */
interface Taken {
  record: Record;
  edits: number;
}

function taken_now(record: Record): Taken {
  const in_lists = shown_lists(record).map(field => embedded_list(field)?.changes ?? 0);
  return { record, edits: in_lists.reduce((sum, count) => sum + count, record.work.edits.position) };
}

/** True if the record has unsaved edits that the run has not sent. */
function has_more(taken: Taken, given: Record): boolean {
  const record = latest_record(given);
  if (!is_record_dirty(record)) return false;
  return record !== taken.record || taken_now(record).edits > taken.edits;
}

/**
 * False if the work saves nothing. Otherwise, when a second run begins: at once, if the records queue their saves
 * themselves, or after the first run.
 */
export type Saves = false | 'at once' | 'after the former';

/** What was pressed. */
export interface Pressed {
  what: string;
  /** The button that the user has pressed for it, or for the script that does it. Not set for a save before an action. */
  button?: string;
  /** When it began, in `uptime`. */
  began: number;
}

/** For `RecordGroup.step`: a press on an arrow. */
export const begin_step = (): Pressed => ({ what: 'step', began: uptime() });

/** An action or a save on some records, from the press until it is done. */
export interface Run extends Pressed {
  records: readonly Record[];
  saves: Saves;
  /** Only for work that saves: the records as they were sent. Not set before that. */
  taken?: Taken[];
  done: Promise<unknown>;
}
/** Work that saves calls this when it sends the records. What is typed later needs another run. */
export type Takes = (records: readonly Record[]) => void;

const all_runs = new WeakMap<object, ObservableSet<Run>>();

/**
 * Runs by the session that they end with. Saves are kept by the connection: a save that is still running matters
 * after another user has signed in, too.
 */
const runs_in = (place: object) => made_once(all_runs, place, () => observable.set<Run>([], { deep: false }));

/** The same for all `Record` objects of one record. A reload makes a new object, and each screen has its own. */
function identity(record: Record): unknown {
  const { screen, id } = record;
  if (!saved_somewhere(id)) return record;
  const model = (screen.data_origin === 'model_mixin' && record.get_value('model')) || screen.model;
  return `${model},${server_id(screen, record)}`;
}

function are_same(former: readonly Record[], records: readonly Record[]): boolean {
  if (former.length !== records.length) return false;
  const wanted = new Set(latest_records(former).map(identity));
  return latest_records(records).every(record => wanted.has(identity(record)));
}

/** True if the run works on some of the records. A run without records counts for others without records. */
function is_on(run: Run, records: readonly Record[]): boolean {
  const ids = new Set(latest_records(run.records).map(identity));
  return records.length ? latest_records(records).some(record => ids.has(identity(record))) : !ids.size;
}

const find_run = (place: object, what: string, records: readonly Record[]): Run | undefined =>
  [...runs_in(place)].findLast(run => run.what === what && are_same(run.records, records));

/** The runs of this work on any of these records. `records` is a function because thousands may be selected. */
export const under_way = (screen: Screen, what: string, records: () => readonly Record[]): Run[] =>
  [...runs_in(session_of(screen))].filter(run => run.what === what && is_on(run, records()));

/** The buttons and actions that are running on any of these records. */
export const at_work_on = (screen: Screen, records: readonly Record[]): Run[] =>
  [...runs_in(session_of(screen))].filter(run => !run.saves && run.what !== a_save && is_on(run, records));

/** The records on which no action is running. Saves don't count. */
export function without_running(screen: Screen, records: readonly Record[]): readonly Record[] {
  const runs = [...runs_in(session_of(screen))].filter(({ what, saves }) => !saves && what !== a_save);
  if (!runs.length) return records;
  const running = new Set(runs.flatMap(run => latest_records(run.records)).map(identity));
  return records.filter(record => !running.has(identity(record)));
}

/** Waits until no action is running on the records. */
export const actions_ended = (screen: Screen, records: readonly Record[]): Promise<void> =>
  when(() => ![...runs_in(session_of(screen))].some(run => run.what !== a_save && is_on(run, records)));

/** True if some of the records have edits that the run doesn't save. */
function leaves_out({ saves, taken, records: of }: Run, records: readonly Record[]): boolean {
  if (!saves) return false;
  // Another screen has its own object of the record, with other edits.
  const given = new Set(latest_records(of));
  const gone = new Map(taken?.map(each => [identity(latest_record(each.record)), each]));
  const covers = (record: Record) => {
    const sent = gone.get(identity(record));
    if (taken) return !!sent && !has_more(sent, record);
    return given.has(record) || !is_record_dirty(record);
  };
  return !latest_records(records).every(covers);
}

function join<Result>(
  place: object,
  what: string,
  records: readonly Record[],
  work: (takes: Takes) => Promise<Result>,
  saves: Saves,
  button?: string,
): Promise<Result> {
  let_script_go();
  const runs = runs_in(place);
  const former = find_run(place, what, records);
  if (former && !leaves_out(former, records)) return former.done as Promise<Result>;
  const pressed = script_run() ? button_behind(script_run()) : button;
  const run = { what, button: pressed, began: uptime(), records, saves } as Run;
  const begin = () =>
    work(taken => {
      if (saves) run.taken = taken.map(taken_now);
    });
  const done = former && saves !== 'at once' ? former.done.then(begin, begin) : begin();
  run.done = done.finally(() => runInAction(() => runs.delete(run)));
  note_running(place, run.done);
  runInAction(() => runs.add(run));
  return run.done as Promise<Result>;
}

/**
 * Runs `work` on the same records only once at a time. A second press during the run gets its result. Work that saves
 * runs again afterwards if the user has typed more since it called `takes`.
 */
export const one_run = <Result>(
  screen: Screen,
  what: string,
  records: readonly Record[],
  work: (takes: Takes) => Promise<Result>,
  saves: Saves = false,
  button?: string,
): Promise<Result> => join(session_of(screen), what, records, work, saves, button);

const a_save = 'save';

/** Saves a record after its earlier saves have ended, whichever screen they come from. */
export const in_turn = <Result>(
  record: Record,
  save: (record: Record, takes: Takes) => Promise<Result>,
): Promise<Result> =>
  join(
    record.screen.connection,
    a_save,
    [record],
    takes => save(latest_record(record), takes),
    'after the former',
  );

/** Ends when no save of the record is running, whether it succeeded or not. */
export async function saves_ended(record: Record): Promise<void> {
  const find = () => find_run(record.screen.connection, a_save, [record]);
  // Another save may have followed.
  for (let run = find(); run; run = find()) await run.done.catch(() => {});
}

/** True while the record is being saved, or an action runs on it. */
export const is_at_work = (record: Record): boolean =>
  [record.screen.connection, session_of(record.screen)]
    .flatMap(place => [...runs_in(place)])
    .some(run => are_same(run.records, [record]));

/** Rows that are saved one after the other. */
interface Queue {
  records: ReadonlySet<Record>;
  /** False once the user has discarded the edits that still wait. */
  is_wanted(): boolean;
}
const queues = new Set<Queue>();

/** Saves one record after the other until one fails. Those that wait stay in their list, whatever is searched. */
export async function save_in_turn(
  screen: Screen,
  records: readonly Record[],
  save: (record: Record) => Promise<boolean>,
): Promise<boolean> {
  const discards = discards_in(screen);
  const queue = { records: new Set(records), is_wanted: () => discards_in(screen) === discards };
  queues.add(queue);
  try {
    for (const record of records) if (!queue.is_wanted() || !(await save(record))) return false;
    return true;
  } finally {
    queues.delete(queue);
  }
}

/**
 * Rows that were read during a save may be older than it. So rows that are being saved stay in the list until their
 * own answer comes. A form doesn't keep its record, because the user may have reloaded it to discard edits.
 */
export function keep_rows_in_saving(group: RecordGroup, read: readonly Record[]): Record[] {
  if (group.single_record) return [...read];
  const kept = new Map<unknown, Record>();
  for (const { what, records, taken } of runs_in(group.screen.records_screen.connection)) {
    // If there are no screens yet, `session_of` gives the connection, so other work is here, too.
    if (what !== a_save) continue;
    const [record] = latest_records(records);
    if (group.records.includes(record) && !(taken && has_more(taken[0], record))) kept.set(record.id, record);
  }
  for (const { records, is_wanted } of queues)
    if (is_wanted()) for (const record of group.records) if (records.has(record)) kept.set(record.id, record);
  return in_place_of(read, row => kept.get(row.id));
}
