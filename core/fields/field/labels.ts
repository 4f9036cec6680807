import { createField } from '../create-field';
import type { Field } from './field';

/** Creates the separate field that shows the whole description as a label. */
export function label_field(field: Field): Field {
  const definition = field.attributes;
  const label = createField(
    {
      ...definition,
      widget: false,
      name: `${definition.name}_label`,
      original_name: `${field.original_name}_label`,
      original_id: definition.id,
      id: `${definition.id}_label`,
      external_label: false,
      type: 'divider',
      colspan: field.external_label_colspan,
      style: field.label_style,
      states: false,
      // A label has no value. If it were required, no record could be saved.
      required: false,
      required_if: false,
      on_change: false,
      tooltip: false,
    },
    field.layout_screen,
  );
  // A label is hidden together with its field.
  label.get_state_attrs = (record, depth) => ({ ...field.get_state_attrs(record, depth), required: false });
  return label;
}

/** The fields as a screen shows them: each after its separate label, if it has one. */
export const with_labels = (fields: readonly Field[]): Field[] =>
  fields.flatMap(field => [...(field.get_complementary_fields() || []), field]);

export function set_description(field: Field, text: string) {
  field.description = text;
  if (!field.external_label) return;
  field.layout_screen?.get_field_by_name(`${field.name}_label`)?.set_description(text);
  field.update_label_attrs();
}
