import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, type TextStyle, View } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';
import { spacing, typography, useLines, useTokens } from '../../ui';
import { FormField } from '../form/form-field';
import { transformToNativeStyle } from '../form/native-style';
import { fieldTypeWidgets } from '../widgets/tables';
import { text_of } from '../widgets/text-of';
import { is_text } from './card-layout';

export const label_of = (field: Field) => (field.hide_label ? '' : `${field.description}: `);

/** In characters: a field with a longer label gets three lines instead of two. */
const long_label = 28;

/** The value of a field as text. True is a tick, as its text would be the word "true" in every language. */
export function value_of(field: Field, record: Record): string {
  const value = text_of(field, record);
  return field.type === 'boolean' && value === 'true' ? '✓' : value;
}

/** The title of a record's card. `lead` is the field used as the title, if the view defines none. */
export const title_of = (record: Record, lead: Field | undefined): string =>
  (lead ? lead.is_visible(record) && value_of(lead, record) : record.mobile_record_title) || '';

/** Leaves out the row's own background, which the card already has. */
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

/** A field on a list's card, with its label. */
export const FieldValue = observer(({ record, field }: FieldValueProps) => {
  const { colors } = useTokens();
  const label = label_of(field);
  const lines = useLines(label.length > long_label ? 3 : 2);
  if (!field.is_visible(record)) return null;
  if (!is_text(field))
    return (
      <View style={[styles.widget, { height: fieldTypeWidgets.get(field.type)?.card_height }]}>
        {/* Editable only in the rows of a form, which are saved with it. In other lists nothing saves an edit. */}
        <FormField field={field} record={record} edition_mode={!!record.screen.field_instance} />
      </View>
    );
  // Label and value are one text, so that a long value continues below its label.
  return (
    <Text
      numberOfLines={lines}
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
  widget: { marginTop: spacing.sm, overflow: 'hidden' },
  value: typography.body,
  label: { ...typography.labelSmall, fontStyle: 'normal' },
});
