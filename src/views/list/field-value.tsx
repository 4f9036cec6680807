import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, type TextStyle, View } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';
import { typography, useTokens } from '../../ui';
import { FormField } from '../form/form-field';
import { transformToNativeStyle } from '../form/native-style';
import { text_of } from '../widgets/text-of';
import { is_text, widget_heights } from './card-layout';

export const label_of = (field: Field) => (field.hide_label ? '' : `${field.description}: `);

/** In letters. Two lines in half a card have room for such a label and a value. */
const long_label = 28;

/** A value as text. A flag has a mark, as its own text is the word "true" in every language. */
export function value_of(field: Field, record: Record): string {
  const value = text_of(field, record);
  return field.type === 'boolean' && value === 'true' ? '✓' : value;
}

/** The row's own background belongs to its card: behind single values it would be patches. */
function style_of(field: Field, record: Record): TextStyle {
  const { backgroundColor, ...style } = transformToNativeStyle(field.get_style(record));
  return backgroundColor && backgroundColor !== record.base_style.backgroundColor
    ? { ...style, backgroundColor }
    : style;
}

interface FieldValueProps {
  record: Record;
  field: Field;
}

/** One field on a card. */
export const FieldValue = observer(({ record, field }: FieldValueProps) => {
  const { colors } = useTokens();
  if (!field.is_visible(record)) return null;
  if (!is_text(field))
    return (
      <View style={{ height: widget_heights.get(field.type), overflow: 'hidden' }}>
        {/* The rows of a form are saved with it. Nothing saves what would be changed in another list. */}
        <FormField field={field} record={record} edition_mode={!!record.screen.field_instance} />
      </View>
    );
  const label = label_of(field);
  // One text, so that the value goes on in the next line where its label has taken the room.
  return (
    <Text
      numberOfLines={label.length > long_label ? 3 : 2}
      style={[styles.value, { color: colors.text.primary }, style_of(field, record)]}
    >
      {label ? (
        <Text style={[styles.label, { color: colors.text.muted }, transformToNativeStyle(field.label_style)]}>
          {label}
        </Text>
      ) : null}
      {value_of(field, record)}
    </Text>
  );
});

const styles = StyleSheet.create({
  value: typography.body,
  label: { ...typography.labelSmall, fontStyle: 'normal' },
});
