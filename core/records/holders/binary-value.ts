import { runInAction } from 'mobx';
import { type FileContent, readFile } from '../../expr/common/files';
import type { BinaryField } from '../../fields/binary';
import type { Missing } from '../../session/connection/recovery';
import { translated } from '../../session/language/translated';
import { is_object } from '../../session/requests/answers';
import type { Record } from '../record/record';
import { watched } from '../watched';

export type FileData = string | null;
export type ChosenFile = FileContent & FileMarks & { size?: number };
interface FileMarks {
  name?: string;
  type?: string;
  id?: number;
}
interface FileToKeep extends FileMarks {
  data: string;
}

const watched_members = watched({
  /** What the server sends for the file: its id, its name, or only that there is one. */
  available_value: null as unknown,
  /** What the server sent, such as an attachment's id. -1 for a new file, null after the user has removed the file. */
  id: -1 as unknown,
  name: '',
  /** The content, once it was downloaded or read. */
  data: null as FileData,
  type: '',
  data_changed: false,
  value: null as { data: unknown } | false | null,
});

/** The value as conditions see it: for a file, only whether there is one. */
export function condition_value(value: unknown): unknown {
  return value instanceof BinaryValue ? value.available_value : value;
}

/** The name of a stored file until its own is known. */
export const unnamed_file = '1 Archivo Disponible';

/** The file in one field of one record. Its content is only downloaded when it is needed. */
export class BinaryValue extends watched_members {
  loading = false;
  /** What the server had sent for the file when this record was read. Undefined if that is unknown. */
  readonly former: unknown;
  /** Set while a chosen file is being read. Gives false if that failed. A save waits for it. */
  reading?: Promise<boolean>;
  /** Ends `reading` for a save that waits for it, because the file is no longer wanted. */
  private let_go?: () => void;

  constructor(
    readonly field: BinaryField,
    public record: Record,
    available_value?: unknown,
    id?: unknown,
  ) {
    super();
    this.former = available_value;
    this.available_value = available_value ?? null;
    this.id = id || -1;
    if (available_value) this.name = unnamed_file;
  }

  /** Takes what the server has sent, or the plain values of a row that was copied from another form. */
  static of(field: BinaryField, record: Record, stored: unknown): BinaryValue {
    if (!is_object(stored) || !('data_changed' in stored))
      return new BinaryValue(field, record, stored, stored);
    const holder = new BinaryValue(field, record);
    const { id, data } = stored;
    return Object.assign(holder, stored, { available_value: data ? true : id !== -1 && id });
  }

  /** What is sent to the server. */
  get_value() {
    const { id, name, data, type, data_changed } = this;
    return { id, name, data, type, data_changed };
  }
  toJSON() {
    return this.get_value();
  }
  get rec_name(): string {
    if (!this.available_value) return '';
    return this.field.get_string_value(this.record) || this.name;
  }

  /** `again` repeats a failed download once the server answers. */
  async get_data(again?: Missing): Promise<FileData> {
    while (this.reading) await this.reading;
    if (this.data) return this.data;
    const asked_for = this.id;
    const data = await this.field.get_binary_value(this.record, again);
    // A file that was chosen during the download is newer.
    if (!this.data_changed && this.id === asked_for) this.data = data || null;
    return this.data;
  }

  /** Without a file, clears the value. A file replaces the value once it was read. */
  set_value(file?: ChosenFile | false | null) {
    if (!file) {
      this.clear_value();
      return;
    }
    const { name, type, id } = file;
    this.take(async () => ({ name, type, id, data: await readFile(file, 'data_url') }));
  }
  /** Reads a chosen file. `done` is called with it, unless another file was chosen meanwhile. */
  take(read: () => Promise<FileToKeep>, done?: (file: FileToKeep) => void) {
    this.let_go?.();
    const is_wanted = () => this.reading === reading;
    const reading: Promise<boolean> = new Promise<boolean>(end => {
      this.let_go = () => end(true);
      this.keep(read, is_wanted, done).then(end);
    }).finally(() => {
      if (is_wanted()) this.reading = undefined;
    });
    this.reading = reading;
  }
  private async keep(
    read: () => Promise<FileToKeep>,
    is_wanted: () => boolean,
    done?: (file: FileToKeep) => void,
  ): Promise<boolean> {
    try {
      const file = await read();
      if (!is_wanted()) return true;
      runInAction(() => {
        this.data = file.data;
        if (file.name) this.name = file.name;
        if (file.type) this.type = file.type;
        this.available_value = true;
        this.id = file.id || -1;
        this.data_changed = true;
        done?.(file);
      });
      return true;
    } catch {
      if (!is_wanted()) return true;
      const { connection, notifications } = this.record.screen;
      const message = translated(connection.locale, 'The file could not be read');
      notifications.addSnack({ message, level: 'error' });
      return false;
    }
  }
  clear_value() {
    this.reading = undefined;
    this.let_go?.();
    runInAction(() => {
      this.data = null;
      this.name = '';
      this.available_value = false;
      this.id = null;
      this.data_changed = true;
    });
  }

  set_data(data: FileData) {
    this.data = data;
  }
  set_name(name: string) {
    this.name = name;
  }
  set_type(type: string) {
    this.type = type;
  }
  set_available(available: unknown) {
    this.available_value = available;
  }
  set_attachment_id(id: unknown) {
    this.id = id;
  }
  toogleLoading() {
    this.loading = !this.loading;
  }
  async reload(record: Record): Promise<void> {
    this.toogleLoading();
    const data = record.get_value(this.field.name);
    this.value = data ? { data } : false;
    this.toogleLoading();
  }
}
