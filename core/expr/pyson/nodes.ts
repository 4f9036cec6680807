/*
 * Defines the nodes of a condition tree and registers them by tag, so that stored text can be
 * turned into objects and back. A stored mapping goes to the `init_from_object` of its class, the
 * constructor checks the operands, and `pyson` gives the mapping to write. Editors read `operator`
 * and `formatted_condition`, and change a node through `update_s1`, `update_s2` or `replace`.
 * `replace` hands the operands to `convert` under neutral names, from which the `init_from_object`
 * of the target class picks. That method may return a node of another class, such as a `Not`
 * around the plain one.
 */
import { action, observableRef, observableShallow } from 'mobx';
import type { OperatorOption } from '../domain/tables';
import {
  as_boolean,
  check,
  type FormattedNode,
  formatted,
  type NodeClass,
  node_classes,
  PYSON,
  types_of,
  types_within,
} from './base';
import { DateNode, DateTimeNode } from './date-nodes';
import { field_type_from_value, get_default_value } from './defaults';
import type { Members } from './values';

const is_node = (value: unknown): value is PYSON => value instanceof PYSON;
/**
 * Null needs its own test, because `types_within` lets it pass as an object; `Greater` accepts a
 * null operand that way. A node counts by its types, so an `Eval` with a list or mapping as
 * default passes.
 */
const is_object = (value: unknown) => value !== null && types_within(value, ['object']);

/** Reads a name from the context. The default applies when the context lacks the name. */
export class Eval extends PYSON {
  /**
   * The annotation widens the type to string. Without it the type would be the literal "Eval", and
   * subclasses could not set their own tag.
   */
  static override readonly tag: string = 'Eval';
  static override readonly members = ['_value', '_default'];
  /**
   * Only assigning a new value is tracked. Changing a held list or mapping in place notifies no
   * observer.
   */
  @observableRef accessor _value: unknown;
  @observableRef accessor _default: unknown;

  constructor(name: unknown, otherwise: unknown = '') {
    super();
    this._value = name;
    this._default = otherwise;
  }
  static override init_from_object({ v, d }: Members): PYSON {
    return new Eval(v, d);
  }
  override pyson(): Members {
    return { __class__: 'Eval', v: this._value, d: this._default };
  }
  /**
   * The type is known before any context exists, because the default stands for the value:
   * `Eval("x", 0)` counts as a number.
   */
  override types() {
    return types_of(this._default);
  }
  override __string_params__() {
    return [this._value, this._default];
  }
  override get attributes() {
    return [this._value, this._default];
  }
  /**
   * A plain name is returned as it is, even when it is not a string. A dotted name also gets its
   * base field and a type: "_parent_f.name" is cut at the first dot to "_parent_f", which becomes
   * "f".
   */
  override get formatted_condition(): FormattedNode {
    const name = String(this._value ?? '');
    if (!name.includes('.')) return { field_name: this._value, default: this._default };
    return {
      field_name: name,
      base_field: name.split('.', 1)[0].replace('_parent_', ''),
      _type: field_type_from_value(this._default),
      default: this._default,
      multi_valued: Array.isArray(this._default),
    };
  }
  @action override update_s1(value: unknown) {
    this._value = value;
  }
  /**
   * The default also sets the node's type, so a new one should keep the type that the surrounding
   * comparison was built with.
   */
  @action override update_s2(value: unknown) {
    this._default = value;
  }
}

/**
 * Gives undefined for a literal and for other nodes, which have no default.
 */
const default_of = (side: unknown) =>
  side instanceof Eval || side instanceof Get ? side._default : undefined;

/** A node that is true or false. */
abstract class Condition extends PYSON {
  override readonly _component: PYSON['_component'] = 'condition';
  override types() {
    return ['boolean'];
  }
}

/** The base of "Bool" and "Not". Their sides are the sides of their only operand. */
abstract class Wrapper extends Condition {
  static override readonly members = ['_value'];
  _value: unknown;

  constructor(value: unknown) {
    super();
    this._value = value;
  }
  override __string_params__() {
    return [this._value];
  }
  /**
   * A negated or wrapped condition is described like its operand; the negation shows only in
   * `operator`. A literal such as the 1 in `Bool(1)` has no field, so only a value is given.
   */
  override get formatted_condition() {
    return is_node(this._value) ? this._value.formatted_condition : { value: this._value };
  }
  override update_s1(value: unknown) {
    if (is_node(this._value)) this._value.update_s1(value);
  }
}

