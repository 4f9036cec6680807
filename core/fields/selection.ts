/*
 * Keeps the options of a choice field in one list format and translates between stored values and
 * those options, for a single value and for lists of values. Options are parsed when a field is
 * built and again when they are set, and they are observable, so MobX observers see the change.
 * Reading looks a stored value up among the current options, while writing reduces an option to
 * its bare value, so a later change of options also changes the labels and colours of values that
 * are stored already.
 */
import { action, observableRef } from 'mobx';
import { read_json } from '../expr/common/json';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { is_object } from '../session/requests/answers';
import { Field } from './field/field';
import { by_label, each_by_label } from './read-text';
import type { FieldDefinition, SelectionOption, Style } from './types';

/** Accepts an array, its JSON text, or lines of "value:label:colour". */
export function normalizeSelectionOptions(options: unknown): SelectionOption[] {
  if (Array.isArray(options)) return options;
  if (typeof options !== 'string' || !options.trim()) return [];
  const parsed = read_json(options);
  // Text that parses to something other than an array gives no options; only undefined leads on to
  // the line format.
  if (parsed !== undefined) return Array.isArray(parsed) ? parsed : [];
  return options
    .split('\n')
    .filter(line => line.trim())
    .map(line => {
      // Values read here are strings: "1:One:red" gives value "1", label "One" and colour "red". A
      // line without a colon gets an empty label, and parts after the third are dropped.
      const [value = '', label = '', color] = line.split(':');
      return color ? { value, label, color } : { value, label };
    });
}

/** Widgets pass the whole option, but the record stores only its value. */
const plain_value = (value: unknown) => (is_object(value) && 'value' in value ? value.value : value);

abstract class OptionField extends Field {
  @observableRef accessor selection_options: SelectionOption[] = [];

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.selection_options = normalizeSelectionOptions(definition.selection_options);
  }
  protected option_of(value: unknown): SelectionOption | undefined {
    // Strict equality: a stored number 1 does not match an option whose value is the text "1".
    return this.selection_options.find(option => option.value === value);
  }
  protected color_of(value: unknown): Style {
    const color = this.option_of(value)?.color;
    return color ? { color } : {};
  }
  @action set_options(options: unknown) {
    this.selection_options = normalizeSelectionOptions(options);
  }
  /** Called by the designer when the `selection_options` attribute changes. */
  set_selection_options(options: unknown) {
    this.set_options(options);
  }
}

export class SelectionField extends OptionField {
  override get_value(record: Record, value_only = false): SelectionOption | SelectionOption['value'] | [] {
    const option = this.option_of(super.get_value(record));
    if (!option) return [];
    return value_only ? option.value : option;
  }
  override get_string_value(record: Record, value?: unknown): string {
    if (is_object(value)) return String(value.label ?? '');
    // A value of 0 or false is still looked up; only null or undefined falls back to the record's
    // value.
    return this.option_of(value ?? super.get_value(record))?.label ?? '';
  }
  override read_text(text: string): unknown {
    return by_label(this.selection_options, text, ({ label }) => label)?.value;
  }
  override get_style(record: Record, value?: unknown): Style {
    return this.color_of(plain_value(value ?? super.get_value(record)));
  }
  override set_value(value: unknown, record: Record) {
    return super.set_value(plain_value(value), record);
  }
  /** 0 and false count as values if an option has them. */
  override has_value(record: Record): boolean {
    const value = record.get_value(this.name);
    return Boolean(value) || ((value === 0 || value === false) && this.option_of(value) !== undefined);
  }
}

function read_list(value: unknown): unknown[] {
  const list = read_json(value);
  return Array.isArray(list) ? list : [];
}

export class MultiSelectionField extends OptionField {
  override get_value(record: Record): (SelectionOption | undefined)[] | '' | null | undefined {
    const stored = super.get_value(record);
    // A value without an option leaves undefined in its place, so positions still match the stored
    // list; get_string_value drops those gaps.
    if (stored) return read_list(stored).map(value => this.option_of(value));
    return stored === '' || stored === null ? stored : undefined;
  }
  /** Options for stored values that the server no longer offers. */
  values_without_option(record: Record): SelectionOption[] {
    return read_list(super.get_value(record))
      .filter((value): value is SelectionOption['value'] => !this.option_of(value))
      .map(value => ({ value, label: String(value) }));
  }
  override get_string_value(record: Record): string {
    return (this.get_value(record) || [])
      .filter(option => option !== undefined)
      .map(option => option.label)
      .join(',');
  }
  override read_text(text: string): unknown {
    return each_by_label(this.selection_options, text, ({ label }) => label);
  }
  override get_style(record: Record, value?: unknown): Style {
    if (!value) return super.get_style(record);
    // Only the first value decides the colour, so a list of several choices takes the colour of
    // its first one.
    const [first] = read_list(value);
    return first === undefined ? {} : this.color_of(plain_value(first));
  }
  /** A text is stored as it is, because it is already the server's JSON list. */
  override set_value(values: unknown, record: Record) {
    // An empty array, or anything else that is neither array nor text, is stored as an empty text.
    const chosen = Array.isArray(values) && values.length ? values.map(plain_value) : '';
    return super.set_value(typeof values === 'string' ? values : chosen, record);
  }
  override has_value(record: Record): boolean {
    const value = super.get_value(record);
    return (Array.isArray(value) || typeof value === 'string') && value.length > 0;
  }
}
