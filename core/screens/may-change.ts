import type { Field } from '../fields/field/field';
import type { Record } from '../records/record/record';
import { saved_somewhere } from '../records/record-ids';
import type { Screen } from './screen/screen';

/** Whether the user could edit this field. Check it before writing a value for the user, such as a pasted one. */
export const may_change = (record: Record, field: Field): boolean =>
  !record.screen.readonly && !field.is_readonly(record);

/** Whether the user may delete these records. Unsaved ones can always be removed. */
export function may_delete({ readonly, allow_delete }: Screen, records: readonly Record[] = []): boolean {
  const are_new = records.length > 0 && records.every(({ id }) => !saved_somewhere(id));
  return !readonly && (allow_delete || are_new);
}
