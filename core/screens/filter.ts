import { action, observable, observableRef } from 'mobx';
import { read_json } from '../expr/common/json';
import { new_uuid } from '../expr/common/uuid';
import { holds_number, type_of } from '../expr/field-types';
import { createField } from '../fields/create-field';
import type { Field } from '../fields/field/field';
import { getOperator } from '../fields/filter-operators';
import { read_flag } from '../fields/read-text';
import type { ContextMenuOption, SelectionOption } from '../fields/types';
import { translated } from '../session/language/translated';
import type { Filters } from './filters';

/** Attributes of a field that its filter must not take over, because they only make sense on a record. */
const not_of_filters = {
  visible: true,
  mobile_settings: undefined,
  parent_widget: undefined,
  states: undefined,
  invisible_if: undefined,
  pyson_invisible_expr: undefined,
  readonly_if: undefined,
  required_if: undefined,
  conditional_style: undefined,
  on_change: undefined,
  on_change_method: undefined,
  default_value: undefined,
  min_date: undefined,
  max_date: undefined,
  widget: undefined,
  external_label: undefined,
  no_wrap: undefined,
  content_only: undefined,
};

export const getDefaultOperator = (type: string): string => type_of(type).first_operator ?? 'ilike';

/** Whether the user can choose several values in the filter's row. */
export function takes_several({ type }: Field): boolean {
  const { holds } = type_of(type);
  return holds === 'choices' || holds === 'links';
}

/**
 * Converts a value from a search or a view to the form that the row's field needs. There, a list may be a single value,
 * and numbers and flags may be texts.
 */
function held_value(field: Field, value: unknown): unknown {
  if (takes_several(field)) {
    const list = read_json(value);
    return Array.isArray(list) ? list : [type_of(field.type).holds === 'links' ? as_number(value) : value];
  }
  // Here "1.250" comes from the server and means 1.25. Typed text is read differently.
  if (holds_number(field.type)) return as_number(value);
  const flag = field.type === 'selection' ? read_flag(String(value)) : undefined;
  return flag === undefined ? value : String(Number(flag));
}
const as_number = (value: unknown) =>
  typeof value === 'string' && value.trim() && !Number.isNaN(Number(value)) ? Number(value) : value;

interface FilterOptions {
  description?: string;
  field?: Field;
  operator?: SelectionOption;
  value?: unknown;
  required?: boolean;
  readonly_field?: boolean;
  readonly_operator?: boolean;
  hide_modifiers?: boolean;
  quick_filter?: boolean;
  is_default?: boolean;
  debounce_time?: number;
  filter_id?: number;
  key?: string | null;
  default_value?: unknown;
  /** Searches for a part of the text, whatever the type of the field. */
  as_text?: boolean;
}

/** One row of the filter bar. The bar's `record` stores its value under the row's id. */
export class Filter {
  static readonly script_members = 'all';

  readonly id = new_uuid();
  /** The field in which the user edits the searched value. */
  @observableRef accessor field: Field | '' = '';
  @observable accessor field_name = '';
  @observableRef accessor operator: SelectionOption | '';
  readonly description: string;
  readonly value: unknown;
  readonly required: boolean;
  readonly readonly_field: boolean;
  readonly readonly_operator: boolean;
  readonly hide_modifiers: boolean;
  readonly quick_filter: boolean;
  readonly is_default: boolean;
  readonly debounce_time: number;
  readonly filter_id?: number;
  readonly key: string | null;
  readonly default_value: unknown;

  constructor(
    options: FilterOptions,
    readonly filter_group: Filters,
  ) {
    this.description = options.description || '';
    this.operator = options.operator || '';
    this.value = options.value;
    this.required = !!options.required;
    this.readonly_field = !!options.readonly_field;
    this.readonly_operator = !!options.readonly_operator;
    this.hide_modifiers = !!options.hide_modifiers;
    this.quick_filter = !!options.quick_filter;
    this.is_default = !!options.is_default;
    this.debounce_time = options.debounce_time || 500;
    this.filter_id = options.filter_id;
    this.key = options.key || null;
    this.default_value = options.default_value ?? null;
    if (options.field) this.createFilterField(options.field, options.as_text);
  }

