import { createField } from '../../fields/create-field';
import type { Field } from '../../fields/field/field';
import type { Screen } from '../../screens/screen/screen';

/**
 * A field of its own for a value that another field is compared with. It has that field's settings, such as its
 * choices, and nothing by which the view could hide it, lock it or act on a change.
 */
export const value_field = (field: Field, type: string, screen: Screen): Field =>
  createField(
    {
      ...field.attributes,
      id: field.id,
      name: field.name,
      type,
      description: 'Compare to',
      widget: '',
      visible: true,
      readonly: false,
      required: false,
      mobile_settings: undefined,
      parent_widget: false,
      states: false,
      invisible_if: false,
      pyson_invisible_expr: false,
      readonly_if: false,
      required_if: false,
      transition_condition: false,
      // What may be chosen can depend on the record.
      domain: false,
      key_fields: false,
      min_date: false,
      max_date: false,
      on_change: false,
      on_change_method: false,
      external_label: false,
      content_only: false,
      no_wrap: false,
      conditional_style: false,
      style: false,
      predefined_style: false,
    },
    screen,
  );
