/*
 * Turns whatever the record holds into true or false, so a null or missing value reads as false.
 */
import type { Record } from '../records/record/record';
import { Field } from './field/field';
import { read_flag } from './read-text';

export class BooleanField extends Field {
  override get_value(record: Record): boolean {
    return Boolean(super.get_value(record));
  }
  override read_text(text: string): boolean | undefined {
    return read_flag(text);
  }
}
