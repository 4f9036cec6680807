import type { FormattedNode } from '../../expr/pyson/base';
import type { Context } from '../../expr/pyson/values';
import type { Temporal } from '../../expr/temporal';
import type { Field } from '../../fields/field/field';
import { is_object } from '../../session/requests/answers';

/** What the condition editor needs from the language of a condition: PYSON or search domains. */
export interface ExpressionParser {
  Decoder: new (context: Context, noeval: boolean) => { decode(text: string): unknown };
  Encoder: new () => { encode(value: unknown): string };
  group_operators_options: Option[];
  s2_options?: Option[];
  get_s2_type?(value: unknown): ValueSource;
  get_operator_options(field_type: string, formatted: FormattedNode): Option[];
  get_default_value(field_type: string): unknown;
  get_value_field_type(field_type: string, operator: string): string;
  create_default_expr(field_name: string, value: unknown, field?: Field): Comparison;
  create_default_eval(field_name: string, field_type: string): unknown;
  create_default_group(operator: string, nodes: unknown[]): Group;
  replace_in_structure(root: unknown, former: ConditionNode, node: ConditionNode | null): unknown;
}

export type ValueSource = 'value' | 'field' | 'expression';
export interface Option {
  value: string;
  label: string;
  /** True for operators without a value, such as "is empty". */
  single_statement?: boolean;
}

export interface Side {
  update_s1(field_name: string): void;
  update_s2(value: unknown): void;
}
interface Node {
  readonly _component?: 'condition' | 'condition_group';
  pyson(): { __class__?: unknown };
}
export interface Comparison extends Node {
  readonly operator?: Option;
  readonly formatted_condition: FormattedNode | Temporal;
  /** Normally the field's name. In conditions that were written by hand it can be a plain value. */
  readonly _condition_field_name: unknown;
  /** The compared value before it is formatted for display. */
  readonly _condition_value?: unknown;
  /** The comparison inside a negation. */
  readonly _value?: unknown;
  replace(operator: string): Comparison;
  update_s2(value: unknown): void;
}
export interface Group extends Node {
  get_childs(): readonly unknown[];
}
export type ConditionNode = Comparison | Group;

export const is_side = (value: unknown): value is Side =>
  is_object(value) && typeof value.update_s1 === 'function';
export const is_comparison = (value: unknown): value is Comparison =>
  is_object(value) && value._component === 'condition';
export const is_group = (value: unknown): value is Group =>
  is_object(value) && value._component === 'condition_group';
