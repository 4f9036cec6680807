import type { Field } from '../fields/field/field';
import type { Record } from '../records/record/record';
import { saved_somewhere } from '../records/record-ids';
import type { Screen } from './screen/screen';

/** Whether the field would let a person edit it on this record: the check of whatever writes a value in its place. */
export const may_change = (record: Record, field: Field): boolean =>
  !record.screen.readonly && !field.is_readonly(record);

/** Whether the view lets people delete these records. A line that was only just added can always be taken back. */
export function may_delete({ readonly, allow_delete }: Screen, records: readonly Record[] = []): boolean {
  const are_new = records.length > 0 && records.every(({ id }) => !saved_somewhere(id));
  return !readonly && (allow_delete || are_new);
}
