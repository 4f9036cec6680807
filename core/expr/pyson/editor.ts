/*
 * Supplies a condition editor with the operators that suit a field and with the nodes it starts
 * from. The field type's operator family selects a list of operators, unless the condition is
 * marked as multi-valued, which has a list of its own. The create functions build Eval, Get and
 * comparison nodes, and the predicates tell whether a field can be compared by a plain Equal.
 */
import { emptiness, type OperatorOption } from '../domain/tables';
import { type OperatorFamily, type_of } from '../field-types';
import { node_classes, type PYSON } from './base';
import { get_default_value } from './defaults';
import { Bool, Contains, contains_key, Equal, Eval, Get } from './nodes';
import { is_mapping } from './values';

/** What an editor knows about the field that a condition compares. */
interface ConditionField {
  name?: string;
  type?: string;
  field_widget?: { type?: string } | null | false;
  multi_valued?: boolean;
}

const pyson_operator_labels = new Map<string, OperatorOption>([
  ['=', { value: 'Equal', label: '=' }],
  ['>', { value: 'Greater', label: '>' }],
  ['>=', { value: 'GreaterEqual', label: '>=' }],
  ['<', { value: 'Less', label: '<' }],
  ['<=', { value: 'LessEqual', label: '<=' }],
  ['!=', { value: 'NotEqual', label: '!=' }],
  ['in', { value: 'In', label: 'is one of' }],
  ['not in', { value: 'NotIn', label: 'is not one of' }],
  ['ilike', { value: 'ILike', label: 'contains' }],
  ['is_empty', { value: 'IsEmpty', label: 'is empty' }],
  ['is_not_empty', { value: 'IsNotEmpty', label: 'is not empty' }],
  ['contains', { value: 'Contains', label: 'contains' }],
  ['not contains', { value: 'NotContains', label: 'does not contain' }],
]);

const ordered = ['=', '>', '>=', '<', '<=', '!='];
const operators_by_family: { [family in OperatorFamily]?: string[] } = {
  number: [...ordered, ...emptiness],
  char: ['=', 'ilike', '!=', 'in', 'not in', ...emptiness],
  selection: ['=', '!=', 'in', 'not in', ...emptiness],
  date: [...ordered, ...emptiness],
  boolean: ['=', '!=', ...emptiness],
  input: [...ordered, 'ilike', ...emptiness],
  list: emptiness,
};
const multi_valued_operators = ['contains', 'not contains', ...emptiness];

const pyson_list_operators = ['In', 'NotIn'];

function is_multi_valued(formatted: unknown): boolean {
  if (!is_mapping(formatted)) return false;
  const side = formatted.field_name;
  // The flag sits on the field_name mapping when there is one, otherwise on the condition itself.
  return !!(is_mapping(side) ? side : formatted).multi_valued;
}

/**
 * The widget's type wins over the field's own. A widget of null or false falls through to the
 * field type, and with neither the result is an empty text.
 */
const picked_field_type = (field?: ConditionField | null) =>
  (field?.field_widget || undefined)?.type || field?.type || '';

const needs_own_shape = (field?: ConditionField | null) =>
  !!field && (!!field.multi_valued || type_of(picked_field_type(field)).operators === 'list');

export function get_operator_options(field_type: string, formatted_condition?: unknown): OperatorOption[] {
  const family = type_of(field_type).operators;
  const operators = is_multi_valued(formatted_condition)
    ? multi_valued_operators
    : family && operators_by_family[family];
  // An unknown family gives an empty list. Each option is copied so that a caller can change it
  // without touching the shared labels.
  return (operators ?? []).map(operator => ({ ...pyson_operator_labels.get(operator)! }));
}

export function get_value_field_type(field_type: string, operator: string): string {
  // Only the two list operators compare with several values, so the other operators keep the
  // field's type. For those two, searched_as decides first, and then char fields become
  // multi_selection.
  if (!pyson_list_operators.includes(operator)) return field_type;
  const { searched_as, operators } = type_of(field_type);
  return searched_as ?? (operators === 'char' ? 'multi_selection' : field_type);
}

/** The condition with which an editor starts for a field. */
export function create_default_expr(
  field_name: string,
  value: unknown,
  field?: ConditionField | null,
): PYSON {
  if (field?.multi_valued) return new Contains(contains_key(value), new Eval(field_name, []));
  const side = new Eval(field_name, value);
  // A field of the list family starts with a truth test, because its operators offer only
  // emptiness checks and no equality.
  return needs_own_shape(field) ? new Bool(side) : new Equal(side, value);
}

export const expr_fits_field = (
  expr: Pick<PYSON, 'formatted_condition'> | null | undefined,
  field?: ConditionField | null,
): boolean => !is_multi_valued(expr?.formatted_condition) && !needs_own_shape(field);

/** Reads one of the inputs that a workflow has collected in earlier steps. */
export function create_nested_get(path: string[]): PYSON {
  // Each step wraps the one before: ['a', 'b'] gives Get(Get(Eval('inputs', {}), 'a', {}), 'b',
  // ''). Inner steps default to a mapping so that the next Get has something to read, and the last
  // defaults to an empty text. An empty path gives the bare Eval.
  return path.reduce<PYSON>(
    (node, key, index) => new Get(node, key, index === path.length - 1 ? '' : {}),
    new Eval('inputs', {}),
  );
}

export const create_default_input_expr = (path: string[]): PYSON => new Equal(create_nested_get(path), '');

export const create_default_eval = (field_name: string, field_type: string): PYSON =>
  new Eval(field_name, get_default_value(field_type));

export function create_default_group(name: string, statements: unknown[]): PYSON {
  const GroupType = node_classes.get(name);
  // The name must be a key of node_classes, and its class must take the statements as one list.
  if (!GroupType) throw new Error(`No group of the kind ${name}`);
  return new GroupType(statements);
}