export class Bool extends Wrapper {
  static override readonly tag = 'Bool';

  static override init_from_object({ v }: Members): PYSON {
    return new Bool(v);
  }
  override pyson(): Members {
    return { __class__: 'Bool', v: this._value };
  }
  override get _condition_field_name() {
    return this._value;
  }
  override get operator(): OperatorOption {
    return { value: 'IsNotEmpty', label: 'is not empty', single_statement: true };
  }
  /**
   * `Not` reads this for its own operator, so a `Not` around a `Bool` is shown as "is empty".
   */
  override get negative_operator(): OperatorOption {
    return { value: 'IsEmpty', label: 'is empty', single_statement: true };
  }
  /**
   * The operand's default becomes the right side, so it has the type that `Equal` demands:
   * `Bool(Eval("n", ""))` turns into `Equal(Eval("n", ""), "")`.
   */
  override replace(name: string) {
    return this.convert(name, { s1: this._value, s2: default_of(this._value) });
  }
}

export class Not extends Wrapper {
  static override readonly tag = 'Not';

  constructor(value: unknown) {
    // An operand that is not boolean gets wrapped, so `Not("a")` holds `Bool("a")`.
    super(as_boolean(value, ['boolean', 'object']));
  }
  static override init_from_object({ v }: Members): PYSON {
    return new Not(v);
  }
  override pyson(): Members {
    return { __class__: 'Not', v: this._value };
  }
  override get _condition_field_name() {
    return is_node(this._value) ? this._value._condition_field_name : undefined;
  }
  /**
   * A `Not` around an `Equal` reports "!=", taken from the operand. A literal operand has no
   * operator to negate, and the result is undefined.
   */
  override get operator(): OperatorOption | undefined {
    return is_node(this._value) ? this._value.negative_operator : undefined;
  }
  /** Drops the negation, because the new operator says itself whether it negates. */
  override replace(name: string): PYSON {
    // For example, "!=" to "=" gives the bare `Equal`, while "=" to "!=" builds a fresh `Not` in
    // `NotEqual`.
    return is_node(this._value) ? this._value.replace(name) : this;
  }
  override update_s2(value: unknown) {
    if (is_node(this._value)) this._value.update_s2(value);
  }
}

export class And extends Condition {
  static override readonly tag: string = 'And';
  static override readonly members = ['_statements'];
  override readonly _component = 'condition_group';
  /**
   * Adding, removing and swapping statements is tracked, but the statements themselves are left as
   * they are.
   */
  @observableShallow accessor _statements: unknown[];

  constructor(statements: unknown = []) {
    super();
    // Anything but a list counts as empty and then fails the check below. The arrow function
    // matters: passed directly to `map`, `as_boolean` would get the index as its second argument,
    // which is its list of types. `map` also makes a new list, so later additions do not reach the
    // caller's.
    this._statements = (Array.isArray(statements) ? statements : []).map(statement => as_boolean(statement));
    check(() => this._statements.length >= 2, 'must have at least 2 statements');
  }
  /** The object can be a group's node, which a host converts to this group. */
  static override init_from_object({ s, _statements = s }: Members): PYSON {
    return new And(_statements);
  }
  override pyson(): Members {
    return { __class__: 'And', s: this._statements };
  }
  override __string_params__() {
    return this._statements;
  }
  override get attributes() {
    return this._statements;
  }
  override replace(name: string) {
    return this.convert(name, { s: this._statements });
  }
  /**
   * Adds the node in place and does not wrap it as the constructor does, so the caller passes a
   * node that is already boolean.
   */
  @action add_statement(node: unknown) {
    this._statements.push(node);
  }
}

export class Or extends And {
  static override readonly tag = 'Or';

  /**
   * Needed although the constructor is inherited: the method of `And` would build an `And`.
   */
  static override init_from_object({ s, _statements = s }: Members): PYSON {
    return new Or(_statements);
  }
  override pyson() {
    return { __class__: 'Or', s: this._statements };
  }
}

/**
 * Compares the types as sets, in both directions, so order and repeats do not matter. `Eval("x",
 * 0)` and 5 are both numbers and match; `Eval("n", "")` and 5 do not.
 */
const same_types = (a: unknown, b: unknown) => {
  const [left, right] = [types_of(a), types_of(b)];
  return left.every(type => right.includes(type)) && right.every(type => left.includes(type));
};

