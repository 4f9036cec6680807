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
import { fieldTypeWidgets, type NamedWidget, named_widgets, type TypeWidget, widget_key } from './tables';
import type { Widget } from './types';

export { EmptyWidget, Field } from './field';
export { FieldWrapper } from './field-wrapper';

const text: Widget = ({ handleFieldBlur, onType, ...props }) => (
  <BaseField {...props} onChange={onType} onBlur={handleFieldBlur} />
);

const date: Widget = props => <DateField {...props} />;

const by_type: { [type in FieldTypeName]?: TypeWidget } = {
  char: { draw: text },
  integer: { draw: text },
  float: { draw: text },
  text: { draw: props => text({ ...props, multiline: true }), height: 200 },
  // A lookup can't be edited, so show its formatted value.
  lookup: {
    draw: ({ handleFieldBlur, onType, onFocus: _, ...props }) => (
      <BaseField
        {...props}
        value={props.field.get_string_value(props.record)}
        onChange={onType}
        onBlur={handleFieldBlur}
      />
    ),
  },
  boolean: { draw: ({ style: _, ...props }) => <BooleanField {...props} /> },
  date: { draw: date },
  datetime: { draw: date },
  binary: { draw: props => <BinaryField {...props} />, card_height: 72 },
  attachment: { draw: props => <BinaryField {...props} />, card_height: 72 },
  many2one: { draw: props => <AsyncSelectField {...props} /> },
  multi_link: { draw: props => <AsyncSelectField {...props} multi /> },
  selection: { draw: props => <SelectField {...props} /> },
  multi_selection: { draw: props => <SelectField {...props} multi /> },
  one2many: { draw: props => <O2MField {...props} />, unframed: true },
  html: { draw: props => <HtmlField {...props} />, unframed: true, card_height: 100 },
  formula: {
    draw: props => {
      // Pass the widget's own field: a date widget asks it for limits, and a relation for options.
      const field = props.field.field_widget ?? props.field;
      const value = field.get_value(props.record);
      const widget = fieldTypeWidgets.get(field.type);
      return <FormulaField {...props}>{widget?.draw?.({ ...props, field, value })}</FormulaField>;
    },
  },
  divider: { draw: props => <FormDivider {...props} />, unframed: true, card_height: 50 },
  group: { draw: props => <Group {...props} />, unframed: true, card_height: 50 },
  notebook: { draw: props => <Notebook {...props} />, unframed: true },
  content_text: { draw: props => <ContentText {...props} />, unframed: true },
  content_attachment: { draw: props => <ContentPicture {...props} />, unframed: true },
  button: { card_height: 50 },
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
    return name ? !!named && !named.only_shows : !!fieldTypeWidgets.get(type)?.draw;
  },
};
