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
 * What a save waits for before its request is sent, in this order:
 *
 * 1. An earlier run of the same action on the same records, and an earlier save of the record (`runs.ts`). Two saves
 *    at once could reach the server in the wrong order, or create a new record twice.
 * 2. After a creation whose answer got lost: whether the server has created the record (`lost-save.ts`).
 * 3. All that may still change the values of the record, of its rows and of their open forms: `Coming` below, and
 *    chosen files that are being read.
 * 4. For new rows of lists that were sent before: whether the server has created them (`sent-lists.ts`).
 *
 * Each of these waits ends, or the user could never save: requests have a time limit, and `fields/field/change.ts`
 * limits the wait for a script. If you add something to wait for, give it an end, too, and make sure that it never
 * waits for the save itself.
 */

/** A press on "Save", or on another action that saves first. */
interface Press {
  records: readonly Record[];
  at: number;
  /** Runs what was pressed once more. */
  again(): Promise<unknown>;
  /** `discards_in` the screen at that time. It has grown if the user discards the edits later. */
  discards: number;
}
/** Oldest first. A press stays here until its records are sent or its work has ended. */
const presses = new Set<Press>();

const presses_on = (record: Record): Press[] =>
  [...presses].filter(({ records }) => records.some(each => is_same_record(each, record)));

/** Runs what the user has pressed. Until the records are sent, `presses` knows which values the user meant. */
export function from_press_on<T>(records: readonly Record[], work: () => Promise<T>): Promise<T> {
  const discards = records[0] ? discards_in(records[0].screen) : 0;
  const press = { records, at: next_moment(), discards, again: () => from_press_on(records, work) };
  presses.add(press);
  const running = work();
  const end = () => presses.delete(press);
  running.then(end, end);
  return running;
}
/** What the user has pressed. It may do more than save the record, such as a workflow step. */
export const work_pressed_on = (record: Record): Press['again'] | undefined => presses_on(record)[0]?.again;
export const is_pressed = (record: Record): boolean => presses_on(record).length > 0;

/**
 * Presses on this very object, or on one that it replaced after a save. A list that was loaded again has new objects,
 * whose values these presses didn't mean.
 */
const presses_for = (record: Record): Press[] =>
  [...presses].filter(({ records }) => records.some(each => latest_record(each) === record));

export function end_press(record: Record) {
  const [press] = presses_for(record);
  if (press) presses.delete(press);
}

/** A waiting save leaves out the form of a row that was opened after the press: the user may yet cancel that form. */
export function opened_after_press({ form_opened_at }: One2ManyField, record: Record): boolean {
  const last = presses_on(record).at(-1);
  return !!last && last.at < form_opened_at;
}

/** The rows of changed lists, and the open forms of rows, which are saved together with a record. */
function saved_along(record: Record): Record[] {
  const forms = shown_lists(record)
    .filter(field => !opened_after_press(field, record))
    .flatMap(field => field.open_screens.slice(1))
    .flatMap(({ active_record }) => active_record || []);
  const childs = Object.values(record.get_changed_childs_records()).flat();
  return [...forms, ...childs].flatMap(each => [each, ...saved_along(each)]);
}

/** Change scripts that saves wait for. Fields that are changed together share one edit. */
const scripts = new Set<{ edit: number; let_go: (value?: unknown) => void }>();

/**
 * Ends when the change script is done, or as soon as the script itself starts a save: that save would otherwise wait
 * for the script, and the script for the save.
 */
export const until_it_saves = (edit: number, done: Promise<unknown>): Promise<unknown> =>
  new Promise(let_go => {
    const script = { edit, let_go };
    scripts.add(script);
    done.finally(() => scripts.delete(script)).then(let_go, let_go);
  });

/** Call this when a save or another action begins: if a change script began it, no save waits for that script now. */
export function let_script_go() {
  const edit = edit_of_script();
  for (const script of scripts) if (script.edit === edit) script.let_go();
}

/** Work that may still change a record's values, so a save waits for it. */
export interface Coming {
  /** The server's answer to the latest edits. Without it, a line could be saved with the former product's price. */
  on_change?: PendingRequest;
  /** Change scripts of the view's fields. */
  scripts?: Set<Promise<unknown>>;
  /** Defaults, answers for another `Record` object of this row, and the stored values after "Discard". */
  late?: Set<Promise<unknown>>;
  /** Files that are being uploaded. Their ids become part of the values. */
  uploads?: Set<Promise<unknown>>;
}

/** If `coming` gives false, the saves that are waiting for it stop. Later saves are not affected. */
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

/** Chosen files that are still being read. */
export const files_due = ({ _values }: Record): Pending =>
  Object.values(_values).flatMap(value => (value instanceof BinaryValue && value.reading) || []);

/** All that a save of these records must wait for. */
const unfinished = (records: readonly Record[]): Pending =>
  records.flatMap(record => [
    ...files_due(record),
    ...(record.work.uploads ?? []),
    ...answers_due(record.work),
  ]);

/** Waits until nothing is due any more, also of what the user types meanwhile. False if something failed. */
export async function ended(due: () => Pending): Promise<boolean> {
  let all = true;
  for (let pending = due(); pending.length; pending = due())
    if ((await Promise.all(pending)).includes(false)) all = false;
  return all;
}

/** True if the user chose "Discard" since they pressed. A press after that counts again. */
export function is_given_up(record: Record): boolean {
  const is_old = ({ discards }: Press) => discards < discards_in(record.screen);
  if (![...presses].some(is_old)) return false;
  const all = presses_for(record);
  return all.length > 0 && all.every(is_old);
}

/**
 * Waits for all that a save of the record depends on. A row that is confirmed into its list waits for the same.
 * Undefined if nothing is due. Gives false if the save must not go on: something failed, which the user has been
 * told, or the user has discarded the edits.
 */
export function before_save(record: Record): Promise<boolean> | undefined {
  if (is_given_up(record)) return Promise.resolve(false);
  const involved = () => [record, ...saved_along(record)];
  for (const each of involved()) each.ask_again();
  const due = () => unfinished(involved());
  return due().length ? ended(due).then(is_done => is_done && !is_given_up(record)) : undefined;
}
