import { downloadFile, readFile } from '../expr/common/files';
import type { SentFile } from '../offline/same-file';
import { unsent_files } from '../offline/unsent-files';
import type { ChosenFile } from '../records/holders/binary-value';
import { name_of } from '../records/record/name';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { Missing } from '../session/connection/recovery';
import { Failure, plain_answer, tell_failure } from '../session/requests/failures';
import { ask, is_done, is_download, is_id, object_with, type Shape } from '../session/requests/reading';
import { type WriteMethod, type WriteOptions, write } from '../session/requests/writing';
import { is_session_over, this_session } from '../session/session-owner';
import type { RequestArgs } from '../session/types';
import { type Addition, has_arrived, may_have_arrived, note_outcome, note_sent } from './lost-additions';
import type { FieldId, PickedFile } from './types';

interface NoteOptions {
  name?: string;
  description?: string;
  category?: FieldId | false;
  related_field?: FieldId | false;
}

/** Converts a download to a URL. Returns false after a failure. */
export const read_content = async (answer: unknown): Promise<string | false> =>
  is_download(answer) && readFile(answer.data);

/**
 * Reads a file's content and saves it on the device. Tells the user if there is none. A file that arrives after its user
 * has signed out is dropped.
 */
export async function save_content(
  target: Pick<Screen, 'fileHandler' | 'connection'>,
  read: () => Promise<string | false | null | undefined>,
  name: string,
): Promise<boolean> {
  const session = this_session(target.connection);
  let content: string | false | null | undefined;
  try {
    content = await read();
    if (content && !is_session_over(session)) await downloadFile(content, name, target);
  } catch (error) {
    console.warn('Download failed:', String(error));
    content = false;
  }
  if (is_session_over(session)) return false;
  if (content) return true;
  target.connection.notifications.addSnack({ message: 'No se pudo descargar el archivo.', level: 'error' });
  return false;
}

interface ResourceCount {
  total?: number;
  /** Current servers: by field name. */
  by_name?: { [field_name: string]: number };
  /** Older servers: by field id. */
  fields?: { [field_id: string]: number };
}
export interface ResourceCounts {
  attachments?: ResourceCount;
  notes?: ResourceCount;
}
const are_counts = object_with<ResourceCounts>({});
/** The server answers with the new entry's id or with its description. */
const is_taken: Shape<unknown> = (answer): answer is unknown => is_id(answer) || is_done(answer);

type Lost = WriteOptions['if_lost'];

/** Reads and changes the attachments and notes of a screen's records. Methods return the server's own answers. */
export class AttachmentsHandler {
  static readonly script_members = [
    'download_attachment',
    'get_by_id',
    'add_attachment',
    'add_attachment_free_attachment',
    'edit_attachment',
    'delete_attachments',
    'add_note',
    'edit_note',
    'delete_note',
    'create_note_category',
    'resources_count',
  ];

  constructor(readonly screen: Screen) {}

  private async send(method: WriteMethod, path: string, body: RequestArgs, if_lost?: Lost): Promise<unknown> {
    return plain_answer(await write(this.screen, method, path, body, is_taken, { if_lost }));
  }
  /** Sending the request again could add a duplicate, so a lost response is reported as uncertain. */
  private add(path: string, body: RequestArgs): Promise<unknown> {
    return this.send('POST', path, body, 'uncertain');
  }
  /** Like `add`, but after a lost response it first looks whether the record already has the note or file. */
  private async add_once(added: Addition, path: string, body: RequestArgs, if_lost: Lost = 'uncertain') {
    const arrived = await has_arrived(this.screen, added);
    if (arrived === true) return { done: true };
    if (arrived) {
      if (if_lost !== 'caller') tell_failure(this.screen, 'uncertain');
      return plain_answer(arrived);
    }
    note_sent(this.screen, added);
    const answer = await write(this.screen, 'POST', path, body, is_taken, { if_lost });
    note_outcome(this.screen, added, answer);
    return plain_answer(answer);
  }
  /** For example "/attachment/add/12/345": the operation, the view and the record. */
  private record_path(operation: string, record: Record | false): string {
    return `/attachment/${operation}/${this.screen.view.id}/${record ? record.id : ''}`;
  }
  private addition_of(record: Record | false, file: SentFile & { field: FieldId | false }) {
    const title = record && (name_of(record) || `#${record.id}`);
    const field = file.field && this.screen.get_field_by_id(file.field);
    const place = [title, field && field.description].filter(Boolean).join(' · ');
    return { kind: 'list', record_id: record ? record.id : 0, file, place } as const;
  }

