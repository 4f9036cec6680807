import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { editor_style } from './field/editing';
import { Field } from './field/field';
import type { FieldDefinition } from './types';

export class CharField extends Field {
  override get_value(record: Record): unknown {
    return super.get_value(record) || '';
  }
  /** Phone keyboards add a blank after a suggested word, which is no part of a name, a code or an e-mail address. */
  override read_text(text: string): string {
    const line = text.replace(/[\r\n]+/g, ' ');
    return this.hide_value ? line : line.trimEnd();
  }
}

/** In lists, long texts are edited in a separate editor, because the rows are too narrow. */
export function suit_to_rows(field: Field) {
  const view_type = field.screen?.type;
  if (view_type !== 'list' && view_type !== 'spreadsheet') return;
  field.hide_label = true;
  field.value_editor = 'expanded';
  if (view_type === 'list') field.readonly = true;
}

export class TextField extends CharField {
  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    suit_to_rows(this);
    this.default_value_editor_style = editor_style(definition, { height: 500, width: 400 });
  }
  override read_text(text: string): string {
    return text;
  }
}
