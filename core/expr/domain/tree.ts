/*
 * Holds the editable tree of a search domain: groups that contain clauses and further groups.
 * Small edits change a node in place through MobX actions, so that observers notice them. A change
 * of operator or group kind makes a new node instead, which `replace_in_structure` can then put in
 * the old one's place. That function finds nodes by identity, so callers must pass the node object
 * from the current tree, not an equal one.
 */
import { action, observable, observableRef, observableShallow } from 'mobx';
import type { FormattedNode } from '../pyson/base';
import {
  domain_list_operators,
  domain_operator_labels,
  field_type_from_value,
  type OperatorOption,
} from './tables';

export type DomainNode = DomainGroup | DomainClause;
type GroupKind = 'And' | 'Or';

/** Clauses and groups of which all ("And") or at least one ("Or") must hold. */
export class DomainGroup {
  readonly _component = 'condition_group';
  /**
   * Shallow, so adding or removing a node is noticed, while the nodes stay the instances they are.
   * Each node observes its own fields.
   */
  @observableShallow accessor _statements: DomainNode[];
  @observable accessor _op: GroupKind;

  constructor(statements: DomainNode[] = [], op: GroupKind = 'And') {
    this._statements = statements;
    this._op = op;
  }
  pyson() {
    return { __class__: this._op, s: this._statements };
  }
  get_childs() {
    return this._statements;
  }
  @action add_statement(node: DomainNode) {
    this._statements.push(node);
  }
  /**
   * The new group gets its own list, so adding to it leaves this group unchanged, but both share
   * the nodes. Any kind other than 'Or' gives an "And".
   */
  replace(kind: string): DomainGroup {
    return make_group(kind, [...this._statements]);
  }
}

export class And extends DomainGroup {
  constructor(statements: DomainNode[] = []) {
    super(statements, 'And');
  }
}

export class Or extends DomainGroup {
  constructor(statements: DomainNode[] = []) {
    super(statements, 'Or');
  }
}

export const make_group = (kind: string, statements: DomainNode[]): DomainGroup =>
  kind === 'Or' ? new Or(statements) : new And(statements);

/** The value of another field, on the right-hand side of a clause. */
export class DomainFieldRef {
  readonly _component = 'field_ref';

  constructor(
    readonly _field = '',
    readonly _default: unknown = '',
  ) {}
  toString() {
    return this._field;
  }
  get field_name() {
    return this._field;
  }
  get formatted_condition() {
    return { field_name: this._field, default: this._default };
  }
}

export class DomainClause {
  readonly _component = 'condition';
  _type?: string;
  @observable accessor _field: string;
  @observable accessor _operator: string;
  /**
   * Only assigning a new value is noticed. Changing a list in place would not reach observers, so
   * pass a new list to `update_value`.
   */
  @observableRef accessor _value: unknown;

  constructor(field = '', operator = '=', value: unknown = '') {
    this._field = field;
    this._operator = operator;
    this._value = value;
  }
  pyson() {
    return { __class__: 'Clause', field: this._field, op: this._operator, value: this._value };
  }
  @action update_field(name: string) {
    this._field = name;
  }
  @action update_operator(operator: string) {
    this._operator = operator;
  }
  @action update_value(value: unknown) {
    this._value = value;
  }
  @action update_s2(value: unknown) {
    this._value = value;
  }

  /**
   * An operator without a label, such as "not like" from a domain text, is shown by its own name.
   */
  get operator(): OperatorOption {
    return domain_operator_labels.get(this._operator) ?? { value: this._operator, label: this._operator };
  }
  get formatted_condition(): FormattedNode {
    const path = this._field;
    // A dotted path leads into a related record. "partner.name" gives the base field "partner",
    // and without a known `_type` the type is guessed from the value, so 5 gives 'integer'. A
    // plain field is passed on as its name.
    const dotted = typeof path === 'string' && path.includes('.');
    const field_name = dotted
      ? {
          field_name: path,
          base_field: path.split('.', 1)[0],
          _type: this._type || field_type_from_value(this._value),
          default: '',
        }
      : path;
    return { field_name, value: this._value, default: '' };
  }
  get _condition_field_name() {
    return {
      update_s1: (name: string) => this.update_field(name),
      update_s2: (value: unknown) => this.update_value(value),
    };
  }

  /** This clause with another operator. The value is converted to what that operator takes. */
  replace(operator: string): DomainClause {
    const clause = new DomainClause(
      this._field,
      operator,
      fitted_value(this._operator, operator, this._value),
    );
    // The constructor doesn't take the type. Without this line, a dotted path would fall back to a
    // type guessed from the converted value.
    clause._type = this._type;
    return clause;
  }
}

const is_single = (operator: string) => !!domain_operator_labels.get(operator)?.single_statement;
const is_list = (operator: string) => domain_list_operators.includes(operator);

/**
 * Converts a value between the three shapes that operators take: none, one value or a list. From
 * "=" to "in", 5 becomes [5]. Back from "in" to "=", [5, 7] becomes 5 and the 7 is dropped.
 */
function fitted_value(before: string, after: string, value: unknown): unknown {
  if (is_single(after)) return null;
  // Must come before the checks below: a null kept with "=" would be written to the text and read
  // back as `is_empty`.
  if (is_single(before)) return is_list(after) ? [] : '';
  if (is_list(after) && !is_list(before)) {
    // Only these count as no value. 0 and false are real values and get wrapped in a list.
    if (value === null || value === undefined || value === '') return [];
    return Array.isArray(value) ? value : [value];
  }
  if (is_list(before) && !is_list(after)) return Array.isArray(value) && value.length ? value[0] : '';
  return value;
}

/** A copy of the tree with `target` replaced. Groups are copied, clauses are shared. */
export function replace_in_structure<R extends DomainNode | null>(
  root: DomainNode,
  target: DomainNode,
  replacement: R,
): DomainNode | R {
  if (root === target) return replacement;
  if (!(root instanceof DomainGroup)) return root;
  // Groups on every branch are rebuilt, even where nothing matched, so references to groups of the
  // old tree don't match in the new one. A null replacement is filtered out below, and a group
  // that loses its last node stays as an empty group.
  const statements = root._statements.map(node => replace_in_structure(node, target, replacement));
  return make_group(
    root._op,
    statements.filter(node => node !== null),
  );
}

/**
 * Gives null when the target is the root itself, so callers must be ready for a tree that is gone.
 */
export const remove_from_structure = (root: DomainNode, target: DomainNode) =>
  replace_in_structure(root, target, null);
