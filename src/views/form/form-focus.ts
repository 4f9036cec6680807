import { action, observable } from 'mobx';
import type { Field } from '../../../core/fields/field/field';

/** Tracks which field of a form has the focus. Some widgets, such as a date, open when they get it. */
export class FormFocus {
  @observable accessor name = '';

  constructor(private readonly visible_fields: () => readonly Field[]) {}

  readonly setFocus = action((name: string) => {
    const find = (wanted: string) => this.visible_fields().find(field => field.name === wanted);
    find(this.name)?.set_focus(false);
    find(name)?.set_focus(true);
    this.name = name;
  });

  readonly focusNextField = action((name: string) => {
    const fields = this.visible_fields();
    const at = fields.findIndex(field => field.name === name);
    if (at >= 0 && fields[at + 1]) this.name = fields[at + 1].name;
  });
}
