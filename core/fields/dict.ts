/*
 * Shows a key-value object as text. An entry without a value keeps its key, as in "a:;".
 */
import type { Record } from '../records/record/record';
import { Field } from './field/field';

export class DictField extends Field {
  /** For example "width:10;height:20;". */
  override get_string_value(record: Record): string {
    const entries = Object.entries(this.get_value(record) || {});
    return entries.map(([key, value]) => `${key}:${value ?? ''};`).join('');
  }
}
