/*
 * Decides which operators, default values and input types fit a field type in search domains. A
 * type's name is looked up by `type_of`, its operator family picks a list of operators, and the
 * label map turns that list into options. The tree uses the same tables to label operators and to
 * convert values when an operator changes.
 */
import { type OperatorFamily, type_of } from '../field-types';

export interface OperatorOption {
  value: string;
  label: string;
  /**
   * Set for operators that take no value. A clause that changes to one gets null as its value.
   */
  single_statement?: true;
}

const option = (value: string, label = value): [string, OperatorOption] => [value, { value, label }];
const single = (value: string, label: string): [string, OperatorOption] => [
  value,
  { value, label, single_statement: true },
];

/** `is_empty` and `is_not_empty` exist only in editors. Domain texts compare with null instead. */
export const domain_operator_labels = new Map([
  option('='),
  option('!='),
  option('>'),
  option('>='),
  option('<'),
  option('<='),
  option('ilike', 'contains'),
  option('like', 'contains (case-sensitive)'),
  option('in'),
  option('not in'),
  option('child_of', 'child of'),
  single('is_empty', 'is empty'),
  single('is_not_empty', 'is not empty'),
]);

/** A list of three values is a clause when its second value is one of these. */
export const domain_operators = [
  '=',
  '!=',
  '>',
  '>=',
  '<',
  '<=',
  'like',
  'ilike',
  'not like',
  'not ilike',
  'in',
  'not in',
  'child_of',
  'not child_of',
  '=?',
];

export const domain_list_operators = ['in', 'not in'];

export const emptiness = ['is_empty', 'is_not_empty'];
const ordered = ['=', '!=', '>', '>=', '<', '<=', ...emptiness];
const char_operators = ['=', '!=', 'ilike', 'like', ...emptiness];
const operators_by_family: { [family in OperatorFamily]?: string[] } = {
  number: ordered,
  char: char_operators,
  selection: ['=', '!=', 'in', 'not in', ...emptiness],
  relation: ['=', '!=', 'in', 'not in', 'child_of', ...emptiness],
  multi_relation: ['in', 'not in', ...emptiness],
  date: ordered,
  boolean: ['=', '!='],
};

export const group_operators_options = [
  { value: 'And', label: 'And' },
  { value: 'Or', label: 'Or' },
];

/** The kinds of right-hand side that a clause can have. */
export const s2_options = [
  { value: 'value', label: 'Value' },
  { value: 'expression', label: 'Expression' },
];

/**
 * Guesses a type from the value alone: 2 gives 'integer', 2.5 'float' and a list 'selection', even
 * an empty one. Null and objects end up as 'char', like texts.
 */
export function field_type_from_value(value: unknown): string {
  if (typeof value === 'number') return Number.isInteger(value) ? 'integer' : 'float';
  if (typeof value === 'boolean') return 'boolean';
  return Array.isArray(value) ? 'selection' : 'char';
}

export function get_operator_options(field_type: string, _formatted_condition?: unknown): OperatorOption[] {
  // There are two fallbacks to the text operators: for a type without a family, and for a family
  // without a list here, such as 'input'.
  const operators = operators_by_family[type_of(field_type).domain_operators ?? 'char'] ?? char_operators;
  // Each option is a copy, so changing one leaves the shared label map alone. An operator added to
  // a family list needs a label too, or its option comes out empty.
  return operators.map(operator => ({ ...domain_operator_labels.get(operator)! }));
}

export function get_default_value(field_type: string): unknown {
  const { domain_value } = type_of(field_type);
  return domain_value ? domain_value() : '';
}

/**
 * "in" and "not in" compare with several values, which may need another input than the field's
 * own. "child_of" keeps the field's type.
 */
export const get_value_field_type = (field_type: string, operator: string): string =>
  domain_list_operators.includes(operator) ? (type_of(field_type).searched_as ?? field_type) : field_type;
