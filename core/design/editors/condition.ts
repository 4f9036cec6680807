import { action, observable, observableRef } from 'mobx';
import { validateDate } from '../../expr/common/dates';
import { is_set } from '../../expr/common/is-set';
import { new_uuid } from '../../expr/common/uuid';
import { domain_list_operators } from '../../expr/domain/tables';
import { expression_parsers } from '../../expr/parsers';
import { pyson } from '../../expr/pyson';
import type { FormattedNode } from '../../expr/pyson/base';
import { is_temporal, read_stored, type TemporalKind } from '../../expr/temporal';
import type { Field } from '../../fields/field/field';
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import { is_object } from '../../session/requests/answers';
import { is_text, object_with } from '../../session/requests/reading';
import { scratch_record } from '../scratch-record';
import type { ConditionGroup, ConditionSet } from './conditions';
import {
  type Comparison,
  type ExpressionParser,
  is_comparison,
  is_side,
  type Option,
  type ValueSource,
} from './expression-parser';
import { value_field } from './value-field';

export type Errors = { error?: string };

const incomplete = 'Please complete or remove this condition before continuing';
const unfit = 'This value can not be compared in this way';

const temporal_kinds = ['date', 'datetime', 'time'];
const sources = [
  { value: 'value', label: 'Value' },
  { value: 'field', label: 'Field' },
  { value: 'expression', label: 'Expression' },
];
const is_field = object_with<Field>({ name: is_text, type: is_text });
const type_of = (field: Field) => (field.field_widget || field).type;
const is_shown_node = object_with<{ formatted_condition: unknown }>({ formatted_condition: is_object });

function formatted_of(node: Comparison): FormattedNode {
  const shown = node.formatted_condition;
  return is_temporal(shown) ? {} : shown;
}

/** The value that a comparison, or the comparison inside a negation, compares with. */
function compared_value(node: Comparison): unknown {
  if (is_comparison(node._value)) return compared_value(node._value);
  return '_condition_value' in node ? node._condition_value : formatted_of(node).value;
}

/**
 * The date or time that a comparison compares with, as a field holds it. `formatted_condition` isn't used, because it
 * ignores the date's own start and counts from today.
 */
function compared_moment({ encoder }: ConditionSet, node: Comparison): unknown {
  const value = compared_value(node);
  return is_temporal(value) ? value : pyson.decode(encoder.encode(value));
}

/** Converts a date or time that was picked in a field to what the condition's language compares. */
function written_moment({ expression_parser }: ConditionSet, value: unknown, kind: TemporalKind) {
  const picked = read_stored(value, kind);
  // Search domains hold dates in the server's format.
  if (expression_parser === expression_parsers.domain) return validateDate(picked, kind);
  // PYSON counts from the current time in UTC.
  return picked && kind === 'datetime' ? picked.clone().utc() : picked;
}

