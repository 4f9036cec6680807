/*
 * Maps a field type to its starting value, and a value to a field type: 5 gives integer, 5.5 float
 * and null date.
 */
import { type_of } from '../field-types';
import { PYSON } from './base';

export const get_default_value = (field_type: string): unknown =>
  type_of(field_type).condition_value?.() ?? '';

export function field_type_from_value(value: unknown): string {
  if (typeof value === 'number') return Number.isInteger(value) ? 'integer' : 'float';
  if (typeof value === 'boolean') return 'boolean';
  return typeof value === 'object' && !(value instanceof PYSON) ? 'date' : 'char';
}
