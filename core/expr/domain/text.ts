import { browseObject, evalExpr, filled_text, parse_domain } from '../templates';
import type { Domain } from '../types';
import { domain_operators } from './tables';
import { And, DomainClause, DomainFieldRef, DomainGroup, type DomainNode, make_group } from './tree';

/** True for a text that consists of one template, such as "{id}". */
export const is_expression = (value: unknown): value is string =>
  typeof value === 'string' && /^\{[^{}]*\}$/.test(value);

/** A value as domain text: JSON, except that templates have no quotes. */
export function stringify_value(value: unknown): string {
  if (value === null || value === undefined) return 'null';
  if (value instanceof DomainFieldRef) return JSON.stringify(value._field);
  if (typeof value === 'string') return is_expression(value) ? value : JSON.stringify(value);
  if (Array.isArray(value)) return `[${value.map(stringify_value).join(', ')}]`;
  if (typeof value !== 'object') return JSON.stringify(value);
  const id = 'id' in value ? value.id : undefined;
  return id === null || id === undefined ? JSON.stringify(value) : stringify_value(id);
}

const is_search_text = (operator: string, value: unknown): value is string =>
  (operator === 'like' || operator === 'ilike') && typeof value === 'string' && !is_expression(value);

export class Encoder {
  encode(node: DomainNode | null | undefined): string {
    if (node instanceof DomainClause) return `[${this._serialize_clause(node)}]`;
    return this._serialize(node) || '[]';
  }
  _serialize(node: unknown): string {
    if (node instanceof DomainGroup) return this._serialize_group(node);
    return node instanceof DomainClause ? this._serialize_clause(node) : '';
  }
  _serialize_group(group: DomainGroup): string {
    const texts = group._statements.map(node => this._serialize(node)).filter(Boolean);
    if (group._op === 'Or') texts.unshift('"OR"');
    return `[${texts.join(', ')}]`;
  }
  _serialize_clause(clause: DomainClause): string {
    let [operator, value] = [clause._operator, clause._value];
    if (operator === 'is_empty') [operator, value] = ['=', null];
    else if (operator === 'is_not_empty') [operator, value] = ['!=', null];
    else if (is_search_text(operator, value) && value && !value.includes('%')) value = `%${value}%`;
    return `[${JSON.stringify(clause._field)}, ${JSON.stringify(operator)}, ${stringify_value(value)}]`;
  }
}

export const is_clause = (list: unknown[]): list is [string, string, unknown] =>
  list.length === 3 &&
  typeof list[0] === 'string' &&
  typeof list[1] === 'string' &&
  domain_operators.includes(list[1]);

export function clause_from_array([field, operator, value]: [string, string, unknown]): DomainClause {
  if (value === null && operator === '=') return new DomainClause(field, 'is_empty', null);
  if (value === null && operator === '!=') return new DomainClause(field, 'is_not_empty', null);
  const wrapped = is_search_text(operator, value) && /^%[\s\S]*%$/.test(value);
  return new DomainClause(field, operator, wrapped ? value.slice(1, -1) : value);
}

/** Puts the templates back in place of the placeholders that were parsed instead of them. */
export function restore_placeholders(value: unknown, kept: string[]): unknown {
  if (Array.isArray(value)) return value.map(item => restore_placeholders(item, kept));
  const place = typeof value === 'string' && /^__DOMEXPR_(\d+)__$/.exec(value);
  return place ? (kept[Number(place[1])] ?? value) : value;
}

/** Parses a value that may be written by hand, with single quotes or Python's True, False and None. */
export function parse_literal(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    const literals = text
      .replace(/\b(?:True|False)\b/g, word => word.toLowerCase())
      .replace(/\bNone\b/g, 'null');
    return JSON.parse(literals.replace(/'/g, '"'));
  }
}

/** Matches quoted texts too, so that braces inside them are not taken for templates. */
const texts_and_templates = /"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|\{[^{}]*\}/g;

/**
 * The search domain of a view, with its templates filled from `values`. Some servers leave out the quotes around
 * texts. Only `parse_domain` can read such a domain.
 */
export function filled_domain(
  values: unknown,
  text: string,
  parent_values?: unknown,
  selected: unknown[] = [],
): Domain {
  const fill = (part: unknown): unknown => {
    if (Array.isArray(part)) return part.map(fill);
    if (is_expression(part)) return browseObject(values, part, undefined, undefined, parent_values, selected);
    return typeof part === 'string' ? filled_text(evalExpr(values, part, parent_values, selected)) : part;
  };
  try {
    const domain = parse_literal(
      text.replace(texts_and_templates, span => (span.startsWith('{') ? `"${span}"` : span)),
    );
    if (Array.isArray(domain)) return fill(domain) as Domain;
  } catch {
    // No valid JSON: `parse_domain` reads it below.
  }
  return parse_domain(values, text, parent_values, selected);
}

export class Decoder {
  constructor(
    readonly __context: unknown = {},
    readonly noeval = false,
  ) {}

  /** The tree of a domain text. Null when the text is empty or unreadable. */
  decode(text: string | null | undefined): DomainNode | null {
    try {
      if (!text?.trim()) return null;
      const kept: string[] = [];
      const plain = text.trim().replace(texts_and_templates, span => {
        // A template in quotes is filled as text. The tree has no node for that.
        if (is_expression(span.slice(1, -1))) throw new Error(`A template in quotes: ${span}`);
        return span.startsWith('{') ? `"__DOMEXPR_${kept.push(span) - 1}__"` : span;
      });
      return this._to_ast(restore_placeholders(parse_literal(plain), kept));
    } catch {
      return null;
    }
  }

  _to_ast(value: unknown): DomainNode | null {
    if (!Array.isArray(value)) return null;
    if (is_clause(value)) return clause_from_array(value);
    const head = typeof value[0] === 'string' ? value[0].toUpperCase() : '';
    const headed = head === 'OR' || head === 'AND';
    const nodes = (headed ? value.slice(1) : value)
      .map(item => this._to_ast(item))
      .filter(node => node !== null);
    if (nodes.length === 1) return nodes[0];
    if (headed) return make_group(head === 'OR' ? 'Or' : 'And', nodes);
    return nodes.length ? new And(nodes) : null;
  }
}
