import { action, observable, observableRef } from 'mobx';
import { readFile } from '../expr/common/files';
import type { Screen } from '../screens/screen/screen';
import { missing_in } from '../session/connection/recovery';
import { translated } from '../session/language/translated';
import { Field } from './field/field';
import type { FieldDefinition, PickedFile } from './types';

/** Fixed text or a picture, placed by the view's designer. It is the same for every record. */
export abstract class ContentField extends Field {
  edition_field: Field | false = false;

  get_edition_field(name: string): Field | false {
    return (this.edition_screen && this.edition_screen.get_field_by_any_name(name)) || false;
  }
  protected write_edition_value(name: string, value: unknown) {
    this.edition_field ||= this.get_edition_field(name);
    if (this.edition_field && this.edition_record) this.edition_field.set_value(value, this.edition_record);
  }
  /** Saves the definition and ends the editing of this field in the designer. */
  protected async save_and_leave(): Promise<boolean> {
    const editor = this.layout_screen?.editor;
    if (!(await this.save({ apply_change: true }))) return false;
    if (editor) {
      editor.set_field_in_edition(false);
      editor.show_default_toolbar();
    }
    return true;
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

/** The model to which content files are attached: the definition of a field. */
const definition_model = 'portal.view.field';

export class ContentAttachmentField extends ContentField {
  @observableRef accessor attachment_id: number | false = false;
  @observable accessor attachment_uri: string | false = false;
  /** A file that was chosen in the designer and is not uploaded yet. */
  temporary_file_info: { name: string; type: string } | false = false;
  /** Id of the file that was removed in the designer. The next save deletes it. */
  attachment_backup: number | false = false;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.attachment_id = this.widget_context.attachment_id || false;
  }
  get_attachment_id(): number | false {
    return this.attachment_id;
  }
  @action set_attachment_id(id: number | false) {
    this.attachment_id = id;
  }
  @action set_attachment_uri(uri: string | false) {
    this.attachment_uri = uri;
  }
  async get_attachment_data(): Promise<string | false> {
    if (!this.attachment_id) return false;
    const screen = this.layout_screen!;
    const again = missing_in(screen, 'picture', () => this.get_attachment_data(), this);
    const uri = await screen.attachment_handler.get_by_id(this.attachment_id, true, false, again);
    if (uri) this.set_attachment_uri(uri);
    return this.attachment_uri;
  }
  set_edition_value(attachment_id: number | null) {
    this.write_edition_value('widget_context', JSON.stringify({ attachment_id }));
  }
  async set_temporary_value(file: File | PickedFile): Promise<void> {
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
  /** Deletes the former file last, because the view shows it until the new definition is saved. */
  async save_content(): Promise<void> {
    const { attachment_handler: handler, notifications, locale } = this.layout_screen!;
    const { temporary_file_info: file, attachment_uri: data, attachment_backup: removed } = this;
    if (file && Number(this.id) < 0) {
      const message = translated(locale, 'Save the field before you add its file.');
      notifications.addSnack({ message, level: 'warning' });
      return;
    }
    if (file && data) {
      const id = Number(
        await handler.add_attachment_free_attachment({ ...file, data }, definition_model, this.id, data),
      );
      // The upload failed. Keep the chosen file for another try, and the former file on the server.
      if (!(id > 0)) return;
      this.temporary_file_info = false;
      this.set_edition_value(id);
    }
    if (!this.pending_changes && !removed) return;
    if (!(await this.save_and_leave()) || !removed) return;
    this.attachment_backup = false;
    await handler.delete_attachments(removed);
  }
}
