import { action, observable, observableRef } from 'mobx';
import { readFile } from '../expr/common/files';
import type { Json } from '../expr/types';
import type { Screen } from '../screens/screen/screen';
import { succeeded } from '../session/answers';
import { Field } from './field/field';
import type { FieldDefinition } from './types';

/** Content that the view's designer has placed: the same for every record. */
export abstract class ContentField extends Field {
  edition_field: Field | false = false;

  get_edition_field(name: string): Field | false {
    return (this.edition_screen && this.edition_screen.get_field_by_any_name(name)) || false;
  }
  protected write_edition_value(name: string, value: Json) {
    this.edition_field ||= this.get_edition_field(name);
    if (this.edition_field && this.edition_record) this.edition_field.set_value(value, this.edition_record);
  }
  /** Saves the definition; the designer then leaves the field. */
  protected async save_and_leave(): Promise<void> {
    const editor = this.layout_screen?.editor;
    if (!(await this.save({ apply_change: true })) || !editor) return;
    editor.set_field_in_edition(false);
    editor.config.set_left_toolbar(editor.default_left_toolbar, { origin_screen: this.layout_screen }, []);
  }
}

export class ContentTextField extends ContentField {
  @observable accessor content = '';

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.content = definition.content || '';
  }
  override get_value(): string {
    return this.content;
  }
  set_edition_value(text: string) {
    this.write_edition_value('default_html_value', text);
  }
  @action set_default_html_value(text: string) {
    this.content = text;
  }
  save_changes() {
    if (this.edition_screen) void this.save_and_leave();
  }
}

/** Content files are attachments of the field's own definition. */
const definition_model = 'portal.view.field';

export class ContentAttachmentField extends ContentField {
  @observableRef accessor attachment_id: Json = false;
  @observable accessor attachment_uri: string | false = false;
  /** A file chosen in the designer and not uploaded yet. */
  temporary_file_info: { name: string; type: string } | false = false;
  /** Removed in the designer; deleted with the next save. */
  attachment_backup: Json = false;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.attachment_id = this.widget_context.attachment_id || false;
  }
  get_attachment_id(): Json {
    return this.attachment_id;
  }
  @action set_attachment_id(id: Json) {
    this.attachment_id = id;
  }
  @action set_attachment_uri(uri: string | false) {
    this.attachment_uri = uri;
  }
  async get_attachment_data(): Promise<string | false> {
    if (!this.attachment_id) return false;
    const handler = this.layout_screen!.attachment_handler;
    this.set_attachment_uri((await handler.get_by_id(this.attachment_id, true, false)) || false);
    return this.attachment_uri;
  }
  set_edition_value(attachment_id: Json) {
    this.write_edition_value('widget_context', JSON.stringify({ attachment_id }));
  }
  async set_temporary_value(file: Json): Promise<void> {
    const data = await readFile(file, 'data_url');
    this.temporary_file_info = { name: file.name, type: file.type };
    this.set_attachment_uri(data);
  }
  remove_content() {
    this.attachment_backup = this.attachment_id;
    this.set_edition_value(null);
    this.set_attachment_uri(false);
    this.set_attachment_id(false);
    this.temporary_file_info = false;
  }
  async save_content(): Promise<void> {
    const handler = this.layout_screen!.attachment_handler;
    if (this.temporary_file_info) {
      const { temporary_file_info: file, attachment_uri: data } = this;
      const id = await handler.add_attachment_free_attachment(file, definition_model, this.id, data);
      // The file stays chosen, and the former one where it is.
      if (!succeeded(id)) return;
      this.temporary_file_info = false;
      this.set_edition_value(id);
      void this.save_and_leave();
    }
    if (!this.attachment_backup) return;
    const removed = this.attachment_backup;
    this.attachment_backup = false;
    await handler.delete_attachments(removed);
  }
}