export class Equal extends Condition {
  static override readonly tag: string = 'Equal';
  static override readonly members = ['s1', 's2'];

  constructor(s1: unknown, s2: unknown) {
    super();
    this.s1 = s1;
    this.s2 = s2;
    check(() => same_types(s1, s2), 'statements must have the same type On equal class');
  }
  static override init_from_object({ s1, s2 }: Members): PYSON {
    return new Equal(s1, s2);
  }
  override pyson(): Members {
    return { __class__: 'Equal', s1: this.s1, s2: this.s2 };
  }
  override __string_params__() {
    return [this.s1, this.s2];
  }
  override get attributes() {
    return [this.s1, this.s2];
  }
  override get operator(): OperatorOption {
    return { value: 'Equal', label: '=' };
  }
  /**
   * `NotEqual` is a name for editors. The stored form is a `Not` around this node.
   */
  override get negative_operator(): OperatorOption {
    return { value: 'NotEqual', label: '!=' };
  }
}

export class Greater extends Condition {
  static override readonly tag: string = 'Greater';
  static override readonly members = ['s1', 's2', '_equal'];
  _equal: unknown;

  constructor(s1: unknown, s2: unknown, equal: unknown = false) {
    super();
    this.s1 = s1;
    this.s2 = s2;
    // A plain true or false stays, and another value is wrapped, so 1 becomes `Bool(1)`.
    this._equal = as_boolean(equal);
    for (const side of [s1, s2]) {
      // Dates and date nodes pass as objects, and so does null. A text such as "a" is refused.
      const holds = () => types_within(side, ['number', 'object']);
      check(holds, 'statement must be an integer, float, date or datetime');
    }
  }
  static override init_from_object({ s1, s2, e }: Members): PYSON {
    return new Greater(s1, s2, e);
  }
  override pyson(): Members {
    return { __class__: 'Greater', s1: this.s1, s2: this.s2, e: this._equal };
  }
  override __string_params__() {
    return this.attributes;
  }
  override get attributes() {
    return [this.s1, this.s2, this._equal];
  }
  /**
   * The value is "Greater" in both cases; only the label tells ">=" from ">".
   */
  override get operator(): OperatorOption {
    return { value: 'Greater', label: this._equal ? '>=' : '>' };
  }
}

export class Less extends Greater {
  static override readonly tag: string = 'Less';

  static override init_from_object({ s1, s2, e }: Members): PYSON {
    return new Less(s1, s2, e);
  }
  override pyson() {
    // The tag must come after the spread to replace "Greater". An overwritten member keeps its
    // place, so `__class__` is still written first.
    return { ...super.pyson(), __class__: 'Less' };
  }
  override get operator(): OperatorOption {
    return { value: 'Less', label: this._equal ? '<=' : '<' };
  }
}

/** Reads a member of a mapping or a list. */
export class Get extends PYSON {
  static override readonly tag = 'Get';
  static override readonly members = ['_obj', '_key', '_default'];
  @observableRef accessor _obj: unknown;
  @observableRef accessor _key: unknown;
  @observableRef accessor _default: unknown;

  /**
   * A default that is left out is null here, while `Eval` uses an empty text.
   */
  constructor(obj: unknown, key: unknown, otherwise: unknown = null) {
    super();
    this._obj = obj;
    this._key = key;
    this._default = otherwise;
    // Lists pass as well as mappings, and so does a node whose default is one of them.
    check(() => is_object(obj), 'obj must be a dict');
    check(() => types_within(key, ['string']), 'key must be a string');
  }
  static override init_from_object({ v, k, d }: Members): PYSON {
    return new Get(v, k, d);
  }
  override pyson(): Members {
    return { __class__: 'Get', v: this._obj, k: this._key, d: this._default };
  }
  override types() {
    return types_of(this._default);
  }
  override __string_params__() {
    return [this._obj, this._key, this._default];
  }
  /** The path of the workflow input that this node reads. Null when it reads something else. */
  _collect_input_path(node: unknown = this): unknown[] | null {
    if (node instanceof Eval) return node._value === 'inputs' ? [] : null;
    if (!(node instanceof Get)) return null;
    const path = this._collect_input_path(node._obj);
    return path && [...path, node._key];
  }
  override get formatted_condition(): FormattedNode {
    const path = this._collect_input_path();
    // The type is "char" whatever the default is, unlike in `Eval`, where it follows from the
    // default.
    const rest = { _type: 'char', default: this._default };
    if (!path) return { field_name: this._key, source: undefined, ...rest };
    return { field_name: path.at(-1) ?? '', source: 'inputs', input_path: path, ...rest };
  }
  /**
   * The left side is the key, so for a workflow input only the last part of the path changes.
   */
  @action override update_s1(value: unknown) {
    this._key = value;
  }
  @action override update_s2(value: unknown) {
    this._default = value;
  }
}

