import { readFile } from '../expr/common/files';
import { read_content, save_content } from '../fields/attachments';
import type { PickedFile } from '../fields/types';
import type { FileHandler } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import { is_object } from '../session/requests/answers';
import { Failure, failure_text, plain_answer } from '../session/requests/failures';
import { ask, is_anything, is_download } from '../session/requests/reading';
import { write } from '../session/requests/writing';
import { type Owner, this_session } from '../session/session-owner';
import type { RequestArgs } from '../session/types';
import { is_upload } from './reading';
import type { ChatAttachment } from './types';

/** File names come from other people and must not lead into another folder: only the last segment is kept. */
const plain_name = (name?: string) =>
  String(name ?? '')
    .split(/[\\/]/)
    .pop()!
    .replace(/^\.+/, '')
    .trim();

/** The files of a conversation that belongs to no screen. */
export class SessionAttachmentHandler {
  readonly fileHandler: FileHandler;

  constructor(
    readonly connection: Connection,
    { fileHandler = false }: { fileHandler?: FileHandler } = {},
  ) {
    this.fileHandler = fileHandler;
  }

  /** The content as a URL. Undefined without `as_url`, and when the server has no content. */
  async get_by_id(id: number, as_url = false): Promise<string | undefined> {
    const path = `/attachment/${encodeURIComponent(id)}`;
    const answer = await ask(this.connection, path, {}, is_download, { blob: true });
    return (as_url && (await read_content(answer))) || undefined;
  }
  download_attachment(id: number, name?: string): Promise<boolean> {
    return save_content(this, () => this.get_by_id(id, true), plain_name(name));
  }
  async edit_attachment(id: number, values: RequestArgs): Promise<unknown> {
    const path = `/attachment/edit/${encodeURIComponent(id)}`;
    return plain_answer(await write(this_session(this.connection), 'POST', path, values, is_anything));
  }
}

function reason_of({ connection }: Owner, failure: Failure): string {
  if (failure.kind === 'refused' && failure.error !== failure.kind) return failure.error;
  if (failure.kind === 'unreachable') return failure_text(connection.locale, 'unreachable');
  return 'Upload failed: no attachment id returned';
}

/** Uploads a file to a conversation. Rejects with an error whose message can be shown to the user. */
export async function upload_attachment(
  owner: Owner,
  path: string,
  file: PickedFile | File,
): Promise<ChatAttachment> {
  const { name } = file;
  const type = file.type || 'application/octet-stream';
  const data = 'data' in file && file.data ? file.data : await readFile(file, 'data_url');
  const body = { name, filename: name, type, data };
  const answer = await write(owner, 'POST', path, body, is_upload, { if_lost: 'caller' });
  if (answer instanceof Failure) throw new Error(reason_of(owner, answer));
  return { id: Number(is_object(answer) ? answer.id : answer), name, type };
}
