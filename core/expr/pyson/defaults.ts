import { PYSON } from './base';
import { DateNode, DateTimeNode, time_of_day } from './date-nodes';

/** What a new comparison starts with, by field type. Each time anew: editors change it. */
const pyson_default_values = new Map<string, () => unknown>([
  ['integer', () => 0],
  ['float', () => 0],
  ['many2one', () => -1],
  ['date', () => new DateNode()],
  ['datetime', () => new DateTimeNode()],
  ['time', () => time_of_day()],
  ['multi_link', () => []],
  ['attachments', () => []],
  ['multi_selection', () => []],
  ['boolean', () => false],
]);

export const get_default_value = (field_type: string): unknown =>
  pyson_default_values.get(field_type)?.() ?? '';

export function field_type_from_value(value: unknown): string {
  if (typeof value === 'number') return Number.isInteger(value) ? 'integer' : 'float';
  if (typeof value === 'boolean') return 'boolean';
  return typeof value === 'object' && !(value instanceof PYSON) ? 'date' : 'char';
}
