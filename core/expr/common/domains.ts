import { searched_field } from '../domain/join';
import { type_of } from '../field-types';
import type { Clause, Domain } from '../types';

export { mergeDomain } from '../domain/join';

export function flatten(list: unknown[]): unknown[] {
  return list.flat(Number.POSITIVE_INFINITY);
}

/** Maps each searched field to its value. The last clause of a field wins. Nested domains are ignored. */
export function domain_to_object(domain: Domain): { [name: string]: unknown } {
  const values: { [name: string]: unknown } = {};
  for (const item of domain) {
    const field = searched_field(item);
    if (field) values[field] = (item as Clause)[2];
  }
  return values;
}

/** Converts a filter's value to the type that the offline store holds for the field. */
export function castValue(field_type: string, value: unknown, operator: string): unknown {
  const is_whole = type_of(field_type).holds === 'whole number';
  if (!is_whole && field_type !== 'many2one') return value;
  const whole = is_whole && Array.isArray(value) ? value : Number.parseInt(String(value), 10);
  if (operator === '=') return whole;
  if (operator === 'in') return Array.isArray(whole) ? whole : [whole];
  throw new Error(`Operator ${operator} is not supported for ${field_type} values`);
}
