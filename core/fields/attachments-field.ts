import { action, observableRef } from 'mobx';
import { readFile } from '../expr/common/files';
import { new_uuid } from '../expr/common/uuid';
import { own } from '../records/by-name';
import type { ChosenFile } from '../records/holders/binary-value';
import type { Record } from '../records/record/record';
import { shown_record } from '../records/record/replacing';
import { known_to_server } from '../records/record-ids';
import type { Screen } from '../screens/screen/screen';
import { same_id } from '../session/requests/answers';
import { Failure } from '../session/requests/failures';
import { few_at_once } from '../session/requests/few-at-once';
import { is_done, is_id, list_of, object_with } from '../session/requests/reading';
import { write } from '../session/requests/writing';
import { discards_in } from '../session/unsaved-work';
import { MultiLinkField } from './multi-link';
import { related_rows } from './related';
import type { FieldDefinition, FieldId, RelatedRow } from './types';

export interface UploadRules {
  /** Allowed file extensions, with or without the dot. */
  accept?: string[];
  allowed_mime_types?: string[];
  /** In megabytes. */
  max_file_size?: number | string;
  max_files?: number | string;
}

/** A file that the user chose in the host's file picker. */
type GivenFile = ChosenFile & { name: string };

/** The description of an attachment, as part of the field's value. */
export interface StoredFile extends RelatedRow {
  id: FieldId;
  name?: string;
  filename?: string;
}
const is_stored_file = object_with<StoredFile>({ id: is_id });
const is_stored = object_with<{ attachments: StoredFile[] }>({ attachments: list_of(is_stored_file) });

export interface Upload {
  key: string;
  name: string;
  status: 'uploading' | 'error';
}

const bare_extension = (extension: string) => extension.toLowerCase().replace(/^\./, '');

