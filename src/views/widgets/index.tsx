/**
 * The widgets of the phone app: which one draws which field. A new type needs a line here and a file of its own.
 * Widgets that draw fields again (a group, an embedded list) import `./field`, never this table.
 */
import type { Json } from '../../../core/expr/types';
import { FormDivider } from '../form/form-divider';
import { FormulaField } from '../form/formula-field';
import { Group } from '../form/group';
import { Notebook } from '../form/notebook';
import { BaseField } from './base-field';
import { BooleanField } from './boolean-field';
import { EmptyWidget } from './field';
import { fieldTypeWidgets, type NamedWidget, namedWidgets, widget_key } from './tables';
import type { Widget } from './types';

export { EmptyWidget, Field } from './field';
export { FieldWrapper } from './field-wrapper';

const text: Widget = ({ handleFieldBlur, ...props }) => <BaseField {...props} onBlur={handleFieldBlur} />;

const by_type: Record<string, Widget> = {
  char: text,
  integer: text,
  float: text,
  text: props => text({ ...props, multiline: true }),
  lookup: ({ handleFieldBlur, onFocus: _, ...props }) => <BaseField {...props} onBlur={handleFieldBlur} />,
  boolean: ({ style: _, ...props }) => <BooleanField {...props} />,
  formula: props => (
    <FormulaField {...props}>
      {fieldTypeWidgets.get((props.field as Json).formula_field_widget)?.(props)}
    </FormulaField>
  ),
  divider: props => <FormDivider {...props} />,
  group: props => <Group {...props} />,
  notebook: props => <Notebook {...props} />,
};

/** Keyed "field-type widget-name": chosen by a field whose definition names a widget. */
const by_name: Record<string, NamedWidget> = {};

for (const [type, widget] of Object.entries(by_type)) fieldTypeWidgets.set(type, widget);
for (const [key, widget] of Object.entries(by_name)) namedWidgets.set(key, widget);

/** What the core's fields ask for when they are built with a named widget. */
export const widgets = {
  get: (type: string, name: string): Widget =>
    namedWidgets.get(widget_key(type, name))?.draw ?? (props => <EmptyWidget field={props.field} />),
  get_definition: (type: string, name: string) =>
    namedWidgets.get(widget_key(type, name))?.definition ?? false,
};
