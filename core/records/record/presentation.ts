import { read_json } from '../../expr/common/json';
import { type_of, type ValueKind } from '../../expr/field-types';
import { names_read } from '../../expr/pyson/evaluate';
import { Decoder } from '../../expr/pyson/json';
import { browseObject, evalRecordExpr, filled_text } from '../../expr/templates';
import type { Field } from '../../fields/field/field';
import type { Style } from '../../fields/types';
import { missing_in } from '../../session/connection/recovery';
import { is_object } from '../../session/requests/answers';
import { own } from '../by-name';
import { condition_value } from '../holders/binary-value';
import { NewCalculatedValue } from '../holders/calculated-value';
import { StateAttrs } from '../holders/state-attrs';
import { known_to_server } from '../record-ids';
import { is_loaded } from '../same-record';
import type { RecordValues } from '../types';
import { field_index } from './field-index';
import type { Record } from './record';

export interface RowStyles {
  base: Style;
  fields: { [field_name: string]: Style };
}

/** The styles that the row's values define. `former` is the base style if they define none. */
export function read_styles(record: Record, former: Style): RowStyles {
  const { record_style } = record.screen;
  const values = record._values;
  let base = former;
  const text = record_style ? browseObject(values, record_style) : '';
  // If the row lacks the value, `browseObject` returns the path itself.
  if (text && text !== record_style) {
    const style = read_json(text);
    base = is_object(style) ? style : {};
  }
  return { base, fields: { ...base._fields, ...values._styles } };
}

export function get_style(record: Record, field_name: string): Style {
  const computed = own(record.conditional_styles, field_name)?.get_value();
  const conditional = is_object(computed) && !(computed instanceof Promise) ? computed : {};
  return { ...record.base_style, ...own(record.fields_style, field_name), ...conditional };
}

export function make_conditional_styles(record: Record): { [field_name: string]: NewCalculatedValue } {
  const styles: { [field_name: string]: NewCalculatedValue } = {};
  for (const field of record.screen.fields) {
    if (!field.conditional_style) continue;
    const ask = (holder: NewCalculatedValue) => field.get_conditional_style(holder);
    styles[field.name] = new NewCalculatedValue(field, record, field.conditional_style_dependencies, ask);
  }
  return styles;
}

export function make_states(record: Record): { [field_name: string]: StateAttrs } {
  const states: { [field_name: string]: StateAttrs } = {};
  for (const field of record.screen.fields) states[field.name] = new StateAttrs(field, record);
  return states;
}

export async function load_resources_count(record: Record): Promise<void> {
  if (!known_to_server(record.id)) return;
  const { screen } = record;
  // If this fails, only the counts of the record that was opened last are read again.
  const again = missing_in(screen, 'resources', () => is_loaded(record) && load_resources_count(record));
  const count = await screen.attachment_handler.resources_count(record.id, again);
  if (count && again.wanted()) record.set_resources_count(count);
}

/** Undefined until the server has counted. */
export function total(record: Record, kind: 'attachments' | 'notes'): number | undefined {
  const counted = record.resources_count[kind];
  return counted && (counted.total || 0);
}

const needs_quotes = /["\t\r\n]/;

export function get_string_value(record: Record, fields?: readonly Field[]): string {
  const shown = fields ?? record.screen.fields.filter(field => field.visible);
  const cells = shown.map(field => {
    const text = String(field.get_string_value(record) ?? '');
    return needs_quotes.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
  });
  return cells.join('\t');
}

/** Conditions compare dates as dates, and see of a file only whether there is one. */
const converted = new Set<ValueKind | undefined>(['date', 'datetime', 'time', 'file']);

/**
 * The values that a condition reads, or all values if `names` is null. A component that draws by the condition
 * watches only these. Conditions name the related object of a field `_parent_` and its name.
 */
function condition_context(record: Record, names: readonly string[] | null): RecordValues {
  const context: RecordValues = {};
  if (!names) {
    for (const [name, value] of Object.entries(record._values)) {
      context[name.endsWith('.') ? `_parent_${name.slice(0, -1)}` : name] = value;
    }
    return context;
  }
  for (const name of names) {
    let value = name.endsWith('.') ? undefined : record.get_value(name);
    if (name.startsWith('_parent_')) {
      const companion = record.get_value(`${name.slice('_parent_'.length)}.`);
      if (companion !== undefined) value = companion;
    }
    if (value !== undefined) context[name] = value;
  }
  return context;
}

/** The fields that a condition reads. Undefined when they are known only during evaluation. */
export const fields_read = (condition: unknown): string[] | undefined =>
  typeof condition === 'string'
    ? names_read(condition)?.map(name => name.replace(/^_parent_/, '').split('.', 1)[0])
    : undefined;

export function eval_pyson_expr(record: Record, expression: unknown): unknown {
  if (typeof expression !== 'string') return expression;
  if (!expression) return undefined;
  if (expression === '[]' || expression === '{}') return false;
  const context = condition_context(record, names_read(expression));
  const { by_name } = field_index(record.screen);
  for (const name of Object.keys(context)) {
    const field = by_name.get(name);
    if (field && converted.has(type_of(field.type).holds))
      context[name] = condition_value(field.get_value(record));
  }
  context.active_id = record.id;
  return new Decoder(context).decode(expression);
}

export function get_extended_attributes(record: Record, key: string): { [name: string]: unknown } {
  const text = record.get_value(key);
  if (!text) return {};
  const attributes: unknown = typeof text === 'string' ? JSON.parse(text) : text;
  return is_object(attributes) ? attributes : {};
}

export function mobile_record_title(record: Record): string {
  const { screen } = record;
  const { mobile_record_title: template } = screen;
  if (!template) return '';
  // Only watch the parent if the title uses it, or typing into an order would draw all its lines again.
  const above = template.includes('_parent_record') && screen.parent_record;
  return filled_text(evalRecordExpr(record, template, above ? above._values : undefined));
}
