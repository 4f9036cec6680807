import { new_uuid } from '../expr/common/uuid';
import { read_document } from '../offline/documents';
import { OwnDocuments } from '../offline/own-documents';
import type { Connection } from '../session/connection/connection';
import { is_object } from '../session/requests/answers';

/** In characters: longer texts are stored apart. */
const longest_text = 10_000;

/** Stands for a text that is stored apart. */
const apart_key = '_kept_apart';
const apart_keys = new RegExp(`"${apart_key}":"([^"]+)"`, 'g');
const keys_in = (text: string) => [...text.matchAll(apart_keys)].map(([, key]) => key!);

/**
 * The long texts in the copies of forms, above all the contents of chosen files. They have a database of their own, because
 * phones can't read long storage entries.
 */
export class KeptFiles {
  /** The contents in use. Undefined for those that only the device has. */
  private readonly contents = new Map<string, string | undefined>();
  private readonly stored = new Set<string>();
  private readonly documents: OwnDocuments;

  constructor(connection: Connection, name: string) {
    this.documents = new OwnDocuments(connection, name);
  }

  /** The copy as JSON, without its long texts. */
  pack(copy: object): string {
    return JSON.stringify(copy, (_name, value) =>
      typeof value === 'string' && value.length > longest_text ? { [apart_key]: this.key_of(value) } : value,
    );
  }
  private key_of(content: string): string {
    for (const [key, known] of this.contents) if (known === content) return key;
    const key = new_uuid();
    this.contents.set(key, content);
    return key;
  }
  /** Also returns the names of the files that the device doesn't have. */
  async unpack<Copy>(text: string): Promise<{ copy: Copy; lost: string[] }> {
    const keys = keys_in(text);
    const contents = new Map(await Promise.all(keys.map(async key => [key, await this.read(key)] as const)));
    const lost = new Set<string>();
    const copy: Copy = JSON.parse(text, (name, value) => {
      if (!is_object(value)) return value;
      if (apart_key in value) {
        const content = contents.get(String(value[apart_key]));
        if (!content && name !== 'data') lost.add(name);
        return content;
      }
      // A file without its content.
      if (!value.data_changed || 'data' in value) return value;
      lost.add(String(value.name));
      return undefined;
    });
    return { copy, lost: [...lost] };
  }
  private async read(key: string): Promise<string | undefined> {
    const known = this.contents.get(key);
    if (known) return known;
    const db = await this.documents.open().catch(() => undefined);
    const stored = db && (await read_document<{ content: string }>(db, key).catch(() => undefined));
    if (stored?.content) this.contents.set(key, stored.content);
    return stored?.content;
  }

  /** Call this with the copies of an earlier run of the app. */
  note_stored(copies: Iterable<string>) {
    for (const key of [...copies].flatMap(keys_in)) {
      this.contents.set(key, undefined);
      this.stored.add(key);
    }
  }
  /** Stores the texts of these copies, and removes the others. */
  async store(copies: () => string[]) {
    const is_used = (key: string) => copies().some(text => text.includes(key));
    for (const key of [...this.contents.keys()]) {
      // The user may choose more files meanwhile.
      if (is_used(key) === this.stored.has(key)) continue;
      const content = this.contents.get(key);
      await this.documents.write(key, is_used(key) ? { content } : undefined);
      if (is_used(key)) this.stored.add(key);
      else this.stored.delete(key);
    }
    for (const key of [...this.contents.keys()]) if (!is_used(key)) this.contents.delete(key);
  }
}
