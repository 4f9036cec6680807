import type { Record } from './record/record';
import { saved_somewhere } from './record-ids';

/**
 * Whether both objects stand for the same record, as a reload makes new ones. The ids of unsaved records don't tell:
 * different records may have the same.
 */
export function is_same_record(one: Record | false | undefined, other: Record | false | undefined): boolean {
  if (one === other) return true;
  if (!one || !other || !saved_somewhere(one.id)) return false;
  // A line and the order around it may have the same id.
  return one.id === other.id && one.screen.model === other.screen.model;
}

/**
 * Whether the screen still has the record. A record without a group, such as that of a filter, always counts as
 * loaded.
 */
export const is_loaded = (record: Record): boolean =>
  !record.group || record.screen.loaded_records.includes(record);
