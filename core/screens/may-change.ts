import type { Field } from '../fields/field/field';
import type { Record } from '../records/record/record';

/** Whether the field would let a person edit it on this record: the check of whatever writes a value in its place. */
export const may_change = (record: Record, field: Field): boolean =>
  !record.screen.readonly && !field.is_readonly(record);