/** The comparison with another operator; undefined if the language can't write that. */
function under_operator(set: ConditionSet, node: Comparison, operator: string) {
  try {
    const changed = node.replace(operator);
    return set.is_readable(changed) ? changed : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Sets the compared value, and returns whether the result can be written. `otherwise` is the default of the
 * comparison's field.
 */
function take_value(set: ConditionSet, node: Comparison, value: unknown, otherwise: unknown): boolean {
  const former = compared_value(node);
  node.update_s2(value);
  if (set.is_readable(node)) return true;
  // Both sides must have the same type, and the field's side has the type of its default. So try a default that fits
  // the value.
  const side = node._condition_field_name;
  const kind = pyson.field_type_from_value(compared_value(node));
  if (is_side(side)) side.update_s2(set.expression_parser.get_default_value(kind));
  if (set.is_readable(node)) return true;
  if (is_side(side)) side.update_s2(otherwise);
  node.update_s2(former);
  return false;
}

interface ConditionOptions {
  expr?: Comparison | '';
  condition_set: ConditionSet;
  parent?: ConditionGroup | null;
}

/** One comparison: a field, an operator, and a value that the user enters with the field's own widget. */
export class Condition {
  readonly _type = 'condition';
  readonly key = new_uuid();
  readonly partial_expr = null;
  readonly condition_set: ConditionSet;
  sequence = 0;
  @observableRef accessor expr: Comparison | '';
  @observableRef accessor parent: ConditionGroup | null;
  @observable accessor s2_type: ValueSource;
  @observableRef accessor _errors: Errors = {};
  @observableRef accessor record!: Record;

  constructor({ expr = '', condition_set, parent = null }: ConditionOptions) {
    this.condition_set = condition_set;
    this.expr = expr;
    this.parent = parent;
    this.s2_type = this.initial_s2_type;
    this.setup_record();
  }
  get screen(): Screen {
    return this.condition_set.screen;
  }
  private get parser(): ExpressionParser {
    return this.condition_set.expression_parser;
  }
  get root_condition(): boolean {
    return !this.parent;
  }
  @action set_expr(node: Comparison | '') {
    this.expr = node;
  }
  @action set_parent(parent: ConditionGroup | null) {
    this.parent = parent;
  }
  @action set_errors(errors: Errors) {
    this._errors = errors;
  }
  @action set_s2_type(source: ValueSource) {
    this.s2_type = source;
  }

  // The field's side

  get live_expression() {
    return this.expr ? this.expr.pyson() : {};
  }
  get operator_option(): Partial<Option> {
    return (this.expr && this.expr.operator) || {};
  }
  get formatted_condition(): FormattedNode {
    return this.expr ? formatted_of(this.expr) : {};
  }
  get field_name(): unknown {
    return this.formatted_condition.field_name ?? '';
  }
  get value(): unknown {
    return this.formatted_condition.value ?? '';
  }
  /** The side that names a field. It may be just the field's name. */
  private get s1(): FormattedNode {
    const { field_name } = this.formatted_condition;
    return is_object(field_name) ? field_name : { field_name };
  }
  get s1_field_name(): string {
    return String(this.s1.field_name ?? '');
  }
  private find_field({ base_field, field_name }: FormattedNode): Field | undefined {
    return this.screen.fields.find(({ name }) => name === (base_field || field_name));
  }
  get s1_field(): Field | undefined | '' {
    return this.formatted_condition.field_name ? this.find_field(this.s1) : '';
  }
  get s1_field_default_type(): string {
    const field = this.s1_field;
    return field ? type_of(field) : '';
  }
  get s1_field_type(): string {
    return this.s1._type || this.s1_field_default_type;
  }
  get s1_default(): unknown {
    return this.s1.default ?? '';
  }
  get s1_operator_options(): Option[] {
    return this.s1_field
      ? this.parser.get_operator_options(this.s1_field_type, this.formatted_condition)
      : [];
  }

  // The value's side

  get s2_value(): unknown {
    const { value } = this.formatted_condition;
    const [only, ...others] = Array.isArray(value) ? value : [];
    // A list with a single value may hold a reference to another field.
    return others.length || !is_shown_node(only) ? value : only.formatted_condition;
  }
  /**
   * `s2_value` as a field holds it. Dates are converted, because `s2_value` ignores their own start and counts from
   * today.
   */
  private get entered_value(): unknown {
    const is_moment = this.expr && is_temporal(this.s2_value);
    return is_moment ? compared_moment(this.condition_set, this.expr as Comparison) : this.s2_value;
  }
  /** The value, if it refers to another field. */
  private get s2(): FormattedNode | undefined {
    const value = this.s2_value;
    return is_object(value) && value.field_name ? value : undefined;
  }
  get s2_is_pyson(): boolean {
    return !!this.s2;
  }
  get s2_field_name(): string {
    return String(this.s2?.field_name ?? '');
  }
  get s2_field(): Field | undefined | '' {
    const { s2_value: field_name } = this;
    return field_name ? this.find_field(this.s2 ?? { field_name }) : '';
  }
  get s2_options(): readonly Option[] {
    return this.parser.s2_options ?? sources;
  }
  get initial_s2_type(): ValueSource {
    const { get_s2_type } = this.parser;
    return get_s2_type ? get_s2_type(this.s2_value) : this.s2_is_pyson ? 'field' : 'value';
  }
  /** The type of the widget for the value. A path into a related record ends in a field of another type. */
  private get value_type(): string {
    const field = this.s1_field;
    const type = field && field.name === this.s1_field_name ? this.s1_field_default_type : this.s1_field_type;
    return this.parser.get_value_field_type(type, this.operator_option.value ?? '');
  }
  /** The field whose widget enters the value. Each read creates a new one. */
  get s1_field_copy(): Field | false {
    const field = this.s1_field;
    if (!field || this.operator_option.single_statement) return false;
    return value_field(field, this.value_type, this.screen);
  }
  @action setup_record() {
    this.record = scratch_record(this.screen, record => this.on_record_change(record));
    const field = this.s1_field;
    if (field) this.record.store({ [field.name]: this.entered_value || this.s1_default });
  }

  // Edits

  on_record_change(record: Record, _names?: string[]) {
    const field = this.s1_field;
    if (!field) return;
    const value = record.get_value(field.name);
    const kind = this.s1_field_type as TemporalKind;
    const is_moment = temporal_kinds.includes(kind) && is_set(value);
    this.on_value_change(is_moment ? written_moment(this.condition_set, value, kind) : value);
  }
  /** `value` is a field if the condition compares two fields. */
  @action on_value_change(value: unknown) {
    if (!this.expr) return;
    const is_taken = take_value(this.condition_set, this.expr, this.fitting_value(value), this.s1_default);
    this.set_errors(is_taken ? {} : { error: unfit });
  }
  private fitting_value(value: unknown): unknown {
    if (this.s2_type === 'field' && is_field(value))
      return this.parser.create_default_eval(value.name, type_of(value));
    // Search domains need a list here. PYSON makes one from a single value.
    const is_list = domain_list_operators.includes(this.operator_option.value ?? '');
    // A cleared widget gives null, which conditions can't compare with a number. Use the type's default.
    if (!is_set(value) || value === false)
      return is_list ? [] : this.parser.get_default_value(this.value_type);
    return is_list && !Array.isArray(value) && this.s2_type === 'value' ? [value] : value;
  }
  @action on_value_type_change(source: ValueSource) {
    this.set_s2_type(source);
    if (source !== 'value') return;
    this.on_value_change(null);
    this.setup_record();
  }
  /** Keeps the operator if the new field has it, too. */
  @action on_field_change(field: Field) {
    const type = type_of(field);
    const node = this.parser.create_default_expr(field.name, this.parser.get_default_value(type), field);
    const options = this.parser.get_operator_options(type, formatted_of(node));
    const labelled = (operator?: Partial<Option>) => options.find(({ label }) => label === operator?.label);
    const wanted = labelled(this.operator_option) ?? labelled(node.operator) ?? options[0];
    this.swap_expr((wanted && under_operator(this.condition_set, node, wanted.value)) || node);
    this.validate();
  }
  @action on_operator_change(operator: string) {
    const { expr, s1_field: field } = this;
    if (!expr) return;
    const fresh = () => {
      const value = this.parser.get_default_value(this.s1_field_type);
      return this.parser.create_default_expr(this.s1_field_name, value, field || undefined);
    };
    // The former value may make no sense with the new operator. Then start from a default one.
    this.swap_expr(
      under_operator(this.condition_set, expr, operator) ??
        under_operator(this.condition_set, fresh(), operator) ??
        expr,
    );
  }
  @action swap_expr(node: Comparison) {
    this.set_expr(node);
    this.set_s2_type(this.initial_s2_type);
    // After an operator without a value, such as "is empty", there is no value to compare with. Use a default.
    if (!node.operator?.single_statement && !is_set(compared_value(node))) this.on_value_change(null);
    this.setup_record();
  }
  validate(): boolean {
    this.set_errors(this.expr ? {} : { error: incomplete });
    return !!this.expr;
  }
  remove() {
    if (this.parent) this.parent.remove_child(this);
    else this.condition_set.root_component.set_root_component(null);
  }
}