  download_attachment(id: FieldId, name: string): Promise<boolean> {
    return save_content(this.screen, () => this.get_by_id(id, true, false), name);
  }
  /** Returns the file as a URL if `as_data` is set, otherwise undefined. `again`: see `ask`. */
  async get_by_id(
    id: FieldId,
    as_data = false,
    with_view = true,
    again?: Missing,
  ): Promise<string | undefined> {
    const view_id = this.screen.view.id;
    const args = this.screen.type === 'report_editor' ? {} : { view_id, ...(with_view && { view: view_id }) };
    const path = `/attachment/${encodeURIComponent(id)}`;
    const answer = await ask(this.screen.connection, path, args, is_download, { blob: true, again });
    return (as_data && (await read_content(answer))) || undefined;
  }
  async add_attachment(
    file: ChosenFile,
    record: Record | false = false,
    related_field: FieldId | false = false,
    data: string | false = false,
    if_lost: Lost = 'uncertain',
  ): Promise<unknown> {
    const target = record || this.screen.active_record;
    const { name = '', type } = file;
    const content = data || (await readFile(file, 'data_url'));
    const added = this.addition_of(target, { name, data: content, field: related_field });
    const body = { view: this.screen.view.id, related_field, name: file.name, type, data: content };
    return this.add_once(added, this.record_path('add', target), body, if_lost);
  }
  /** Stores the file on the device, and uploads it when the connection is back. */
  put_aside({ name, type, data }: PickedFile, record: Record, related_field: FieldId): Promise<void> {
    const added = this.addition_of(record, { name, data, field: related_field });
    return unsent_files(this.screen.connection).add({
      name,
      path: this.record_path('add', record),
      body: { view: this.screen.view.id, related_field, name, type, data },
      place: added.place,
      record: { model: this.screen.model, id: record.id },
      list_path: `/attachment/list/${this.screen.view.id}/${JSON.stringify([record.id])}`,
      is_lost: may_have_arrived(this.screen, added),
    });
  }
  /** Adds a file to a record of any model, even if this screen doesn't show it. */
  async add_attachment_free_attachment(
    file: ChosenFile,
    model: string | false = false,
    record_id: FieldId | false = false,
    data: string | false = false,
  ): Promise<unknown> {
    return this.add(`/attachment/add_by_model/${model}/${record_id}`, {
      model,
      record_id,
      name: file.name,
      type: file.type,
      data: data || (await readFile(file, 'data_url')),
    });
  }
  delete_attachments(id: FieldId): Promise<unknown> {
    return this.send('DELETE', `/attachment/delete/${id}`, {});
  }
  edit_attachment(id: FieldId, values: RequestArgs): Promise<unknown> {
    return this.send('POST', `/attachment/edit/${id}`, values);
  }
  add_note(record: Record | false = false, options: NoteOptions = {}): Promise<unknown> {
    const { name = '', description = '', category = false, related_field = false } = options;
    const body = { name, description, category, related_field };
    const target = record || this.screen.active_record;
    const added = { kind: 'notes', record_id: target ? target.id : 0, text: description || name } as const;
    return this.add_once(added, this.record_path('add_note', target), body);
  }
  edit_note(id: FieldId, values: RequestArgs): Promise<unknown> {
    return this.send('POST', `/attachment/edit_note/${id}`, values);
  }
  delete_note(id: FieldId): Promise<unknown> {
    return this.send('DELETE', `/attachment/delete_note/${id}`, {});
  }
  create_note_category(name: string, color: string | false = false): Promise<unknown> {
    return this.add('/attachment/note_category', { name, color });
  }
  async resources_count(record_id: number, again?: Missing): Promise<ResourceCounts | false> {
    if (!this.screen.record_metadata_enabled) return {};
    const path = `/attachment/count/${this.screen.view.id}/${record_id}`;
    const counts = await ask(this.screen.connection, path, {}, are_counts, { again });
    return !(counts instanceof Failure) && counts;
  }
}
