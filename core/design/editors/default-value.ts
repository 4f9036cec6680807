import { computed, observable, observableRef } from 'mobx';
import { read_json } from '../../expr/common/json';
import { type_of } from '../../expr/field-types';
import { createField } from '../../fields/create-field';
import type { Field } from '../../fields/field/field';
import { MultiSelectionField, SelectionField } from '../../fields/selection';
import type { FieldDefinition } from '../../fields/types';
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import { isRecord } from '../../session/answers';
import { type DesignedScreen, resolveEditedScreen } from '../edited-screen';
import { scratch_record } from '../scratch-record';

const is_missing = (value: unknown) => value === null || value === undefined || value === '';
const number_or_null = (value: number) => (Number.isNaN(value) ? null : value);

/** The value that a stored default stands for. */
export function parseDefault(type: string, value: unknown): unknown {
  if (is_missing(value)) return null;
  if (type === 'integer' || type === 'many2one') return number_or_null(Number.parseInt(String(value), 10));
  if (type === 'float' || type === 'numeric') return number_or_null(Number.parseFloat(String(value)));
  if (type === 'boolean') return value === true || value === 'true' || value === '1';
  return type === 'multi_selection' ? choices_in(value) : value;
}

/** Several choices are stored with commas between them, or by the server as the text of a list. */
function choices_in(value: unknown): unknown {
  const list = read_json(value);
  return Array.isArray(list) ? list : String(value).split(',');
}

/** A default is text, whatever the options stand for. */
function as_option(field: Field, value: unknown): unknown {
  if (Array.isArray(value)) return value.map(item => as_option(field, item));
  const options =
    field instanceof SelectionField || field instanceof MultiSelectionField ? field.selection_options : [];
  const option = options.find(each => String(each.value) === String(value));
  return option ? option.value : value;
}

/** The text under which a default is stored. */
export function serializeDefault(type: string, value: unknown): string {
  if (is_missing(value)) return '';
  if (type === 'boolean') return value ? 'true' : 'false';
  if (type === 'many2one' && isRecord(value)) return is_missing(value.id) ? '' : String(value.id);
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

/** A field's default, entered as in a form and kept as text. */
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
  /** Gets the default as text after every edit of the user. */
  setNotify(notify: (text: string) => void) {
    this.notify = notify;
  }
  @computed get supportsNativeInput(): boolean {
    return !!type_of(this.ftype).has_default;
  }
  /** The view's own field where it has one: its widget knows the settings. */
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
      return undefined; // Not every type has a class of its own.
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
