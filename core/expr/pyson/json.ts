/*
 * Converts between condition text and values or node trees. Encoder first turns temporal values
 * into date nodes and then writes nodes as plain objects. Decoder either evaluates a text against
 * its context or, with noeval, rebuilds the nodes through a JSON reviver. The remaining functions
 * walk such trees, to call handlers by kind of node or to copy a structure with a part exchanged.
 */
import { is_temporal } from '../temporal';
import { copy_node, node_classes, PYSON } from './base';
import { DateNode, DateTimeNode, time_of_day } from './date-nodes';
import { evaluate_text } from './evaluate';
import { type Context, is_mapping, type Members } from './values';

function map_members(value: Members, change: (member: unknown) => unknown) {
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, change(member)]));
}

/** Writes a value that may hold nodes as JSON text. */
export class Encoder {
  prepare(value: unknown): unknown {
    // A wrapper with an expr member stands for that expression. A falsy expr leaves the wrapper
    // itself as the value.
    const own = (value as { expr?: unknown } | null | undefined)?.expr || value;
    if (Array.isArray(own)) return own.map(item => this.prepare(item));
    if (is_temporal(own)) {
      const [year, month, day] = [own.year(), own.month() + 1, own.date()];
      if (own.isDate) return new DateNode(year, month, day).pyson();
      // Nodes count microseconds, so 250 milliseconds are written as 250000. This reverses the
      // division in set_time.
      const time = [own.hours(), own.minutes(), own.seconds(), own.milliseconds() * 1000] as const;
      if (own.isTime) return time_of_day(...time).pyson();
      return new DateTimeNode(year, month, day, ...time).pyson();
    }
    return is_mapping(own) ? map_members(own, member => this.prepare(member)) : own;
  }

  encode(value: unknown): string {
    return JSON.stringify(this.written(this.prepare(value)));
  }

  /** Replaces nodes by plain objects. Undefined members become null, so that they keep their keys. */
  private written(value: unknown): unknown {
    // The plain form of a node can still hold temporal values and other nodes, so it is prepared
    // and written again.
    if (value instanceof PYSON) return this.written(this.prepare(value.pyson()));
    if (Array.isArray(value)) return value.map(item => this.written(item));
    if (is_mapping(value)) return map_members(value, member => this.written(member));
    return value === undefined ? null : value;
  }
}

type Handlers = { [name: string]: ((node: PYSON, accumulator: unknown) => unknown) | undefined };

/** Evaluates a text in a context or, with `noeval`, reads it as a tree of nodes to edit. */
export class Decoder {
  readonly __context: Context;
  readonly noeval: boolean;

  constructor(context: Context = {}, noeval = false) {
    // The parameter's default covers only undefined, so null is replaced here.
    this.__context = context ?? {};
    this.noeval = noeval;
  }

  decode(text: string): unknown {
    return this.noeval ? JSON.parse(text, build) : evaluate_text(text, this.__context);
  }

  prepare_conditions(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(item => this.prepare_conditions(item));
    return is_mapping(value) ? map_members(value, member => this.prepare_conditions(member)) : value;
  }

  /** Calls the handler for each node's kind, outer nodes first. The nodes inside get its result. */
  iterate_pyson(value: unknown, handlers: Handlers, accumulator: unknown = null) {
    let below = accumulator;
    let members: unknown[] = [];
    if (value instanceof PYSON) {
      const handler = value._component && handlers[value._component];
      // Without a handler for its kind, a node passes the outer accumulator on unchanged.
      if (handler) below = handler(value, accumulator);
      members = (value.constructor as typeof PYSON).members.map(name => Reflect.get(value, name));
    } else if (Array.isArray(value)) {
      members = value;
    } else if (is_mapping(value)) {
      members = Object.values(value);
    }
    for (const member of members) this.iterate_pyson(member, handlers, below);
  }

  to_conditions(text: string, handlers: Handlers): unknown {
    const decoded = this.decode(text);
    this.iterate_pyson(decoded, handlers);
    return decoded;
  }
}

/**
 * JSON.parse calls this for the innermost values first, so the members of a node are already nodes
 * when it is built. A mapping with an unknown __class__ stays a plain mapping.
 */
function build(_key: string, value: unknown): unknown {
  if (!is_mapping(value) || !Object.hasOwn(value, '__class__')) return value;
  const { __class__, ...members } = value;
  const NodeType = node_classes.get(String(__class__));
  return NodeType ? NodeType.init_from_object(members) : value;
}

export const decode = (text: string, context: Context = {}, noeval = false): unknown =>
  new Decoder(context, noeval).decode(text);

/** A copy of the structure with each occurrence of `target` replaced. A null replacement removes it. */
export function replace_in_structure(structure: unknown, target: unknown, replacement: unknown): unknown {
  // The target is found by identity, so an equal but separate node is left alone. Texts and
  // numbers match wherever the same value occurs.
  if (structure === target) return replacement;
  const inner = (member: unknown) => replace_in_structure(member, target, replacement);
  if (structure instanceof PYSON) return copy_node(structure, inner);
  // Null marks a removed item, so items that were null before are dropped as well: [1, null, 2]
  // gives [1, 2]. The same holds for the members of mappings below.
  if (Array.isArray(structure)) return structure.map(inner).filter(item => item !== null);
  if (!is_mapping(structure)) return structure;
  return Object.fromEntries(
    Object.entries(map_members(structure, inner)).filter(([, member]) => member !== null),
  );
}

export const remove_from_structure = (structure: unknown, target: unknown): unknown =>
  replace_in_structure(structure, target, null);
