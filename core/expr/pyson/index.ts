/** Conditions as the server writes them: read, evaluated, edited and written back. */
import { PYSON, value_text } from './base';
import { DateNode, DateTimeNode } from './date-nodes';
import { field_type_from_value, get_default_value } from './defaults';
import * as editor from './editor';
import { Decoder, decode, Encoder, remove_from_structure, replace_in_structure } from './json';
import * as nodes from './nodes';

const { Eval, Bool, Not, And, Or, Equal, Greater, Less, Get, In } = nodes;

/** Shortcuts for writing a condition by hand. */
const shortcuts = {
  True: true,
  False: false,
  Eval: (name: string, otherwise?: unknown) => new Eval(name, otherwise),
  Bool: (value: unknown) => new Bool(value),
  Not: (value: unknown) => new Not(value),
  And: (...statements: unknown[]) => new And(statements),
  Or: (...statements: unknown[]) => new Or(statements),
  Equal: (s1: unknown, s2: unknown) => new Equal(s1, s2),
  Greater: (s1: unknown, s2: unknown, e?: unknown) => new Greater(s1, s2, e),
  GreaterEqual: (s1: unknown, s2: unknown, e: unknown = true) => new Greater(s1, s2, e),
  Less: (s1: unknown, s2: unknown, e?: unknown) => new Less(s1, s2, e),
  LessEqual: (s1: unknown, s2: unknown, e: unknown = true) => new Less(s1, s2, e),
  Date: (...parts: unknown[]) => new DateNode(...parts.slice(0, 6)),
  DateTime: (...parts: unknown[]) => new DateTimeNode(...parts.slice(0, 14)),
  Get: (obj: unknown, key: unknown, otherwise?: unknown) => new Get(obj, key, otherwise),
  In: (key: unknown, obj: unknown) => new In(key, obj),
};

export const pyson = {
  eval: shortcuts,
  toString: value_text as (value?: unknown) => string,
  PYSON,
  Encoder,
  Decoder,
  decode,
  Eval,
  IsNotEmpty: nodes.IsNotEmpty,
  IsEmpty: nodes.IsEmpty,
  Bool,
  Not,
  And,
  Or,
  Equal,
  NotEqual: nodes.NotEqual,
  Greater,
  GreaterEqual: nodes.GreaterEqual,
  Less,
  LessEqual: nodes.LessEqual,
  Date: DateNode,
  DateTime: DateTimeNode,
  Get,
  In,
  NotIn: nodes.NotIn,
  Contains: nodes.Contains,
  NotContains: nodes.NotContains,
  group_operators_options: editor.group_operators_options,
  field_type_from_value,
  get_operator_options: editor.get_operator_options,
  get_value_field_type: editor.get_value_field_type,
  create_default_expr: editor.create_default_expr,
  expr_fits_field: editor.expr_fits_field,
  create_nested_get: editor.create_nested_get,
  create_default_input_expr: editor.create_default_input_expr,
  create_default_eval: editor.create_default_eval,
  create_default_group: editor.create_default_group,
  get_default_value,
  replace_in_structure,
  remove_from_structure,
};
