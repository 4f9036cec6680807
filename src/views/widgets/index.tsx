/**
 * The widget for each field type on the phone. A field type without a widget shows its value as text. Widgets that draw
 * fields themselves, such as a group, import `./field` and never this file, which would be a cycle.
 */
import type { FieldTypeName } from '../../../core/fields/field-types';
import type { Maybe } from '../../../core/fields/types';
import { FormDivider } from '../form/form-divider';
import { FormulaField } from '../form/formula-field';
import { Group } from '../form/group';
import { Notebook } from '../form/notebook';
import { AsyncSelectField } from './async-select-field';
import { BaseField } from './base-field';
import { BinaryField } from './binary-field';
import { BooleanField } from './boolean-field';
import { DateField } from './date-field';
import { EmptyWidget } from './field';
import { HtmlField } from './html-field';
import { Image } from './image';
import { LinkRadioSelection } from './link-radio-selection';
import { O2MField } from './o2m-field';
import { SelectField } from './select-field';
import { ContentPicture, ContentText } from './shown-value';
import { fieldTypeWidgets, type NamedWidget, named_widgets, widget_key } from './tables';
import type { Widget } from './types';

export { EmptyWidget, Field } from './field';
export { FieldWrapper } from './field-wrapper';

const text: Widget = ({ handleFieldBlur, onType, ...props }) => (
  <BaseField {...props} onChange={onType} onBlur={handleFieldBlur} />
);

const date: Widget = props => <DateField {...props} />;

const by_type: { [type in FieldTypeName]?: Widget } = {
  char: text,
  integer: text,
  float: text,
  text: props => text({ ...props, multiline: true }),
  // A lookup can't be edited, so show its formatted value.
  lookup: ({ handleFieldBlur, onType, onFocus: _, ...props }) => (
    <BaseField
      {...props}
      value={props.field.get_string_value(props.record)}
      onChange={onType}
      onBlur={handleFieldBlur}
    />
  ),
  boolean: ({ style: _, ...props }) => <BooleanField {...props} />,
  date,
  datetime: date,
  binary: props => <BinaryField {...props} />,
  attachment: props => <BinaryField {...props} />,
  many2one: props => <AsyncSelectField {...props} />,
  multi_link: props => <AsyncSelectField {...props} multi />,
  selection: props => <SelectField {...props} />,
  multi_selection: props => <SelectField {...props} multi />,
  one2many: props => <O2MField {...props} />,
  html: props => <HtmlField {...props} />,
  formula: props => {
    // Pass the widget's own field: a date widget asks it for limits, and a relation for options.
    const field = props.field.field_widget ?? props.field;
    const value = field.get_value(props.record);
    return (
      <FormulaField {...props}>{fieldTypeWidgets.get(field.type)?.({ ...props, field, value })}</FormulaField>
    );
  },
  divider: props => <FormDivider {...props} />,
  group: props => <Group {...props} />,
  notebook: props => <Notebook {...props} />,
  content_text: props => <ContentText {...props} />,
  content_attachment: props => <ContentPicture {...props} />,
};

/** Widgets that a field's definition can name. The key is "field-type widget-name". */
const by_name: { [name: string]: NamedWidget } = {
  'many2one link_radio_selection': {
    draw: props => <LinkRadioSelection {...props} />,
    definition: { no_wrap: true, external_label: false },
  },
  'attachment image': { draw: () => <Image />, only_shows: true, definition: { no_wrap: true } },
};

for (const [type, widget] of Object.entries(by_type)) fieldTypeWidgets.set(type, widget);
for (const [key, widget] of Object.entries(by_name)) named_widgets.set(key, widget);

/** The core asks this registry about widgets when it creates fields. */
export const widgets = {
  LinkRadioSelection,
  get: (type: string, name: string): Widget =>
    named_widgets.get(widget_key(type, name))?.draw ?? (props => <EmptyWidget field={props.field} />),
  get_definition: (type: string, name: string) =>
    named_widgets.get(widget_key(type, name))?.definition ?? false,
  can_edit: (type: string, name?: Maybe<string>) => {
    const named = name && named_widgets.get(widget_key(type, name));
    return name ? !!named && !named.only_shows : fieldTypeWidgets.has(type);
  },
};
