/** Reads, evaluates, edits and writes conditions in the server's notation. */
import { group_operators_options } from '../domain/tables';
import { PYSON, value_text } from './base';
import { DateNode, DateTimeNode } from './date-nodes';
import { field_type_from_value, get_default_value } from './defaults';
import * as editor from './editor';
import { Decoder, decode, Encoder, remove_from_structure, replace_in_structure } from './json';
import * as nodes from './nodes';

const { Eval, Bool, Not, And, Or, Equal, Greater, Less, Get, In } = nodes;

/**
 * Wraps a node class in a function so that it can be called without new. The constructor's
 * parameter types carry over to the function.
 */
const maker =
  <Values extends unknown[], Node>(NodeType: new (...values: Values) => Node) =>
  (...values: Values) =>
    new NodeType(...values);

/** Shortcuts for writing a condition by hand. */
const shortcuts = {
  True: true,
  False: false,
  Eval: maker(Eval),
  Bool: maker(Bool),
  Not: maker(Not),
  // The And node takes one list, so the separate arguments are gathered here.
  And: (...statements: unknown[]) => new And(statements),
  Or: (...statements: unknown[]) => new Or(statements),
  Equal: maker(Equal),
  Greater: maker(Greater),
  // There is no class of its own behind this shortcut: it makes a Greater node whose third member
  // includes equality, so 1 against 1 is true. A caller who passes e replaces that default.
  GreaterEqual: (s1: unknown, s2: unknown, e: unknown = true) => new Greater(s1, s2, e),
  Less: maker(Less),
  LessEqual: (s1: unknown, s2: unknown, e: unknown = true) => new Less(s1, s2, e),
  // Arguments after the sixth are dropped without an error.
  Date: (...parts: unknown[]) => new DateNode(...parts.slice(0, 6)),
  DateTime: (...parts: unknown[]) => new DateTimeNode(...parts.slice(0, 14)),
  Get: maker(Get),
  In: maker(In),
};

/**
 * The classes here are used with new, and the functions under eval without it. Their arguments can
 * differ: pyson.And takes one list of statements, pyson.eval.And takes them one by one. Likewise
 * GreaterEqual is a class from the nodes module here, but makes a Greater node under eval.
 */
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
  group_operators_options,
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
