export interface OperatorOption {
  value: string;
  label: string;
  single_statement?: true;
}

const option = (value: string, label = value): [string, OperatorOption] => [value, { value, label }];
const single = (value: string, label: string): [string, OperatorOption] => [
  value,
  { value, label, single_statement: true },
];

/** The last two exist only while editing: their text form compares with null. */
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

/** What makes a list of three a clause. */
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

const domain_multi_types = new Map([
  ['selection', 'multi_selection'],
  ['many2one', 'multi_link'],
]);

const domain_family_by_type = new Map([
  ['char', 'char'],
  ['text', 'char'],
  ['lookup', 'char'],
  ['selection', 'selection'],
  ['multi_selection', 'selection'],
  ['many2one', 'relation'],
  ['one2many', 'relation'],
  ['many2many', 'relation'],
  ['multi_link', 'multi_relation'],
  ['float', 'number'],
  ['integer', 'number'],
  ['numeric', 'number'],
  ['date', 'date'],
  ['datetime', 'date'],
  ['time', 'date'],
  ['boolean', 'boolean'],
]);

const emptiness = ['is_empty', 'is_not_empty'];
const ordered = ['=', '!=', '>', '>=', '<', '<=', ...emptiness];
const domain_operators_by_family = new Map([
  ['number', ordered],
  ['char', ['=', '!=', 'ilike', 'like', ...emptiness]],
  ['selection', ['=', '!=', 'in', 'not in', ...emptiness]],
  ['relation', ['=', '!=', 'in', 'not in', 'child_of', ...emptiness]],
  ['multi_relation', ['in', 'not in', ...emptiness]],
  ['date', ordered],
  ['boolean', ['=', '!=']],
]);

const domain_default_values = new Map<string, () => unknown>([
  ['integer', () => 0],
  ['float', () => 0],
  ['numeric', () => 0],
  ['many2one', () => null],
  ['multi_link', () => []],
  ['multi_selection', () => []],
  ['boolean', () => false],
  ['date', () => null],
  ['datetime', () => null],
  ['time', () => null],
]);

export const group_operators_options = [
  { value: 'And', label: 'And' },
  { value: 'Or', label: 'Or' },
];

/** What a clause's right-hand side may be. */
export const s2_options = [
  { value: 'value', label: 'Value' },
  { value: 'expression', label: 'Expression' },
];

export function field_type_from_value(value: unknown): string {
  if (typeof value === 'number') return Number.isInteger(value) ? 'integer' : 'float';
  if (typeof value === 'boolean') return 'boolean';
  return Array.isArray(value) ? 'selection' : 'char';
}

export function get_operator_options(field_type: string, _formatted_condition?: unknown): OperatorOption[] {
  const operators = domain_operators_by_family.get(domain_family_by_type.get(field_type) ?? 'char')!;
  return operators.map(operator => ({ ...domain_operator_labels.get(operator)! }));
}

export function get_default_value(field_type: string): unknown {
  const value = domain_default_values.get(field_type);
  return value ? value() : '';
}

export const get_value_field_type = (field_type: string, operator: string): string =>
  domain_list_operators.includes(operator) ? (domain_multi_types.get(field_type) ?? field_type) : field_type;
