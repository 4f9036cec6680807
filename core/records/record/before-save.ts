import type { One2ManyField } from '../../fields/one2many/one2many';
import { BinaryValue } from '../holders/binary-value';
import { is_same_record } from '../same-record';
import { next_moment } from './edits';
import type { Record } from './record';
import { edit_of_script, embeds } from './values';

/** Somebody has pressed what saves these records, at once or after it has waited for something. */
interface Press {
  records: readonly Record[];
  at: number;
}
/** From the press until the record is sent, or all is over. The oldest comes first. */
const presses = new Set<Press>();

const presses_on = (record: Record): Press[] =>
  [...presses].filter(({ records }) => records.some(each => is_same_record(each, record)));

export function from_press_on<T>(records: readonly Record[], work: () => Promise<T>): Promise<T> {
  const press = { records, at: next_moment() };
  presses.add(press);
  // A script that saves its own record waits for the save: from here on, nobody waits for the script.
  if (edit_of_script() !== undefined) for (const { work } of records) work.scripts = undefined;
  const running = work();
  const end = () => presses.delete(press);
  running.then(end, end);
  return running;
}
export const is_pressed = (record: Record): boolean => presses_on(record).length > 0;

export function note_left(record: Record) {
  const [press] = presses_on(record);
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
  const forms = (record.group ? record.group.o2m_fields : [])
    .filter(field => embeds(field, record) && !stays_behind(field, record))
    .flatMap(field => field.open_screens.slice(1))
    .flatMap(({ active_record }) => active_record || []);
  const childs = Object.values(record.get_changed_childs_records()).flat();
  return [...forms, ...childs].flatMap(each => [each, ...going_along(each)]);
}

/**
 * Files that are still being read or uploaded, and answers to the latest edits. Without those a line would be stored at
 * the price of another.
 */
function unfinished(records: readonly Record[]): Promise<unknown>[] {
  return records.flatMap(record => [
    ...Object.values(record._values).flatMap(value => (value instanceof BinaryValue && value.reading) || []),
    ...(record.work.uploads ?? []),
    ...(record.is_answer_due ? [record.answered()] : []),
  ]);
}

/** What a save, also of a row into its list, must wait for. False when it failed, which the user has been told. */
export function before_save(record: Record): Promise<boolean> | undefined {
  const involved = () => [record, ...going_along(record)];
  for (const each of involved()) each.ask_again();
  const first = unfinished(involved());
  return first.length ? finish(first, () => unfinished(involved())) : undefined;
}

/** People type on while the save waits. */
async function finish(first: Promise<unknown>[], next: () => Promise<unknown>[]): Promise<boolean> {
  for (let pending = first; pending.length; pending = next()) {
    if ((await Promise.all(pending)).includes(false)) return false;
  }
  return true;
}
