/*
 * Decides how one entry of a form is drawn: as a button if its type is 'button', otherwise through
 * the general `Field`. A press on a button executes it on the form's record in the background, and
 * `busy_on` shows that it is running.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet } from 'react-native';
import type { Button as ButtonField } from '../../../core/fields/button';
import type { Field as FieldModel } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';
import { in_background } from '../../../core/session/requests/background';
import { Button, spacing } from '../../ui';
import { Field } from '../widgets/field';
import type { FormProps } from '../widgets/types';

interface FormFieldProps extends FormProps {
  field: FieldModel;
  record: Record | false | undefined;
  /** Set in a form without a layout. Its buttons have their natural size, and can always be pressed. */
  plain?: boolean;
}

/**
 * A component of its own, so that a change of the button's state redraws only the button.
 */
const FormButton = observer(
  ({ field, record, plain }: { field: ButtonField; record: Record; plain?: boolean }) => {
    // Worked out for this record, so the same button can be hidden or disabled on one record and
    // not on another.
    const { invisible, readonly } = field.get_state_attrs(record);
    if (invisible) return null;
    return (
      <Button
        title={field.description}
        variant={plain ? 'primary' : field.button_variant}
        disabled={!plain && readonly}
        busy={field.busy_on(record)}
        onPress={() => in_background(field.execute([record]))}
        style={plain ? undefined : styles.stretched}
      />
    );
  },
);

/** A field of a form, or a button among its fields. */
export const FormField = observer(({ field, record, plain, ...form }: FormFieldProps) => {
  // Covers both `false` and `undefined`, so the code below can count on a record.
  if (!record) return null;
  if (field.type === 'button')
    return <FormButton field={field as ButtonField} record={record} plain={plain} />;
  return <Field {...form} field={field} record={record} variant="outlined" show_tooltip show_resources />;
});

const styles = StyleSheet.create({
  stretched: { width: '100%', minHeight: 50, paddingHorizontal: spacing.sm },
});
