/*
 * Follows a dotted path through a link of the record and leaves formatting, text and part of the
 * style to an inner field built from the same definition. The raw value comes from the linking
 * field's data if that includes the path, and otherwise from the record's own value under this
 * field's name. Parsing starts from that raw value, and the formatted value and the style use the
 * parsed result.
 */
import { is_set } from '../expr/common/is-set';
import { read_dependencies } from '../expr/dependencies';
import { find_value } from '../expr/templates';
import { BinaryValue } from '../records/holders/binary-value';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { is_object } from '../session/requests/answers';
import { type Grain, TemporalField } from './date';
import { Field } from './field/field';
import { formatted, inner_field, underlying_type } from './formula';
import { Many2OneField } from './many2one';
import type { FieldDefinition, Style } from './types';

/** Shows a value of a linked record, such as the city of an order's customer. */
export class LookUpField extends Field {
  /** Path to the value, for example "customer.city". It starts with the name of the field that holds the link. */
  expression: string;
  depends: string[];
  formula_field_widget: string;
  storage_mode: FieldDefinition['storage_mode'];

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.readonly = true;
    this.expression = definition.lookup_expression || '';
    // "customer.city" gives ["customer"]. There is always one entry, which `root_field` and
    // `pre_readed_value` rely on.
    this.depends = [this.expression.split('.')[0]];
    this.formula_field_widget = underlying_type(definition);
    this.storage_mode = definition.storage_mode;
    this.formula_dependencies = definition.formula_dependencies
      ? read_dependencies(definition.formula_dependencies)
      : this.depends;
    this.field_widget = inner_field(definition, screen);
  }
  /** The value belongs to another record, so it doesn't matter whether this one was read completely. */
  override is_unread(_record: Record): boolean {
    return false;
  }
  /**
   * Filters go by the type of the value shown, not by the type of this field.
   */
  override get filter_type(): string {
    return this.formula_field_widget;
  }
  get root_field(): Field | undefined {
    return this.screen?.get_field_by_any_name(this.depends[0]);
  }
  /** Whether the value comes with the data of the linking field. Otherwise the server sends it separately. */
  get pre_readed_value(): boolean {
    const root = this.root_field;
    if (root?.type === 'dict') return true;
    // For "customer.city" this leaves "city". A longer path must be listed whole, so
    // "customer.country.name" needs "country.name" in `read_fields`.
    const path = this.expression.slice(this.depends[0].length + 1);
    return root instanceof Many2OneField && root.read_fields.includes(path);
  }

  /**
   * A path that leads to nothing gives a single space instead of null or undefined. `parse_value`
   * turns that space into null for dates and times.
   */
  get_raw_value(record: Record): unknown {
    if (this.expression === this.name || !this.pre_readed_value) return record.get_value(this.name);
    return find_value(record.values_along(this.expression), this.expression) ?? ' ';
  }
  parse_value(raw: unknown, grain: Grain = false): unknown {
    const inner = this.field_widget;
    if (typeof raw !== 'string' || !(inner instanceof TemporalField)) return raw;
    return raw.trim() ? inner.parse_value(raw, grain) : null;
  }
  override get_value(record: Record, grain: Grain = false): unknown {
    return this.parse_value(this.get_raw_value(record), grain);
  }
  get_formatted_value(record: Record): unknown {
    return formatted(this.field_widget, this.get_value(record));
  }
  /**
   * The inner field first looks for its text in the record itself. Only if that gives none does it
   * get the raw, unparsed value.
   */
  override get_string_value(record: Record): string | null {
    const text = this.field_widget!.get_string_value(record);
    if (is_set(text)) return text;
    const raw = this.get_raw_value(record);
    return is_set(raw) ? this.field_widget!.get_string_value(record, raw) : text;
  }
  /**
   * Where both styles set the same property, the inner field's wins.
   */
  override get_style(record: Record): Style {
    return { ...super.get_style(record), ...this.field_widget!.get_style(record, this.get_value(record)) };
  }
  /**
   * A binary value is represented by its id, so the content itself is left out.
   */
  get_dependencies(record: Record): { [name: string]: unknown } {
    const value_of = (name: string) => {
      const value = record.get_value(name);
      return value instanceof BinaryValue ? value.id : value;
    };
    return Object.fromEntries(this.depends.map(name => [name, value_of(name)]));
  }
  is_loading(record: Record): boolean {
    const value = record.get_value(this.name);
    return value ? is_object(value) && Boolean(value.loading) : true;
  }
}
