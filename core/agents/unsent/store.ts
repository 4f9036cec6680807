import { action, reaction, runInAction } from 'mobx';
import { read_json } from '../../expr/common/json';
import type { PickedFile } from '../../fields/types';
import type { Connection } from '../../session/connection/connection';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { begin_in_session, is_session_over, one_for_each_person } from '../../session/session-owner';
import { Outbox } from '../rooms/outbox';
import { room_of, session_key } from './keys';
import { type KeptWritten, Written } from './written';

/** Limits in characters for the texts of one person, and for one file: phones can't read longer storage entries. */
const longest_entry = 500_000;
const longest_file = 1_000_000;

/**
 * The drafts and unsent messages of one person on one server, by conversation. They are stored on the device. They
 * outlive the view and the app, and an expired login until the same person signs in again.
 */
export class UnsentStore {
  readonly outbox = new Outbox(this);
  private readonly conversations = new Map<string, Written>();
  private readonly entry: string;
  private readonly storage: Connection['storage'];
  private stored = '';
  private readonly stored_files = new Set<string>();
  private writes: Promise<unknown> = Promise.resolve();
  readonly loaded: Promise<void>;
  /** False until the stored texts were read: saving before that would overwrite them. */
  private may_save = false;

  constructor(
    readonly connection: Connection,
    readonly person: string,
  ) {
    begin_in_session(this);
    this.storage = connection.storage;
    this.entry = connection.storageKey(`brimora_unsent_${person}`);
    this.loaded = person ? this.load() : Promise.resolve();
  }

  in_conversation(key: string): Written {
    let written = this.conversations.get(key);
    if (!written) {
      const made = (written = new Written());
      this.conversations.set(key, made);
      if (this.person)
        reaction(
          () => made.kept,
          () => this.save(),
        );
    }
    return written;
  }
  /**
   * Sends the messages to rooms that an earlier run of the app, or an expired login, has left unsent. Prompts to agents
   * are only sent again by the user.
   */
  go_on() {
    in_background(
      this.loaded.then(() => {
        for (const key of this.conversations.keys()) {
          const room = room_of(key);
          if (room) this.outbox.go_on(room);
        }
      }),
    );
  }
  get is_empty(): boolean {
    return [...this.conversations.values()].every(written => written.is_empty);
  }
  /** Deletes all drafts and unsent messages, after the user has agreed. */
  @action discard() {
    for (const written of this.conversations.values()) written.discard();
  }

  /** The JSON text to store. If there is too much, the oldest conversations are left out. */
  private get kept(): string {
    let left = longest_entry;
    const parts: string[] = [];
    for (const [key, written] of [...this.conversations].reverse()) {
      const { kept } = written;
      if (!kept) continue;
      const part = `${JSON.stringify(key)}:${JSON.stringify(kept)}`;
      if (part.length > left) continue;
      left -= part.length;
      parts.unshift(part);
    }
    return parts.length ? `{${parts.join()}}` : '';
  }

  private async load(): Promise<void> {
    const known = read_json(await this.read(this.entry));
    if (is_object(known)) {
      for (const [key, part] of Object.entries(known)) {
        // A part after "#" means that the app ended while the conversation was being created: it has not begun.
        const written = this.in_conversation(key.split('#')[0]);
        try {
          written.restore(part as KeptWritten, !!room_of(key));
        } catch (error) {
          console.warn('What was written in one conversation could not be read', String(error));
        }
      }
      await this.load_files();
    }
    this.may_save = true;
    this.save();
  }
  /**
   * Stores all texts at once, as the app can be ended at any moment. What is typed during a write is stored by the next
   * one.
   */
  private save() {
    if (!this.may_save) return;
    this.writes = this.writes.then(async () => {
      const { kept } = this;
      if (kept === this.stored) return;
      this.stored = kept;
      await this.save_files();
      await this.write(this.entry, kept);
    });
  }

  // Files that are not uploaded yet have storage entries of their own: they are long and never change.
  private get files() {
    return [...this.conversations.values()].flatMap(({ files }) => files);
  }
  private entry_of(key: string) {
    return `${this.entry}_${key}`;
  }
  private async load_files() {
    for (const file of this.files) {
      if (file.id || file.source) continue;
      this.stored_files.add(file.key);
      const source = read_json(await this.read(this.entry_of(file.key)));
      if (is_object(source)) file.source = source as unknown as PickedFile;
      else runInAction(() => (file.error = 'Choose the file again.'));
    }
  }
  private async save_files() {
    const wanted = new Map(this.files.filter(({ source }) => source).map(file => [file.key, file.source!]));
    for (const key of this.stored_files) {
      if (wanted.has(key)) continue;
      this.stored_files.delete(key);
      await this.write(this.entry_of(key), '');
    }
    for (const [key, source] of wanted) {
      if (this.stored_files.has(key) || source.data.length > longest_file) continue;
      this.stored_files.add(key);
      await this.write(this.entry_of(key), JSON.stringify(source));
    }
  }

  // If the device's storage is full or fails, the user can still write.
  private async read(name: string): Promise<string> {
    try {
      return (await this.storage.getItem(name)) || '';
    } catch {
      return '';
    }
  }
  private async write(name: string, text: string) {
    try {
      await (text ? this.storage.setItem(name, text) : this.storage.removeItem(name));
    } catch (error) {
      console.warn('What was written could not be kept on the device', String(error));
    }
  }
}

const store_of = one_for_each_person((connection, person) => new UnsentStore(connection, person));

/** The store of the signed-in person. */
export function unsent_of(connection: Connection): UnsentStore {
  const store = store_of(connection);
  return is_session_over(store) ? begin_in_session(store) : store;
}

/** Whether a prompt of this session has failed and waits for the user to send it again. */
export const has_unsent_prompt = (connection: Connection, session_uuid: string): boolean =>
  unsent_of(connection)
    .in_conversation(session_key(session_uuid))
    .messages.some(({ status }) => status === 'failed');
