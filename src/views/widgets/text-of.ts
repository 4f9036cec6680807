import { type Field, masked } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';

/** The value of a field as text. The core joins several names with a bare comma, so a space is added. */
export function text_of(field: Field, record: Record): string {
  const text = field.get_string_value(record) ?? '';
  if (field.hide_value && text) return masked;
  return Array.isArray(field.get_value(record)) ? text.replace(/,(?=\p{L})/gu, ', ') : text;
}
