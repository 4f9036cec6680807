import type { Record as DataRecord } from '../records/record/record';
import { Field } from './field/field';

export class BooleanField extends Field {
  override get_value(record: DataRecord): boolean {
    return Boolean(super.get_value(record));
  }
}
