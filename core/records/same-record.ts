import type { Record } from './record/record';
import { saved_somewhere } from './record-ids';

/** Whether both stand for one record, which a reload makes anew. Unsaved ones share their provisional ids. */
export function is_same_record(one: Record | false | undefined, other: Record | false | undefined): boolean {
  return one === other || (!!one && !!other && saved_somewhere(one.id) && one.id === other.id);
}

/** Whether its screen still has it. Those that stand alone, such as that of a filter, belong to no list. */
export const is_loaded = (record: Record): boolean =>
  !record.group || record.screen.loaded_records.includes(record);