/** True for an operand that reads a list. */
const holds_list = (value: unknown) => Array.isArray(default_of(value));

/**
 * Null, undefined and an empty text give an empty list, but 0 and false are values and give [0]
 * and [false]. An operand that already reads a list is kept, while `Eval("x", 0)` becomes the one
 * item of a new list.
 */
const as_list = (value: unknown): unknown => {
  if (Array.isArray(value) || holds_list(value)) return value;
  return value === null || value === undefined || value === '' ? [] : [value];
};

/** The single value to look for in a multi-valued field. An empty text when there is no such value. */
export function contains_key(value: unknown): unknown {
  // ["a", "b"] gives "a" and an empty list gives an empty text. With `||` in place of `??`, a
  // first item of 0 or false would be lost.
  const key = Array.isArray(value) ? (value[0] ?? '') : value;
  return is_node(key) || ['string', 'number', 'boolean'].includes(typeof key) ? key : '';
}

export class In extends Condition {
  static override readonly tag: string = 'In';
  static override readonly members = ['_key', '_obj'];
  @observableRef accessor _key: unknown;
  @observableRef accessor _obj: unknown;

  constructor(key: unknown, obj: unknown) {
    super();
    this._key = key;
    this._obj = obj;
    // A literal key may be boolean, but a node that gives a boolean may not. A node that reads a
    // list passes by the separate test below.
    const key_types = is_node(key) ? ['string', 'number'] : ['string', 'number', 'boolean'];
    const is_key = () => holds_list(key) || types_within(key, key_types);
    check(is_key, 'key must be a string or a number');
    check(() => is_object(obj), 'obj must be a dict or a list');
  }
  /**
   * Takes two shapes: `k` and `v` from stored text, `s1` and `s2` from a converted operator.
   * Comparing with undefined keeps keys such as 0 or an empty text.
   */
  static override init_from_object({ k, v, s1, s2 }: Members): PYSON {
    const key = k === undefined ? s1 : k;
    const obj = v === undefined ? s2 : v;
    // Both conditions are stored as "In", and the operands tell them apart. A plain "a" looked up
    // in `Eval("tags", [])` asks whether the field contains a value, so it becomes a `Contains`; a
    // key that is a node stays an `In`.
    if (!is_node(key) && obj instanceof Eval) return new Contains(key, obj);
    return new In(key, as_list(obj));
  }
  override pyson(): Members {
    return { __class__: 'In', k: this._key, v: this._obj };
  }
  override __string_params__() {
    return [this._key, this._obj];
  }
  override get _condition_field_name() {
    return this._key;
  }
  override get _condition_value() {
    return this._obj;
  }
  override get operator(): OperatorOption {
    return { value: 'In', label: 'is one of' };
  }
  override get negative_operator(): OperatorOption {
    return { value: 'NotIn', label: 'is not one of' };
  }
  /**
   * Passes both shapes: the "in" operators take `k` and `v` and keep the full list, while the
   * others take `s1` and `s2`. `In(x, [1, 2])` becomes `Equal(x, 1)`, and an empty list gives an
   * empty text as right side. When the key itself reads a list, the whole list is the right side,
   * so that the types still match.
   */
  override replace(name: string) {
    const first = Array.isArray(this._obj) && this._obj.length ? this._obj[0] : '';
    const s2 = holds_list(this._key) ? this._obj : first;
    return this.convert(name, { s1: this._key, k: this._key, s2, v: this._obj });
  }
  @action override update_s2(value: unknown) {
    this._obj = as_list(value);
  }
}

/** "In" with its sides swapped: a multi-valued field that contains a value. */
export class Contains extends In {
  static override readonly tag: string = 'Contains';

