import type { Record } from './record/record';

/** Whether both stand for one record, which a reload makes anew. Unsaved ones share their provisional ids. */
export function is_same_record(one: Record | false | undefined, other: Record | false | undefined): boolean {
  return one === other || (!!one && !!other && one.id > 0 && one.id === other.id);
}
