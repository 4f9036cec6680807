import { has_own } from './common/data';
import type { Clause } from './types';

type Values = { [name: string]: unknown };

/** A text with its templates filled, and the value of each template's path. */
interface FilledTemplate {
  str: string;
  variables: Values;
}

/** The part of a record that is needed to fill a text. */
interface TemplateRecord {
  _values?: Values | null;
  screen?:
    | { get_field_by_any_name(name: string): { name: string } | null | undefined | false }
    | null
    | false;
}

const template = /\{[^}]+\}/g;
const whole_template = /^\{[^}]+\}$/;

const is_absent = (value: unknown) => value === null || value === undefined || Number.isNaN(value);
const is_empty = (value: unknown) => !value;

const member = (object: unknown, name: string) => (has_own(object, name) ? object[name] : undefined);

const holds_value = (value: unknown): value is { get_value(): unknown } =>
  typeof value === 'object' &&
  value !== null &&
  'get_value' in value &&
  typeof value.get_value === 'function';

/** The data of a related record lies beside its id, under the field's name with a dot. */
function companion_or_member(object: unknown, name: string) {
  const companion = member(object, `${name}.`);
  return is_empty(companion) ? member(object, name) : companion;
}

const begins_with = (path: string, segment: string) => path === segment || path.startsWith(`${segment}.`);

export const bare_path = (path: string) => path.replace('{', '').replace('}', '');

/**
 * The value that a path, bare or in braces, reaches in an object. An unknown name gives the name itself, because default
 * values can be plain words. In a parent's values it gives an empty text.
 */
export function browseObject(
  object: unknown,
  path: string,
  user_context?: unknown,
  _fields?: unknown,
  parent_values?: unknown,
  parent_selected_records: unknown[] = [],
): unknown {
  let rest = String(path ?? '');
  if (rest.includes('{')) rest = bare_path(rest);

  let from = object;
  if (begins_with(rest, '_parent_record')) {
    // The values of a search are named by their whole path.
    if (!parent_values) return member(object, rest) ?? '';
    rest = rest.replace('_parent_record.', '');
    from = parent_values;
  } else if (begins_with(rest, '_parent_selected_records')) {
    from = { _parent_selected_records: parent_selected_records };
  } else if (user_context && begins_with(rest, 'user_context')) {
    from = { user_context };
  }
  if (!from || !rest) return '';

  const segments = rest.split('.');
  if (segments.length === 1) {
    if (!has_own(from, rest)) return from === parent_values ? '' : rest;
    const value = from[rest];
    return holds_value(value) ? value.get_value() : value;
  }
  if (has_own(from, rest)) return from[rest];

  const start = companion_or_member(from, segments[0]);
  if (Array.isArray(start)) {
    const below = segments.slice(1).join('.');
    // The list may contain selected records, whose data lies in `_values`.
    const found = new Set(start.map(element => browseObject(element?._values ?? element, below)));
    return [...found].filter(value => !is_empty(value));
  }
  let current = start;
  for (const segment of segments.slice(1)) {
    if (is_absent(current)) break;
    const next = companion_or_member(current, segment);
    current = is_absent(next) ? '' : next;
  }
  return current;
}

/** Like `browseObject`, but undefined for an unknown name. */
export function find_value(object: unknown, path: string): unknown {
  const found = browseObject(object, path);
  return found === bare_path(path) ? undefined : found;
}

/**
 * Searches only up to the last closing brace. After that there is no template, and a search from each open brace would
 * take minutes in a text full of them.
 */
function replace_templates(text: string, value_of: (span: string) => string): string {
  const end = text.lastIndexOf('}') + 1;
  return text.slice(0, end).replace(template, value_of) + text.slice(end);
}

const without_templates = (text: string) => replace_templates(text, () => '');

/**
 * Replaces each template by its value. A value that looks like a template isn't filled again. A name without a value
 * leaves nothing, so that "Sale {number}" doesn't become "Sale number". The number 0 is a value: "In stock: 0".
 */