  /**
   * Without `k` the sides come from another operator, with the field in `s1`, so they are swapped
   * here and the value is reduced to a single key.
   */
  static override init_from_object({ k, v, s1, s2 }: Members): PYSON {
    return k === undefined ? new Contains(contains_key(s2), s1) : new Contains(k, v);
  }
  override get _condition_field_name() {
    return this._obj;
  }
  override get _condition_value() {
    return this._key;
  }
  override get operator(): OperatorOption {
    return { value: 'Contains', label: 'contains' };
  }
  override get negative_operator(): OperatorOption {
    return { value: 'NotContains', label: 'does not contain' };
  }
  /**
   * Starts from the field's own description and then overrides its type and default with those of
   * one item. A key "k" gives "char" with an empty text, although the field's default is a list.
   */
  override get formatted_condition(): FormattedNode {
    const type = field_type_from_value(this._key instanceof Eval ? this._key._default : this._key);
    return {
      field_name: {
        ...(is_node(this._obj) ? this._obj.formatted_condition : undefined),
        _type: type,
        default: get_default_value(type),
        multi_valued: true,
      },
      value: formatted(this._key),
    };
  }
  /**
   * Leaves out `k` and `v`, which would hold the swapped sides. Going to "In" with the key "a"
   * therefore gives the field as key and ["a"] as its list.
   */
  override replace(name: string) {
    return this.convert(name, { s1: this._obj, s2: this._key });
  }
  @action override update_s2(value: unknown) {
    this._key = contains_key(value);
  }
}

// Operators that only editors offer. Negated ones are stored as a "Not" around the plain node.

export class IsNotEmpty extends Eval {
  static override readonly tag = 'IsNotEmpty';
  static override init_from_object({ s1 }: Members): PYSON {
    return new Bool(s1);
  }
}
export class IsEmpty extends Eval {
  static override readonly tag = 'IsEmpty';
  /**
   * Only the left side is used, so the value of a converted comparison is dropped.
   */
  static override init_from_object({ s1 }: Members): PYSON {
    return new Not(new Bool(s1));
  }
}
export class NotEqual extends Equal {
  static override readonly tag = 'NotEqual';
  static override init_from_object({ s1, s2 }: Members): PYSON {
    return new Not(new Equal(s1, s2));
  }
}
/**
 * Differs from `Greater` only while it is edited. `pyson` is inherited, so it is stored as
 * "Greater" with `e` true and is read back as a plain `Greater`.
 */
export class GreaterEqual extends Greater {
  static override readonly tag = 'GreaterEqual';
  constructor(s1: unknown, s2: unknown) {
    super(s1, s2, true);
  }
  /**
   * The inherited method would build a `Greater` with `e` undefined, which falls back to false and
   * turns ">=" into ">".
   */
  static override init_from_object({ s1, s2 }: Members): PYSON {
    return new GreaterEqual(s1, s2);
  }
}
export class LessEqual extends Less {
  static override readonly tag = 'LessEqual';
  constructor(s1: unknown, s2: unknown) {
    super(s1, s2, true);
  }
  static override init_from_object({ s1, s2 }: Members): PYSON {
    return new LessEqual(s1, s2);
  }
}
export class NotIn extends In {
  static override readonly tag = 'NotIn';
  /**
   * Leaves the choice to `In`, so both shapes work, a single value becomes a list, and the negated
   * node can also be a `Contains`.
   */
  static override init_from_object(object: Members): PYSON {
    return new Not(In.init_from_object(object));
  }
}
export class NotContains extends Contains {
  static override readonly tag = 'NotContains';
  static override init_from_object(object: Members): PYSON {
    return new Not(Contains.init_from_object(object));
  }
}

/**
 * Each subclass needs its own `tag`. A static member is inherited, so a class without one would
 * register under its parent's tag and replace the parent. `PYSON` is listed too, so text that
 * names it raises an error and is not taken for plain data.
 */
const classes: NodeClass[] = [
  PYSON,
  Eval,
  IsNotEmpty,
  IsEmpty,
  Bool,
  Not,
  And,
  Or,
  Equal,
  NotEqual,
  Greater,
  GreaterEqual,
  Less,
  LessEqual,
  DateNode,
  DateTimeNode,
  Get,
  In,
  NotIn,
  Contains,
  NotContains,
];
// Runs when the module is loaded. A tag that is not registered by then is read as an ordinary
// mapping.
for (const NodeType of classes) node_classes.set(NodeType.tag, NodeType);
