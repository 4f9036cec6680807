/*
 * Decides which comparison operators a filter offers for a field. One list holds every operator
 * with its label, and the other lists name operators by value only, so `get_filter_operators`
 * picks a list of values and then looks up the full options.
 */
import { frozen } from '../expr/common/data';
import { type OperatorFamily, type_of } from '../expr/field-types';
import type { Field } from './field/field';
import type { SelectionOption } from './types';

export type FilterOperator = SelectionOption<string>;

/** All operators that filters can use. `value` is sent in the search, `label` is shown. */
export const filter_operator_options: readonly FilterOperator[] = frozen([
  { label: '=', value: '=' },
  { label: 'not', value: '!=' },
  { label: 'Includes', value: 'in' },
  { label: 'Not Includes', value: 'not in' },
  { label: '>', value: '>' },
  { label: '>=', value: '>=' },
  { label: '<', value: '<' },
  { label: '<=', value: '<=' },
  { label: 'Contain', value: 'ilike' },
]);

/**
 * A family without an entry here offers no operators, unless the field or the configuration names
 * some.
 */
const operators_by_family: { [family in OperatorFamily]?: string[] } = {
  number: ['=', '>', '<'],
  char: ['=', 'ilike'],
  selection: ['in', 'not in'],
  date: ['=', '>', '<'],
  boolean: ['=', '!='],
};

export const find_operator = (value: unknown): FilterOperator | undefined =>
  filter_operator_options.find(option => option.value === value);

export function getOperator(value: string): FilterOperator {
  // Throws for an unknown value, where `find_operator` returns undefined.
  const option = find_operator(value);
  if (!option) throw new Error(`Invalid Operator: ${value}`);
  return option;
}

/** The field's own list comes first, then the designer's configuration, then the operators of the type's family. */
export function get_filter_operators(field: Field, type: string): FilterOperator[] {
  // An empty list on the field counts as none.
  const family = type_of(type).operators;
  const allowed: string[] =
    (field.filter_operators && field.filter_operators.length && field.filter_operators) ||
    field.screen?.connection?.editor_config?.get_filter_operators_for?.(type) ||
    (family && operators_by_family[family]) ||
    [];
  // Filtering the full list keeps its order and drops unknown values: a `char` type gives "=" and
  // then "Contain".
  return filter_operator_options.filter(option => allowed.includes(option.value));
}
