import type { ReactNode } from 'react';
import type { StyleProp, TextStyle } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { FieldState } from '../../../core/fields/types';
import { own } from '../../../core/records/by-name';
import type { Record } from '../../../core/records/record/record';

/** A binary field that asks the view's host for a photo. */
export interface CameraTarget {
  field: Field;
  record: Record;
  callback?(): void;
}

/** Opens the host's camera for a field; false closes it. */
export type OpenCamera = (target: CameraTarget | false) => void;

/** What the form hands through to every widget. */
export interface FormProps {
  focusedField?: string;
  setFocus?(name: string): void;
  focusNextField?(name: string): void;
  /** What the return key does, where it isn't to go on to the next field. */
  onSubmit?(): void;
  variant?: string;
  noWrap?: boolean;
  openCamera?: OpenCamera;
  show_tooltip?: boolean;
  show_resources?: boolean;
  remove_extra_height?: boolean;
  always_visible?: boolean;
  /** False for a field that is only shown here, whatever the record allows. */
  edition_mode?: boolean;
  noLabel?: boolean;
  [key: string]: unknown;
}

/** What a widget receives. It keeps no value of its own: it shows the record's, and writes each edit at once. */
export interface WidgetProps extends FormProps {
  field: Field;
  record: Record;
  value?: unknown;
  state_attrs: Partial<FieldState>;
  /** Writes through the field to the record. */
  onChange(value: unknown): void;
  onFocus(): void;
  /** The widget has lost the focus, or has committed a value: the field's change hook runs. */
  handleFieldBlur(event?: unknown, value?: unknown): void;
  style: StyleProp<TextStyle>;
}

/** What is wrong with a field of this record. A value that was asked for stops being missing once it is there. */
export function error_of(
  field: { name: string; has_value?(record: Record): boolean },
  record: { _errors?: { [name: string]: unknown } },
): unknown {
  const error = own(record._errors, field.name);
  return error === 'required' && field.has_value?.(record as Record) ? undefined : error;
}

export const has_errors = ({ _errors }: Record) => Object.keys(_errors).length > 0;

export type Widget = (props: WidgetProps) => ReactNode;
