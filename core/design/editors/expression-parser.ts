import type { FormattedNode } from '../../expr/pyson/base';
import type { Context } from '../../expr/pyson/values';
import type { Temporal } from '../../expr/temporal';
import type { Field } from '../../fields/field/field';
import { isRecord } from '../../session/answers';

/** What the editor of conditions asks of the language in which one is written, be it PYSON or search domains. */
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
  /** Of an operator that takes no value. */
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
  /** The side that should name the field. Conditions written elsewhere can have a plain value there. */
  readonly _condition_field_name: unknown;
  /** What the field is compared with, before it is made ready to be shown. */
  readonly _condition_value?: unknown;
  /** The comparison that a negation is about. */
  readonly _value?: unknown;
  replace(operator: string): Comparison;
  update_s2(value: unknown): void;
}
export interface Group extends Node {
  get_childs(): readonly unknown[];
}
export type ConditionNode = Comparison | Group;

export const is_side = (value: unknown): value is Side =>
  isRecord(value) && typeof value.update_s1 === 'function';
export const is_comparison = (value: unknown): value is Comparison =>
  isRecord(value) && value._component === 'condition';
export const is_group = (value: unknown): value is Group =>
  isRecord(value) && value._component === 'condition_group';
