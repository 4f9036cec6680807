import { readFile } from '../expr/common/files';
import { with_progress } from '../records/action/files';
import {
  type BinaryValue,
  type ChosenFile,
  type FileData,
  unnamed_file,
} from '../records/holders/binary-value';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { Missing } from '../session/connection/recovery';
import { translated } from '../session/language/translated';
import { is_object } from '../session/requests/answers';
import { ask, is_download, is_id } from '../session/requests/reading';
import { read_content, save_content } from './attachments';
import { Field } from './field/field';
import { related_row } from './related';
import type { FieldDefinition } from './types';

/** Some cameras and servers write "image/jpg" instead of "image/jpeg". */
const same_type = (one: string, other: string) =>
  one === other || [one, other].every(type => type === 'image/jpg' || type === 'image/jpeg');

/** False clears the value. Returns undefined if it is no file, such as the server's mark for a stored one. */
function chosen_file(value: unknown): ChosenFile | false | undefined {
  if (!value) return false;
  return is_file(value) ? value : undefined;
}
const is_file = (value: unknown): value is ChosenFile => is_object(value);

/** A file that is part of the record. Its content is downloaded when it is needed. */
export class BinaryField extends Field {
  filename_field: string | false;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.filename_field = definition.filename_field || false;
  }
  override get_value(record: Record): BinaryValue {
    return record.set_binary_value(this);
  }
  override set_value(value: unknown, record: Record): unknown {
    const file = chosen_file(value);
    if (file === undefined || !this.validate_value(file)) return false;
    this.get_value(record).set_value(file);
    this.put_name(file ? file.name : undefined, record);
    record.set_changed([this.name]);
    return undefined;
  }
  /** Writes the file's name into the field that the view has for it. */
  protected put_name(name: string | undefined, record: Record) {
    const name_field = this.filename_field && this.screen?.get_field_by_name(this.filename_field);
    if (name_field) name_field.set_value(name, record);
  }
  /**
   * Copies a file to another record as if the user had picked it there. The server can't do that, because it finds a
   * stored file only by its own record.
   */
  copy_file(from: Record, to: Record) {
    const file = this.get_value(from);
    if (!file.reading && !this.has_value(from)) {
      this.set_value(false, to);
      return;
    }
    const read = async () => {
      const url = await file.get_data();
      if (!url) throw new Error('The file has no content');
      // The server can't read a "blob:" URL, so send the content itself.
      const data = url.startsWith('blob:')
        ? await readFile(await (await fetch(url)).blob(), 'data_url')
        : url;
      return { data, type: file.type, name: this.get_filename(from) };
    };
    this.get_value(to).take(read, ({ name }) => this.put_name(name, to));
    to.set_changed([this.name]);
  }
  /** True for a picked file and for one that is stored on the server. */
  override has_value(record: Record): boolean {
    const holder = this.get_value(record);
    return Boolean(holder.data || holder.available_value);
  }
  validate_value(file: ChosenFile | false): boolean {
    const context = this.screen?.connection.user_context;
    if (!file || !context) return true;
    const refuse = (message: string) => {
      this.screen?.notifications.addSnack({ message, level: 'error' });
      return false;
    };
    const types = context.allowed_file_types;
    if (types && types.length && !types.some(type => same_type(type, file.type ?? '')))
      return refuse(translated(this.locale, 'File type not allowed'));
    if (context.max_file_size && (file.size ?? 0) > context.max_file_size) {
      return refuse(`${translated(this.locale, 'Max file size is ')}${context.max_file_size_mb} MB`);
    }
    return true;
  }

  /** Downloads the stored file and returns its URL, or false when there is none. */
  async get_binary_value(record: Record, again?: Missing): Promise<string | false | null | undefined> {
    const args = { field: this.id, id: record.id };
    const { connection } = this.screen!;
    const answer = await ask(connection, '/field/binary_value', args, is_download, { blob: true, again });
    // For this request, servers say by JSON that there is no file.
    if (is_download(answer) && answer.data.type.startsWith('application/json')) return false;
    return read_content(answer);
  }
  get_data(record: Record, again?: Missing): Promise<FileData> {
    return this.get_value(record).get_data(again);
  }
  get_filename(record: Record): string {
    const name_field = this.filename_field && this.screen?.get_field_by_name(this.filename_field);
    const name = name_field ? name_field.get_string_value(record) : '';
    return name || (this.has_value(record) ? this.get_value(record).name : '');
  }
  override get_string_value(record: Record): string {
    const name = this.get_filename(record);
    return name === unnamed_file ? translated(this.locale, name) : name;
  }
  async download_content(record: Record): Promise<void> {
    const screen = this.screen!;
    const saving = save_content(screen, () => this.get_data(record), this.get_filename(record));
    const is_saved = await with_progress(screen, 'Descarga en curso...', saving);
    if (is_saved) screen.notifications.addSnack({ message: 'Descarga Completa' });
  }
  is_loading(_record: Record): boolean {
    return false;
  }
}

/** A file that is stored as an attachment. The value is the attachment's id, and its name is the companion value. */
export class AttachmentField extends BinaryField {
  data_name: string;
  target_model: string | false;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.data_name = `${this.name}.`;
    this.target_model = definition.target_model || false;
  }
  /** The companion value must not keep the name of the former file. */
  protected override put_name(name: string | undefined, record: Record) {
    record.store({ [this.data_name]: name ? { rec_name: name } : null });
    super.put_name(name, record);
  }
  override async get_binary_value(record: Record, again?: Missing): Promise<string | null | undefined> {
    const { id } = this.get_value(record);
    return is_id(id) && Number(id) > 0
      ? this.screen!.attachment_handler.get_by_id(id, true, true, again)
      : null;
  }
  override get_filename(record: Record | false): string {
    return record ? related_row(record.get_value(this.data_name))?.rec_name || '' : '';
  }
}
