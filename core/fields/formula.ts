import { read_dependencies } from '../expr/dependencies';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { is_object } from '../session/requests/answers';
import { createField } from './create-field';
import { Field, masked } from './field/field';
import { FloatField } from './number';
import type { FieldDefinition } from './types';

const computed_types = ['formula', 'function_classmethod'];

/** The ordinary type, such as "float", that displays a computed value. */
export function underlying_type(definition: FieldDefinition): string {
  const type = definition.underlying_field_type || definition.formula_field_widget || 'char';
  // A computed field inside a computed field would never end.
  return computed_types.includes(type) ? 'char' : type;
}

/** Creates the field that displays a computed value. Script and label stay with the outer field. */
export const inner_field = (definition: FieldDefinition, screen?: Screen) =>
  createField(
    { ...definition, type: underlying_type(definition), on_change: false, external_label: false },
    screen,
  );

/** Numbers are formatted, other values stay as they are. */
export const formatted = (inner: Field | undefined, value: unknown): unknown =>
  inner instanceof FloatField ? inner.get_formatted_value(false, value) : value;

/** Base of fields whose value the server computes. An ordinary field inside, the `field_widget`, displays it. */
abstract class ComputedField extends Field {
  formula_field_widget: string;
  storage_mode: FieldDefinition['storage_mode'];

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.formula_field_widget = underlying_type(definition);
    this.storage_mode = definition.storage_mode;
    this.formula_dependencies = read_dependencies(definition.formula_dependencies);
    this.readonly = true;
    this.field_widget = inner_field(definition, screen);
    if (this.field_widget.render_as_view) {
      this.focusable = false;
      this.default_height = 6;
    }
  }
  override get filter_type(): string {
    return this.formula_field_widget;
  }
  get_formatted_value(record: Record): unknown {
    const value = record.get_value(this.name);
    if (this.field_widget instanceof FloatField) return formatted(this.field_widget, value);
    return this.hide_value && value ? masked : value;
  }
}

export abstract class FormulaField extends ComputedField {
  selection_options: FieldDefinition['selection_options'];

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.focusable = false;
    this.selection_options = definition.selection_options;
  }
  override get_string_value(record: Record, value: unknown = false): string {
    const shown = value || record.get_value(this.name);
    if (!shown && shown !== 0) return '';
    if (this.hide_value) return masked;
    // Let the inner field format numbers and times as everywhere else, then remove the prefix if it has added one.
    // Dates, links and choices add none.
    const text = String(this.field_widget!.get_string_value(record, value || undefined) ?? '');
    const prefix = String(this.prefix || '');
    return text.startsWith(prefix) ? text.slice(prefix.length) : text;
  }
  /** Whether the server is still computing the value. Undefined if the record holds no computed value. */
  is_loading(record: Record): boolean | undefined {
    const value = record.get_value(this.name);
    return is_object(value) && 'loading' in value ? Boolean(value.loading) : undefined;
  }
}

export class InlineFormulaField extends FormulaField {
  formula_value: FieldDefinition['formula_value'];

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.formula_value = definition.formula_value;
  }
}

export const createFormulaField = (definition: FieldDefinition, screen?: Screen) =>
  new InlineFormulaField(definition, screen);

export class FunctionClassMethod extends ComputedField {
  backend_method_name: string;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.backend_method_name = definition.backend_method_name || '';
  }
  /** Formatted like an ordinary field of the same type. */
  override get_string_value(record: Record, value?: unknown): string | null {
    return this.field_widget!.get_string_value(record, value) || super.get_string_value(record, value);
  }
}
