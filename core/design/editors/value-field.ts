import { createField } from '../../fields/create-field';
import type { Field } from '../../fields/field/field';
import type { Screen } from '../../screens/screen/screen';

/**
 * Copies a field to enter the value that it is compared with. The copy keeps settings such as the options, but drops
 * all that could hide it, lock it or run a script.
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
      // The domain may depend on other values of the record, which a condition doesn't have.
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
