/** Reads search domains from their text into a tree for editors, and writes them back. */
import * as tables from './tables';
import { Decoder, Encoder, is_expression } from './text';
import * as tree from './tree';

export { and_domains, mergeDomain } from './join';

/**
 * Gathers the domain language into one object, which `expression_parsers` offers under `domain`,
 * beside the one for pyson conditions.
 */
export const DomainParser = {
  DomainGroup: tree.DomainGroup,
  And: tree.And,
  Or: tree.Or,
  DomainFieldRef: tree.DomainFieldRef,
  DomainClause: tree.DomainClause,
  Encoder,
  Decoder,
  group_operators_options: tables.group_operators_options,
  s2_options: tables.s2_options,
  field_type_from_value: tables.field_type_from_value,
  get_operator_options: tables.get_operator_options,
  get_default_value: tables.get_default_value,
  get_value_field_type: tables.get_value_field_type,
  // Only a text that is one whole template counts: "{id}" gives 'expression', while "a{id}" and a
  // field reference give 'value'.
  get_s2_type: (value: unknown) => (is_expression(value) ? 'expression' : 'value'),
  create_default_expr: (field_name: string, value: unknown, _field?: unknown) =>
    new tree.DomainClause(field_name, '=', value),
  // The type's default value stays with the reference and shows up in its `formatted_condition`.
  // Domain text writes just the field's name.
  create_default_eval: (field_name: string, field_type: string) =>
    new tree.DomainFieldRef(field_name, tables.get_default_value(field_type)),
  create_default_group: tree.make_group,
  replace_in_structure: tree.replace_in_structure,
  remove_from_structure: tree.remove_from_structure,
};