function fill(
  text: string,
  values: unknown,
  resolve: (path: string) => string,
  parent_values: unknown,
  selected: unknown[],
): FilledTemplate {
  const variables: Values = {};
  const str = replace_templates(text, span => {
    const path = resolve(span.slice(1, -1));
    const is_unset = !/[.]|^_parent_/.test(path) && !has_own(values, path);
    const found = is_unset ? '' : browseObject(values, path, undefined, undefined, parent_values, selected);
    const value = is_empty(found) && found !== 0 ? '' : found;
    variables[path] = value;
    return String(value);
  });
  return { str, variables };
}

/** The text in an answer of `evalExpr` or `evalRecordExpr`. */
export const filled_text = (filled: FilledTemplate | string): string =>
  typeof filled === 'string' ? filled : filled.str;

/** Fills the templates of a text from an object. Gives a plain string when the text or the object is missing. */
export function evalExpr(
  context: unknown,
  text: string,
  parent_values?: unknown,
  parent_selected_records: unknown[] = [],
): FilledTemplate | string {
  if (!text) return '';
  if (!context) return without_templates(String(text));
  return fill(String(text), context, path => path, parent_values, parent_selected_records);
}

/** Fills the templates of a text from a record. The record's screen also knows fields by former names. */
export function evalRecordExpr(
  record: TemplateRecord | null | undefined,
  text: string,
  parent_values?: unknown,
  parent_selected_records: unknown[] = [],
): FilledTemplate | string {
  if (!text) return '';
  const values = record?._values;
  if (!values) return without_templates(String(text));
  const resolve = (path: string) => {
    const [head] = path.split('.', 1);
    const field = record.screen ? record.screen.get_field_by_any_name(head) : undefined;
    return field ? field.name + path.slice(head.length) : path;
  };
  return fill(String(text), values, resolve, parent_values, parent_selected_records);
}

/** Reads `[[field, operator, value], ...]`, where values may be templates and quotes are optional. */
export function parse_domain(
  context: unknown,
  domain_text: string,
  parent_values?: unknown,
  parent_selected_records: unknown[] = [],
): Clause[] {
  if (!domain_text) return [];
  const pieces = domain_text.trim().slice(1, -1).split(',');
  const clauses: Clause[] = [];
  for (let at = 0; at + 2 < pieces.length; at += 3) {
    const field = pieces[at].replace(/['" [\n]/g, '');
    const operator = pieces[at + 1].replace(/['"]/g, '').trim();
    const text = pieces[at + 2].trimEnd().slice(0, -1).trim();
    let value: unknown = text;
    if (whole_template.test(text)) {
      value = browseObject(context, text, undefined, undefined, parent_values, parent_selected_records);
    } else if (text.includes('{')) {
      value = filled_text(evalExpr(context, text, parent_values, parent_selected_records));
    }
    clauses.push([field, operator, value]);
  }
  return clauses;
}

// The server's rules were written for loose comparison: a number equals its text, null equals unset.
// biome-ignore lint/suspicious/noDoubleEquals: see above
const loosely_equal = (left: unknown, right: unknown) => left == right;
const as_number = (value: unknown) => Number.parseFloat(String(value)) || 0;

function contains(list: unknown, value: unknown): boolean {
  if (Array.isArray(list)) return list.includes(value);
  if (typeof list === 'string') return list.includes(String(value));
  throw new Error('The right side must be a list or a text');
}

const comparisons = new Map<string, (left: unknown, right: unknown) => boolean>([
  ['=', loosely_equal],
  ['!=', (left, right) => !loosely_equal(left, right)],
  ['in', (left, right) => contains(right, left)],
  ['not in', (left, right) => !contains(right, left)],
  ['>', (left, right) => as_number(left) > as_number(right)],
  ['>=', (left, right) => as_number(left) >= as_number(right)],
  ['<', (left, right) => as_number(left) < as_number(right)],
  ['<=', (left, right) => as_number(left) <= as_number(right)],
  ['is_empty', left => loosely_equal(left, null) || loosely_equal(left, '')],
  ['is_not_empty', left => !loosely_equal(left, null) && !loosely_equal(left, '')],
]);

/** Compares two values for a field's state rule. */
export function evalCondition(left: unknown, operator: string, right?: unknown): boolean {
  const compare = comparisons.get(operator);
  if (compare) return compare(left, right);
  if (typeof globalThis.alert === 'function') {
    globalThis.alert(`El operador ${operator} no se encuentra soportado`);
  }
  throw new Error(`Operator ${operator} not Supported`);
}
