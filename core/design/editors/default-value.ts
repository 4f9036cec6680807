import { computed, observable, observableRef } from 'mobx';
import { is_set } from '../../expr/common/is-set';
import { read_json } from '../../expr/common/json';
import { type_of } from '../../expr/field-types';
import { createField } from '../../fields/create-field';
import type { Field } from '../../fields/field/field';
import { MultiSelectionField, SelectionField } from '../../fields/selection';
import type { FieldDefinition } from '../../fields/types';
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import { is_object } from '../../session/requests/answers';
import { type DesignedScreen, resolveEditedScreen } from '../edited-screen';
import { scratch_record } from '../scratch-record';

const number_or_null = (value: number) => (Number.isNaN(value) ? null : value);

/** Converts the stored text of a default to a field's value. */
export function parseDefault(type: string, value: unknown): unknown {
  if (!is_set(value)) return null;
  const { holds } = type_of(type);
  if (holds === 'whole number' || type === 'many2one')
    return number_or_null(Number.parseInt(String(value), 10));
  if (holds === 'number') return number_or_null(Number.parseFloat(String(value)));
  if (type === 'boolean') return value === true || value === 'true' || value === '1';
  return holds === 'choices' ? choices_in(value) : value;
}

/** Reads the chosen options. They are stored with commas between them; the server also writes them as a JSON list. */
function choices_in(value: unknown): unknown {
  const list = read_json(value);
  return Array.isArray(list) ? list : String(value).split(',');
}

/** Finds the option for a stored default. The default is text, but options can have numbers as values. */
function as_option(field: Field, value: unknown): unknown {
  if (Array.isArray(value)) return value.map(item => as_option(field, item));
  const options =
    field instanceof SelectionField || field instanceof MultiSelectionField ? field.selection_options : [];
  const option = options.find(each => String(each.value) === String(value));
  return option ? option.value : value;
}

/** Converts a field's value to the text that is stored as its default. */
export function serializeDefault(type: string, value: unknown): string {
  if (!is_set(value)) return '';
  if (type === 'boolean') return value ? 'true' : 'false';
  if (type === 'many2one' && is_object(value)) return is_set(value.id) ? String(value.id) : '';
  return String(value);
}

export const isFormulaDefault = (value: unknown): boolean =>
  typeof value === 'string' && value.trimStart().startsWith('=');

interface DefaultValueOptions {
  screen?: DesignedScreen | null;
  fieldName?: string;
  ftype?: string;
  value?: unknown;
  selectionOptions?: FieldDefinition['selection_options'];
}

/** The editor of a field's default. The user enters it with the field's own widget; it is stored as text. */
export class DefaultValueEditorModel {
  readonly screen: Screen | null;
  @observable accessor fieldName: string;
  @observable accessor ftype: string;
  @observableRef accessor selectionOptions: FieldDefinition['selection_options'];
  private readonly initial: unknown;
  private notify?: (text: string) => void;
  private field?: Field;
  private record?: Record;

  constructor({
    screen,
    fieldName = '',
    ftype = '',
    value = '',
    selectionOptions = '',
  }: DefaultValueOptions = {}) {
    this.screen = resolveEditedScreen(screen);
    this.fieldName = fieldName;
    this.ftype = ftype;
    this.selectionOptions = selectionOptions;
    this.initial = value;
  }
  /** `notify` gets the default as text after every edit. */
  setNotify(notify: (text: string) => void) {
    this.notify = notify;
  }
  @computed get supportsNativeInput(): boolean {
    return !!type_of(this.ftype).has_default;
  }
  /** The field whose widget enters the default. The view's own field is best, because it has all settings. */
  get valueField(): Field | null {
    if (this.screen && this.supportsNativeInput) this.field ??= this.find_field(this.screen);
    return this.field ?? null;
  }
  private find_field(screen: Screen): Field | undefined {
    const own = screen.get_field_by_name(this.fieldName);
    if (own && type_of(own.type).has_default) return own;
    const name = this.fieldName || '__default_value__';
    const { ftype: type, selectionOptions: selection_options } = this;
    try {
      return createField({ id: name, name, description: '', type, selection_options, visible: true }, screen);
    } catch {
      return undefined; // Some types have no field class.
    }
  }
  get valueRecord(): Record | null {
    const { valueField: field, screen } = this;
    if (!this.record && field && screen) {
      this.record = scratch_record(screen, record => {
        this.notify?.(serializeDefault(this.ftype, record.get_value(field.name)));
      });
      this.record.store({ [field.name]: as_option(field, parseDefault(this.ftype, this.initial)) });
    }
    return this.record ?? null;
  }
  dispose() {}
}
