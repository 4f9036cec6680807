import { new_uuid } from '../expr/common/uuid';
import { read_document } from '../offline/documents';
import { OwnDocuments } from '../offline/own-documents';
import type { Connection } from '../session/connection/connection';

/**
 * The long texts of unsaved forms, above all the contents of chosen files. They have a database of their own, because phones
 * can't read long storage entries.
 */
export class KeptFiles {
  /** The contents in use. Undefined for those that only the device has. */
  private readonly contents = new Map<string, string | undefined>();
  private readonly stored = new Set<string>();
  private readonly documents: OwnDocuments;

  constructor(connection: Connection, name: string) {
    this.documents = new OwnDocuments(connection, name);
  }

  key_of(content: string): string {
    for (const [key, known] of this.contents) if (known === content) return key;
    const key = new_uuid();
    this.contents.set(key, content);
    return key;
  }
  /** Call this for the files of an earlier run of the app. */
  note_stored(key: string) {
    if (this.contents.has(key)) return;
    this.contents.set(key, undefined);
    this.stored.add(key);
  }
  async read(key: string): Promise<string | undefined> {
    const known = this.contents.get(key);
    if (known) return known;
    const db = await this.documents.open().catch(() => undefined);
    const stored = db && (await read_document<{ content: string }>(db, key).catch(() => undefined));
    if (stored?.content) this.contents.set(key, stored.content);
    return stored?.content;
  }
  /** Stores the files in use, and removes the others. */
  async store(is_used: (key: string) => boolean) {
    for (const [key, content] of [...this.contents]) {
      if (is_used(key) === this.stored.has(key)) continue;
      await this.documents.write(key, is_used(key) ? { content } : undefined);
      if (is_used(key)) this.stored.add(key);
      else this.stored.delete(key);
    }
    for (const key of [...this.contents.keys()]) if (!is_used(key)) this.contents.delete(key);
  }
}