  get locale() {
    return this.filter_group.screen.locale;
  }
  get original_name(): string {
    return this.key || String(this.filter_id);
  }
  get field_options(): readonly Field[] {
    return this.filter_group.fields;
  }
  get operator_options(): SelectionOption[] {
    // The user chooses "True" or "False" for a flag, but compares it as a flag.
    return this.field ? this.field.get_filter_operators(this.field.type === 'selection' && 'boolean') : [];
  }
  get is_field_readonly(): boolean {
    return this.required || this.readonly_field;
  }
  get is_operator_readonly(): boolean {
    return this.required || this.readonly_operator;
  }
  is_visible(): boolean {
    return true;
  }
  /** The name of this row in messages. */
  get label(): string {
    return this.description || (this.field && this.field.description) || this.field_name;
  }
  /** The value without the blank that phone keyboards add after a suggested word. */
  get searched_value(): unknown {
    const value = this.filter_group.record.get_value(this.id);
    return typeof value === 'string' ? value.trim() : value;
  }
  get has_value(): boolean {
    return !!this.field && this.field.has_value(this.filter_group.record) && this.searched_value !== '';
  }

  /** Sets a value from a search or from the view's definition. */
  set_value(value: unknown): void {
    if (this.field) this.field.set_value(held_value(this.field, value), this.filter_group.record);
  }

  /** The type of the input. Long texts, and types that can't be compared, are searched by a part of their text. */
  getFieldType(field: Field): string {
    const { searched_as, operators } = type_of(field.filter_type);
    return field.char_search || !operators ? 'char' : searched_as || field.filter_type;
  }
  @action createFilterField(field: Field, as_text = false): void {
    const t = (text: string) => translated(this.locale, text);
    const yes_or_no = [
      { value: '1', label: t('True') },
      { value: '0', label: t('False') },
    ];
    const definition = {
      ...field.attributes,
      ...not_of_filters,
      type: as_text ? 'char' : this.getFieldType(field),
      name: this.id,
      original_name: this.id,
      readonly: false,
      required: this.required,
      filter: this,
      ...(this.description && { description: this.description }),
      ...(field.filter_type === 'boolean' && { selection_options: yes_or_no }),
    };
    this.field = createField(definition, this.filter_group.screen);
    this.field_name = field.name;
  }
  @action setField(field: Field): void {
    // Use null, not the former field's empty value: a number field would take an empty text or list for a value.
    this.filter_group.record.set_values({ [this.id]: null, [`${this.id}.`]: null });
    this.createFilterField(field);
    // A relation may be searched by text. Then the operator must compare a part of its name, not ids.
    this.operator = getOperator(getDefaultOperator(field.char_search ? 'char' : field.filter_type));
  }
  @action setOperator(operator: SelectionOption): void {
    this.operator = operator;
  }

  // Design mode, in the browser host only.
  open_context_menu(target: unknown): void {
    const menu = this.filter_group.screen.group.context_menu_handler;
    if (menu) menu.open(this, target, undefined, this.description);
  }
  get_context_menu_options(_record?: unknown, screen = this.filter_group.screen): ContextMenuOption[] {
    const { editor } = screen;
    return editor && editor.design_mode && editor.editable_field() ? this.get_edition_context_menu() : [];
  }
  get_edition_context_menu(): ContextMenuOption[] {
    return [
      { label: 'Edit', action: () => this.edit_filter() },
      { label: 'Delete', action: () => this.delete() },
    ];
  }
  edit_filter(): void {
    const { editor } = this.filter_group.screen;
    if (editor) editor.openFilterScreen(this.filter_id);
  }
  delete(): void {
    if (this.filter_id !== undefined) this.filter_group.screen.deleteFilter([this.filter_id]);
  }
}
