import type { One2ManyField } from '../../fields/one2many/one2many';
import { discards_in } from '../../session/unsaved-work';
import { BinaryValue } from '../holders/binary-value';
import { is_same_record } from '../same-record';
import { next_moment } from './edits';
import type { PendingRequest } from './on-change';
import type { Record } from './record';
import { latest_record } from './replacing';
import { edit_of_script, shown_lists } from './values';

/*
 * What a save waits for, in this order:
 *
 * 1. The same action on the same records, and the former save of the record (`runs.ts`): the server would keep the
 *    older values if that came last, and would create a new record twice.
 * 2. After a save whose answer got lost, whether the server has the record or its new rows (`lost-save.ts`).
 * 3. What may still change the values of the record, of its rows and of their open forms: `Coming`, below, and chosen
 *    files that are being read.
 *
 * All of it ends: requests by their time limit, and scripts after an edit as nobody waits longer for one than
 * `fields/field/change.ts` says. Who adds something to wait for gives it an end, and sees to it that it never waits for
 * the save itself.
 */

/** Somebody has pressed what saves these records, at once or after it has waited for something. */
interface Press {
  records: readonly Record[];
  at: number;
  /** How often its screen had been given up by then. */
  discards: number;
}
/** From the press until the record is sent, or all is over. The oldest comes first. */
const presses = new Set<Press>();

const presses_on = (record: Record): Press[] =>
  [...presses].filter(({ records }) => records.some(each => is_same_record(each, record)));

export function from_press_on<T>(records: readonly Record[], work: () => Promise<T>): Promise<T> {
  const discards = records[0] ? discards_in(records[0].screen) : 0;
  const press = { records, at: next_moment(), discards };
  presses.add(press);
  const running = work();
  const end = () => presses.delete(press);
  running.then(end, end);
  return running;
}
export const is_pressed = (record: Record): boolean => presses_on(record).length > 0;

/** Those that are meant for what this very object holds. Reading the record again makes another one of it. */
const presses_for = (record: Record): Press[] =>
  [...presses].filter(({ records }) => records.some(each => latest_record(each) === record));

export function end_press(record: Record) {
  const [press] = presses_for(record);
  if (press) presses.delete(press);
}

/**
 * A save that still waits leaves out the form of a row that was opened since it was pressed: its text may be given up
 * yet.
 */
export function stays_behind({ form_opened_at }: One2ManyField, record: Record): boolean {
  const last = presses_on(record).at(-1);
  return !!last && last.at < form_opened_at;
}

/** The rows and open forms that go along with a record. */
function going_along(record: Record): Record[] {
  const forms = shown_lists(record)
    .filter(field => !stays_behind(field, record))
    .flatMap(field => field.open_screens.slice(1))
    .flatMap(({ active_record }) => active_record || []);
  const childs = Object.values(record.get_changed_childs_records()).flat();
  return [...forms, ...childs].flatMap(each => [each, ...going_along(each)]);
}

/** Those that are waited for, with the edit that each answers to: fields that change together have the same. */
const scripts = new Set<{ edit: number; let_go: (value?: unknown) => void }>();

/** A script that saves waits for the save, which waits for scripts: from there on, nobody waits for this one. */
export const until_it_saves = (edit: number, done: Promise<unknown>): Promise<unknown> =>
  new Promise(let_go => {
    const script = { edit, let_go };
    scripts.add(script);
    done.finally(() => scripts.delete(script)).then(let_go, let_go);
  });

export function let_script_go() {
  const edit = edit_of_script();
  for (const script of scripts) if (script.edit === edit) script.let_go();
}

/** What may still change a record's values. */
export interface Coming {
  /** The server's answer to the latest edits: without it a line would be stored at the price of another product. */
  on_change?: PendingRequest;
  /** What scripts do after an edit. Nobody waits longer than seconds for one of them. */
  scripts?: Set<Promise<unknown>>;
  /** Values from elsewhere: defaults, answers to edits in another record of this row, the stored ones after "Discard". */
  late?: Set<Promise<unknown>>;
  /** Files on their way to the server, whose ids will join the values. */
  uploads?: Set<Promise<unknown>>;
}

/** A failure stops the saves that are waiting for it. A later press on "Save" doesn't hear of it any more. */
export function note_coming(
  { work }: Record,
  what: 'scripts' | 'late' | 'uploads',
  coming: Promise<unknown>,
) {
  const all = (work[what] ??= new Set());
  all.add(coming);
  const end = () => all.delete(coming);
  coming.then(end, end);
}

type Pending = Promise<unknown>[];

export const answers_due = ({ on_change, scripts, late }: Coming): Pending => [
  ...(on_change ? [on_change.done] : []),
  ...(scripts ?? []),
  ...(late ?? []),
];

/** Files that are chosen are read first. */
const unfinished = (records: readonly Record[]): Pending =>
  records.flatMap(({ _values, work }) => [
    ...Object.values(_values).flatMap(value => (value instanceof BinaryValue && value.reading) || []),
    ...(work.uploads ?? []),
    ...answers_due(work),
  ]);

/** Until nothing is due: people type on meanwhile. False when something failed. */
export async function ended(due: () => Pending): Promise<boolean> {
  let all = true;
  for (let pending = due(); pending.length; pending = due())
    if ((await Promise.all(pending)).includes(false)) all = false;
  return all;
}

/** Who has pressed "Save" and then leaves by "Discard" means what still waits, too. A later press counts again. */
function is_given_up(record: Record): boolean {
  const is_old = ({ discards }: Press) => discards < discards_in(record.screen);
  if (![...presses].some(is_old)) return false;
  const all = presses_for(record);
  return all.length > 0 && all.every(is_old);
}

/**
 * What a save, also of a row into its list, must wait for. False when it failed, which the user has been told, or isn't
 * wanted any more.
 */
export function before_save(record: Record): Promise<boolean> | undefined {
  if (is_given_up(record)) return Promise.resolve(false);
  const involved = () => [record, ...going_along(record)];
  for (const each of involved()) each.ask_again();
  const due = () => unfinished(involved());
  return due().length ? ended(due).then(is_done => is_done && !is_given_up(record)) : undefined;
}
