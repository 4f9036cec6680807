import { BinaryValue } from '../holders/binary-value';
import type { Record } from './record';
import { embeds } from './values';

/** The rows and open forms that go along with a record. */
function going_along(record: Record): Record[] {
  const forms = (record.group ? record.group.o2m_fields : [])
    .filter(field => embeds(field, record))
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
