/*
 * Keeps rich text as an HTML string. What the editor shows starts in `get_value`, which puts
 * placeholders in for images when the host is the web. `render_images` starts from that text and
 * fills it through the attachment handler of the screen.
 */
import { render_images, setImgPlaceholders } from '../expr/common/html';
import { environment } from '../expr/environment';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { suit_to_rows } from './char';
import { editor_style } from './field/editing';
import { Field } from './field/field';
import type { FieldDefinition } from './types';

/** A formatted text. In the browser host, its images are attachments that are loaded later. */
export class HTMLField extends Field {
  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    suit_to_rows(this);
    this.default_value_editor_style = editor_style(definition, { height: 500, width: 400 });
  }
  override get_value(record: Record): string {
    const html = String(super.get_value(record) || '');
    return html && environment() === 'web' ? setImgPlaceholders(html) : html;
  }
  async render_images(record: Record, html?: string, store = false): Promise<string | false> {
    const text = html || this.get_value(record);
    const filled = await render_images(text, this.screen!.attachment_handler);
    // Writing back is opt-in, and an empty or false result is not stored, so it can't wipe the
    // text.
    if (store && filled) this.set_value(filled, record);
    return filled;
  }
}
