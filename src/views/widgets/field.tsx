import { observer } from 'mobx-react-lite';
import { Text } from 'react-native';
import type { Field as FieldModel } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';
import { shown_record } from '../../../core/records/record/replacing';
import { useTranslate } from '../../hooks/translate';
import { palette, typography, useTokens } from '../../ui';
import { FieldWrapper } from './field-wrapper';
import { ShownValue } from './shown-value';
import { fieldTypeWidgets, named_widgets, widget_key } from './tables';
import type { FormProps, WidgetProps } from './types';

interface FieldProps extends FormProps {
  field: FieldModel;
  record: Record;
}

export const EmptyWidget = ({ field }: Pick<WidgetProps, 'field'>) => (
  <Text style={[typography.bodySmall, { color: palette.red700 }]}>
    Sorry, the widget {field.widget} does not exist.
  </Text>
);

/** Shown while the value is unknown: it is still being read, or the device's copy of the record lacks it. */
const Unread = ({ offline }: { offline: boolean }) => {
  const translate = useTranslate();
  const { colors } = useTokens();
  return (
    <Text style={[typography.bodySmall, { color: colors.text.muted, fontStyle: 'italic' }]}>
      {translate(offline ? 'Not on this device. Shown when you are online.' : 'Loading...')}
    </Text>
  );
};

/** Draws a field of a record: decides whether it is visible, picks its widget, and writes its changes to the record. */
export const Field = observer((props: FieldProps) => {
  const { field, record, always_visible, edition_mode = true, noWrap } = props;
  const value = field.get_value(record);
  const given = field.get_state_attrs(record) ?? {};
  const state_attrs = {
    ...given,
    ...(always_visible && { invisible: false }),
    ...(!edition_mode && { readonly: true }),
  };
  if (state_attrs.invisible) return null;

  const widget_props: WidgetProps = {
    ...props,
    value,
    state_attrs,
    style: {},
    // A save or reload replaces the record object, perhaps while the user was choosing. So write to the current one.
    onType: next => {
      const edited = shown_record(record);
      edited.setFieldInEdition(field.name);
      void field.set_value(next, edited);
    },
    onChange: (next, told) => field.choose(next, shown_record(record), told),
    onFocus: () => field.set_edition(record),
    handleFieldBlur: () => {
      field.set_edition(false);
      const edited = shown_record(record);
      edited.setFieldInEdition(false);
      field.custom_on_change({ value: field.get_value(edited), record: edited });
    },
  };
  // If the view names an unknown widget, show an error. The type's usual widget could look right and work differently.
  const draw = field.widget
    ? (named_widgets.get(widget_key(field.type, field.widget))?.draw ?? EmptyWidget)
    : fieldTypeWidgets.get(field.type)?.draw;
  const is_unread = field.is_unread(record);
  const drawn = is_unread ? (
    <Unread offline={record.screen.connection.offline_mode} />
  ) : draw ? (
    draw(widget_props)
  ) : (
    <ShownValue field={field} record={record} />
  );

  const shown_type = field.type === 'formula' ? field.filter_type : field.type;
  if (noWrap || field.no_wrap || fieldTypeWidgets.get(shown_type)?.unframed) return drawn;
  return (
    <FieldWrapper
      {...props}
      noLabel={props.noLabel || field.hide_label}
      state_attrs={draw ? state_attrs : { ...state_attrs, readonly: true }}
      value={value}
      says_label={is_unread || !draw}
    >
      {drawn}
    </FieldWrapper>
  );
});
