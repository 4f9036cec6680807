import { type Field, masked } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';

/** A value as people read it. The names of several come joined by bare commas, which nobody writes. */
export function text_of(field: Field, record: Record): string {
  const text = field.get_string_value(record) ?? '';
  if (field.hide_value && text) return masked;
  return Array.isArray(field.get_value(record)) ? text.replace(/,(?=\p{L})/gu, ', ') : text;
}
