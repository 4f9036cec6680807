import { action, observableRef } from 'mobx';
import type { OperatorOption } from '../domain/tables';
import type { Temporal } from '../temporal';
import { evaluators, not_implemented } from './evaluate';
import type { Context, Members } from './values';

export interface NodeClass {
  new (...values: unknown[]): PYSON;
  readonly tag: string;
  readonly members: readonly string[];
  eval_(object: Members, context: Context): unknown;
  init_from_object(object: Members): PYSON;
}

/** The node classes by their tag, which written conditions carry as `__class__`. */
export const node_classes = new Map<string, NodeClass>();

/** How editors show a node: a comparison by its two sides, and a side by the field that it reads. */
export interface FormattedNode {
  field_name?: unknown;
  value?: unknown;
  default?: unknown;
  /** For a path into a related record: the field that it starts from, and the type of the value that it reaches. */
  base_field?: string;
  _type?: string;
  multi_valued?: boolean;
  source?: 'inputs';
  input_path?: unknown[];
}

export const formatted = (value: unknown): unknown =>
  value instanceof PYSON ? value.formatted_condition : value;

/** A node of a condition. Conditions become trees of nodes only for editing. */
export class PYSON {
  static readonly tag: string = 'PYSON';
  /** The names of the node's operands, in the order of its constructor. */
  static readonly members: readonly string[] = [];

  readonly _component: 'condition' | 'condition_group' | undefined = undefined;
  /** The two sides of a comparison. Editors may write them on other nodes too, which ignore them. */
  @observableRef accessor s1: unknown = undefined;
  @observableRef accessor s2: unknown = undefined;

  static eval_(object: Members, context: Context): unknown {
    return (evaluators.get(PYSON.tag) ?? not_implemented)(object, context);
  }
  static init_from_object(_object: Members): PYSON {
    return not_implemented();
  }

  pyson(): Members {
    return not_implemented();
  }
  types(): string[] {
    return not_implemented();
  }
  __string_params__(): unknown[] {
    return not_implemented();
  }

  get(key: unknown, otherwise: unknown = ''): PYSON {
    return new (node_classes.get('Get')!)(this, key, otherwise);
  }
  in_(obj: unknown): PYSON {
    return new (node_classes.get('In')!)(this, obj);
  }
  contains(key: unknown): PYSON {
    return new (node_classes.get('In')!)(key, this);
  }

  get attributes(): unknown[] {
    return [];
  }
  [Symbol.iterator](): Iterator<unknown> {
    return this.attributes[Symbol.iterator]();
  }
  get_childs(): unknown[] {
    return [...this.attributes];
  }
  toString(): string {
    return value_text(this);
  }

  get _condition_field_name(): unknown {
    return this.s1;
  }
  get _condition_value(): unknown {
    return this.s2;
  }
  get operator(): OperatorOption | undefined {
    return undefined;
  }
  get negative_operator(): OperatorOption | undefined {
    return undefined;
  }
  get formatted_condition(): FormattedNode | Temporal {
    return { field_name: formatted(this._condition_field_name), value: formatted(this._condition_value) };
  }

  /** This condition converted to another operator. Unchanged when the operator has no class. */
  replace(name: string): PYSON {
    return this.convert(name, { s1: this.s1, s2: this.s2 });
  }
  protected convert(name: string, source: Members): PYSON {
    return node_classes.get(name)?.init_from_object(source) ?? this;
  }

  @action update_s1(value: unknown) {
    this.s1 = value;
  }
  @action update_s2(value: unknown) {
    this.s2 = value;
  }
}

/** Any value as text: nodes by their tag and operands, everything else as JSON. */
export function value_text(value: unknown): string {
  if (value === undefined) return '';
  if (value instanceof PYSON) {
    return `${value.pyson().__class__}(${value.__string_params__().map(value_text).join(', ')})`;
  }
  if (Array.isArray(value)) return `[${value.map(value_text).join(', ')}]`;
  if (typeof value !== 'object' || value === null || typeof Reflect.get(value, 'toJSON') === 'function') {
    return JSON.stringify(value);
  }
  const members = Object.entries(value).map(
    ([name, member]) => `${JSON.stringify(name)}: ${value_text(member)}`,
  );
  return `{${members.join(', ')}}`;
}

/** True while a tree is copied. Its operands were checked when the original was made, and are not checked again. */
let copying = false;

/** Copies a node, with each operand passed through `change`. */
export function copy_node(node: PYSON, change: (member: unknown) => unknown): PYSON {
  const NodeType = node.constructor as NodeClass;
  const before = copying;
  copying = true;
  let copy: PYSON;
  try {
    copy = new NodeType();
  } finally {
    copying = before;
  }
  for (const name of new Set([...NodeType.members, 's1', 's2'])) {
    const member = Reflect.get(node, name);
    if (member !== undefined) Reflect.set(copy, name, change(member));
  }
  return copy;
}

/** Throws `message` when an operand breaks a rule. */
export function check(holds: () => boolean, message: string) {
  if (!copying && !holds()) throw new Error(message);
}

export const types_of = (value: unknown): string[] =>
  value instanceof PYSON ? value.types() : [typeof value];
export const types_within = (value: unknown, allowed: string[]) =>
  types_of(value).every(type => allowed.includes(type));

/** Wraps an operand in "Bool" unless it is boolean already. */
export function as_boolean(value: unknown, allowed = ['boolean']): unknown {
  if (copying || typeof value === 'boolean') return value;
  if (value instanceof PYSON && types_of(value).includes('boolean') && types_within(value, allowed))
    return value;
  return new (node_classes.get('Bool')!)(value);
}
