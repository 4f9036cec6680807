import { computed } from 'mobx';
import type { Field } from '../fields/field/field';
import { Screen } from './screen/screen';

/** One record at a time. */
export class FormScreen extends Screen {
  override single_record = true;

  /** What the form's own grid lays out: containers and floating places hold the rest. */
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
