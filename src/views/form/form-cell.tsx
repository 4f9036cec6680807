import { observer } from 'mobx-react-lite';
import type { Button as ButtonField } from '../../../core/fields/button';
import type { Field as FieldModel } from '../../../core/fields/field/field';
import type { Record as DataRecord } from '../../../core/records/record/record';
import { Button } from '../../ui';
import { Field } from '../widgets/field';
import type { FormProps } from '../widgets/types';

export interface FormCellProps extends FormProps {
  field: FieldModel;
  record: DataRecord;
}

const own_frame = new Set(['one2many', 'divider']);

/** Runs a button of a form; the form is covered for as long as the field's own work lasts. */
export async function run_button(field: FieldModel, record: DataRecord) {
  const { group } = record as any;
  group?.setLoading?.(true);
  try {
    await (field as ButtonField).execute([record]);
  } catch (error) {
    // Telling the person is the action's work.
    console.error(`The button ${field.name} failed`, error);
  } finally {
    group?.setLoading?.(false);
  }
}

/** One field of a form, or one of its buttons. */
export const FormCell = observer(({ field, record, ...form }: FormCellProps) => {
  if (field.type !== 'button')
    return (
      <Field
        {...form}
        field={field}
        record={record}
        variant="outlined"
        show_tooltip
        show_resources
        noWrap={own_frame.has(field.type)}
      />
    );
  if (!field.is_visible(record)) return null;
  return <Button size="lg" title={field.description} onPress={() => void run_button(field, record)} />;
});