/** A list of attachments. Each file is uploaded on its own, then added to the value. */
export class AttachmentsField extends MultiLinkField {
  readonly is_attachments = true;
  upload_rules: UploadRules;
  display: string;
  /** Uploads in progress or failed, by the record's id as text. */
  @observableRef accessor uploads: { [record_key: string]: Upload[] } = {};
  /** Files uploaded here. One that is removed before the record is saved is deleted on the server. */
  readonly pending_ids = new Set<FieldId>();
  /** For each uploaded file: the record whose value contains it, and the position of that edit. */
  private readonly joined = new Map<FieldId, { record: Record; at: number }>();

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.upload_rules = definition.upload_rules || {};
    this.display = definition.display || 'list';
    this.focusable = false;
    this.default_height = 3;
  }
  override get render_as_view(): boolean {
    return false;
  }

  _record_key(record?: Record | false): string {
    return record ? String(record.id) : '';
  }
  get_uploads(record: Record): Upload[] {
    return own(this.uploads, this._record_key(record)) ?? [];
  }
  @action set_uploads(record: Record, uploads: Upload[]) {
    this.uploads = { ...this.uploads, [this._record_key(record)]: uploads };
  }
  _patch_upload(record: Record, key: string, changes: Partial<Upload>) {
    const uploads = this.get_uploads(record);
    this.set_uploads(
      record,
      uploads.map(upload => (upload.key === key ? { ...upload, ...changes } : upload)),
    );
  }
  dismiss_upload(record: Record, key: string) {
    this.set_uploads(
      record,
      this.get_uploads(record).filter(upload => upload.key !== key),
    );
  }

  get_files(record: Record): StoredFile[] {
    return related_rows(record.get_value(this.data_name)).filter(is_stored_file);
  }
  /** Keep all ids, because the server may have described only some of the files. */
  private hold(record: Record, ids: unknown[], added: StoredFile[] = []) {
    const known = [...this.get_files(record), ...added];
    const files = known.filter(file => ids.some(id => same_id(id, file.id)));
    record.set_values({ [this.name]: ids, [this.data_name]: files });
  }
  override get_string_value(record: Record): string {
    const names = this.get_files(record).map(file => file.filename || file.name || file.rec_name);
    return names.filter(Boolean).join(', ');
  }
  override async extend_value(): Promise<unknown> {
    return undefined;
  }
  override get_attachments_count(): number {
    return 0;
  }
  _notify(message: string) {
    this.layout_screen?.notifications?.addSnack({ message, level: 'error' });
  }

  check_files(record: Record, files: ArrayLike<GivenFile>): { accepted: GivenFile[]; errors: string[] } {
    const { accept = [], allowed_mime_types: types = [], max_file_size, max_files } = this.upload_rules;
    const extensions = accept.map(bare_extension);
    const largest = Number(max_file_size) * 1024 * 1024;
    const under_way = this.get_uploads(record).filter(({ status }) => status === 'uploading').length;
    const most = Number(max_files) || Number.POSITIVE_INFINITY;
    let room = most - this._current_value_ids(record).length - under_way;
    const accepted: GivenFile[] = [];
    const errors: string[] = [];
    for (const file of Array.from(files)) {
      const name = `"${file.name}"`;
      const size = file.size ?? 0;
      const dot = file.name.lastIndexOf('.');
      const extension = dot < 0 ? '' : file.name.slice(dot + 1).toLowerCase();
      if (extensions.length && !extensions.includes(extension)) {
        errors.push(`${name}: only ${extensions.join(', ')} files are accepted.`);
      } else if (types.length && file.type && !types.includes(file.type)) {
        errors.push(`The type of the file ${name} is not allowed.`);
      } else if (largest && size > largest) {
        errors.push(`${name} is larger than ${max_file_size} MB.`);
      } else if (!(size > 0)) {
        errors.push(`${name} is empty.`);
      } else if (room <= 0) {
        errors.push(`This field accepts at most ${max_files} files.`);
        break;
      } else {
        room--;
        accepted.push(file);
      }
    }
    return { accepted, errors };
  }
  async upload_files(record: Record, files: ArrayLike<GivenFile>): Promise<StoredFile[]> {
    const { accepted, errors } = this.check_files(record, files);
    for (const error of errors) this._notify(error);
    if (!accepted.length) return [];
    const entries = accepted.map(
      (file): Upload => ({ key: new_uuid(), name: file.name, status: 'uploading' }),
    );
    this.set_uploads(record, [...this.get_uploads(record), ...entries]);
    const upload = this.upload_all(record, accepted, entries);
    record.note_coming('uploads', upload);
    return upload;
  }
  private async upload_all(record: Record, files: GivenFile[], entries: Upload[]): Promise<StoredFile[]> {
    const discards = discards_in(record.screen);
    const answers = await few_at_once(files, (file, at) => this._upload_one(record, file, entries[at]));
    const holder = shown_record(record);
    // The user discarded the edits during the upload. No record gets the files then, even if it is opened again.
    if (discards_in(record.screen) !== discards) {
      for (const { key } of entries) this.dismiss_upload(holder, key);
      return [];
    }
    const added = answers.filter(answer => answer !== false);
    if (!added.length) return added;
    this.hold(holder, [...this._current_value_ids(holder), ...added.map(({ id }) => id)], added);
    for (const { id } of added) this.joined.set(id, { record: holder, at: holder.work.edits.position });
    this._picker_notify_change(holder);
    return added;
  }
  async _upload_one(record: Record, file: GivenFile, entry: Upload): Promise<StoredFile | false> {
    const attachments = await this.send_file(record, file).catch(() => []);
    if (!attachments.length) {
      const holder = shown_record(record);
      if (holder !== record) {
        this.dismiss_upload(record, entry.key);
        this.set_uploads(holder, [...this.get_uploads(holder), entry]);
      }
      this._patch_upload(holder, entry.key, { status: 'error' });
      return false;
    }
    for (const { id } of attachments) this.pending_ids.add(id);
    this.dismiss_upload(record, entry.key);
    return attachments[0];
  }
  /**
   * Returns an empty list on failure, which the upload's entry shows to the user. That includes a lost response,
   * because no record links to the file then.
   */
  private async send_file(record: Record, file: GivenFile): Promise<StoredFile[]> {
    const screen = this.layout_screen!;
    const body = {
      view_id: screen.view.id,
      field: this.name,
      record_id: known_to_server(record.id) ? record.id : null,
      files: [{ name: file.name, type: file.type, data: await readFile(file, 'data_url') }],
    };
    const path = '/attachment/field_upload';
    // A save waits for the upload, so a lost response must not stop it.
    const options = { if_lost: 'caller' } as const;
    const answer = await write(screen, 'POST', path, body, is_stored, options);
    return answer instanceof Failure ? [] : answer.attachments;
  }
  /** Whether the server's record doesn't contain the file yet. False once a save has sent the record with the file. */
  private is_unsaved(id: FieldId): boolean {
    const { record, at } = this.joined.get(id) ?? {};
    if (!record || at === undefined || shown_record(record) !== record) return false;
    return !!own(record._changed, this.name) && (record.work.sent_at ?? -1) < at;
  }
  remove_file(record: Record, id: FieldId) {
    const unsaved = this.is_unsaved(id);
    this.hold(
      record,
      this._current_value_ids(record).filter(other => !same_id(other, id)),
    );
    if (this.pending_ids.delete(id) && unsaved) {
      const path = `/attachment/field_upload/${id}`;
      // The value no longer contains the file, so a failure here can be ignored.
      void write(this.layout_screen!, 'DELETE', path, {}, is_done, { silent: true });
    }
    this._picker_notify_change(record);
  }
  download_file(file: StoredFile): Promise<boolean> {
    return this.layout_screen!.attachment_handler.download_attachment(
      file.id,
      file.filename || file.name || '',
    );
  }
  load_thumb(file: StoredFile): Promise<string | undefined> {
    return this.layout_screen!.attachment_handler.get_by_id(file.id, true, false);
  }
}
