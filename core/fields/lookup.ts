import { find_value } from '../expr/templates';
import type { Json } from '../expr/types';
import { BinaryValue } from '../records/holders/binary-value';
import type { Record as DataRecord } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { Field } from './field/field';
import { inner_field, read_dependencies, underlying_type } from './formula';
import type { FieldDefinition, Style } from './types';

const is_missing = (value: Json) => value === null || value === undefined || value === '';

/** Shows a value of a record that another field links to, such as the city of the customer. */
export class LookUpField extends Field {
  /** The root field's name and a path into its data. */
  expression: string;
  depends: string[];
  formula_field_widget: string;
  storage_mode: Json;
  formula_dependencies: string[];

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.readonly = true;
    this.expression = definition.lookup_expression || '';
    this.depends = [this.expression.split('.')[0]];
    this.formula_field_widget = underlying_type(definition);
    this.storage_mode = definition.storage_mode;
    this.formula_dependencies = definition.formula_dependencies
      ? read_dependencies(definition.formula_dependencies)
      : this.depends;
    this.field_widget = inner_field(definition, screen);
  }
  override get filter_type(): string {
    return this.formula_field_widget;
  }
  get root_field(): Field | undefined {
    return this.screen?.get_field_by_any_name(this.depends[0]);
  }
  /** Whether the root field's own data holds the value; otherwise the server sends it apart. */
  get pre_readed_value(): boolean {
    const root = this.root_field as Json;
    if (root?.type === 'dict') return true;
    return Boolean(root?.read_fields?.includes(this.expression.slice(this.depends[0].length + 1)));
  }

  get_raw_value(record: DataRecord): Json {
    if (this.expression === this.name || !this.pre_readed_value) return record.get_value(this.name);
    return find_value(record.values_along(this.expression), this.expression) ?? ' ';
  }
  parse_value(raw: Json, flag: Json = false): Json {
    const inner = this.field_widget as Json;
    if (typeof raw !== 'string' || !inner.parse_value) return raw;
    return raw.trim() ? inner.parse_value(raw, flag) : null;
  }
  override get_value(record: DataRecord, flag: Json = false): Json {
    return this.parse_value(this.get_raw_value(record), flag);
  }
  get_formatted_value(record: DataRecord): Json {
    const inner = this.field_widget as Json;
    const value = this.get_value(record);
    return inner.get_formatted_value ? inner.get_formatted_value(false, value) : value;
  }
  override get_string_value(record: DataRecord): string {
    const text = this.field_widget!.get_string_value(record);
    if (!is_missing(text)) return text;
    const raw = this.get_raw_value(record);
    return is_missing(raw) ? text : this.field_widget!.get_string_value(record, raw);
  }
  override get_style(record: DataRecord): Style {
    return { ...super.get_style(record), ...this.field_widget!.get_style(record, this.get_value(record)) };
  }
  get_dependencies(record: DataRecord): { [name: string]: Json } {
    const value_of = (name: string) => {
      const value = record.get_value(name);
      return value instanceof BinaryValue ? value.id : value;
    };
    return Object.fromEntries(this.depends.map(name => [name, value_of(name)]));
  }
  is_loading(record: DataRecord): boolean {
    const value = record.get_value(this.name);
    return value ? Boolean(value.loading) : true;
  }
}
