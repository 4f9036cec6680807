import type { ReactNode } from 'react';
import type { StyleProp, TextStyle } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { FieldState } from '../../../core/fields/types';
import { own } from '../../../core/records/by-name';
import type { Record } from '../../../core/records/record/record';

/** The field and record for which the camera is opened. */
export interface CameraTarget {
  field: Field;
  record: Record;
  callback?(): void;
}

/** Opens the camera for a field. False closes it. */
export type OpenCamera = (target: CameraTarget | false) => void;

/** Properties that a form passes to all its widgets. */
export interface FormProps {
  focusedField?: string;
  setFocus?(name: string): void;
  focusNextField?(name: string): void;
  /** Called by the return key. Without it, the key goes to the next field of the form's layout. */
  onSubmit?(): void;
  variant?: string;
  noWrap?: boolean;
  openCamera?: OpenCamera;
  show_tooltip?: boolean;
  show_resources?: boolean;
  remove_extra_height?: boolean;
  always_visible?: boolean;
  /** False makes the field read-only, whatever the record's state allows. */
  edition_mode?: boolean;
  noLabel?: boolean;
  [key: string]: unknown;
}

/** Properties of a widget. A widget shows the record's value, and keeps none of its own. */
export interface WidgetProps extends FormProps {
  field: Field;
  record: Record;
  value?: unknown;
  state_attrs: Partial<FieldState>;
  /** Sets a value that the user has chosen, and runs the field's change hook, which gets `told` if it is given. */
  onChange(value: unknown, told?: unknown): void;
  /** Sets a text that the user is still typing. Call `handleFieldBlur` when the user has finished. */
  onType(value: unknown): void;
  onFocus(): void;
  /** Runs the field's change hook after the user has typed. */
  handleFieldBlur(): void;
  style: StyleProp<TextStyle>;
}

/** The error of a field in this record. "required" no longer counts once the field has a value. */
export function error_of(
  field: { name: string; has_value?(record: Record): boolean },
  record: { _errors?: { [name: string]: unknown } },
): unknown {
  const error = own(record._errors, field.name);
  return error === 'required' && field.has_value?.(record as Record) ? undefined : error;
}

/** Empties an optional field. Undefined if there is nothing to empty, and for filters, which users remove instead. */
export function emptier({
  field,
  record,
  state_attrs,
  onChange,
}: Pick<WidgetProps, 'field' | 'record' | 'state_attrs' | 'onChange'>): (() => void) | undefined {
  const can_empty = !state_attrs.required && !record._is_filter && field.has_value(record);
  return can_empty ? () => onChange(null) : undefined;
}

export const has_errors = ({ _errors }: Record) => Object.keys(_errors).length > 0;

export type Widget = (props: WidgetProps) => ReactNode;
