import { computed } from 'mobx';
import type { Field } from '../fields/field/field';
import { Screen } from './screen/screen';

/** A form, which shows one record at a time. */
export class FormScreen extends Screen {
  override single_record = true;

  /** The fields on the form's own grid. Containers and floating areas show the others. */
  @computed override get visible_fields(): Field[] {
    return this.fields.filter(field => field.visible && !field.is_grouped && !field.floating_position);
  }
  get top_floating_fields(): Field[] {
    return floating(this.fields, 'top');
  }
  get bottom_floating_fields(): Field[] {
    return floating(this.fields, 'bottom');
  }
}

function floating(fields: readonly Field[], edge: 'top' | 'bottom'): Field[] {
  const places = [`${edge}_right`, `${edge}_center`, `${edge}_left`];
  return fields.filter(
    field => field.visible && !field.is_grouped && places.includes(field.floating_position || ''),
  );
}
