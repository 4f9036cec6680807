import { observable, reaction, runInAction } from 'mobx';
import { new_uuid } from '../expr/common/uuid';
import type { RecordId } from '../records/types';
import type { Connection } from '../session/connection/connection';
import { translated } from '../session/language/translated';
import { ask_person } from '../session/notices/questions';
import { in_background, one_at_a_time } from '../session/requests/background';
import { Failure, Unsent } from '../session/requests/failures';
import { ask, is_done, is_id, list_of, object_with, or_empty, type Shape } from '../session/requests/reading';
import { Retry } from '../session/requests/retry';
import { write } from '../session/requests/writing';
import { begin_in_session, is_session_over, one_for_each_person } from '../session/session-owner';
import type { RequestArgs } from '../session/types';
import type { Document } from './documents';
import { OwnDocuments } from './own-documents';
import { is_same_file, type SentFile, shown_with } from './same-file';

export interface RecordOfFile {
  model: string;
  id: RecordId;
  /** The copies of the records to which it refers, such as the trip of a stop, and of those in whose lists it is. */
  links?: readonly string[];
  owners?: readonly string[];
}

/** A photo or another file that could not be sent, and is sent when the network is back. */
interface UnsentFile {
  key: string;
  name: string;
  path: string;
  body: RequestArgs;
  /** The names of the record and the field for which the file is. Missing in files of older versions. */
  place?: string;
  /** Missing in files of older versions. */
  record?: RecordOfFile;
  /** The path that lists the files of the record. */
  list_path: string;
  /** True when the file may have reached the server. */
  is_lost: boolean;
  /** The user context in which the file was put aside, with its company. Missing in files of older versions. */
  context?: string;
}

const are_rows = or_empty(list_of(object_with<{ [name: string]: unknown }>({})));
const sent_file = ({ name, body }: UnsentFile): SentFile => ({
  name,
  data: String(body.data ?? ''),
  field: body.related_field,
});

/** The server answers with the new file's id or its description. */
const is_taken: Shape<unknown> = (answer): answer is unknown => is_id(answer) || is_done(answer);

/**
 * The unsent files of one user on one server. They outlive the session and the app, in a database of their own,
 * because not every session has an offline store.
 */
class UnsentFiles {
  readonly files = observable.array<UnsentFile>([], { deep: false });
  /** False once the device had no room for a file. That file is only kept while the app runs. */
  are_kept = true;
  private readonly again = new Retry();
  private readonly send_one_by_one = one_at_a_time(() => this.send_all());
  /** The files about which the user was asked in this session. */
  private readonly asked = new Set<string>();
  /** Names the database, and the storage entry that tells whether there is one to open. */
  private readonly name: string;
  private loaded?: Promise<void>;
  private readonly documents: OwnDocuments;
  private stored = Promise.resolve();

  constructor(
    readonly connection: Connection,
    person: string,
  ) {
    begin_in_session(this);
    this.name = connection.storageKey(`brimora_files_aside_${person}`);
    this.documents = new OwnDocuments(connection, this.name);
    reaction(
      () => connection.offline_mode,
      () => this.send(),
    );
  }

  /** Called when the user is signed in. Also sends what an earlier session or run of the app has left. */
  go_on() {
    begin_in_session(this);
    this.asked.clear();
    in_background(this.all().then(() => this.send()));
  }
  /** Also those that an earlier session or run of the app has left. */
  async all(): Promise<readonly UnsentFile[]> {
    this.loaded ??= this.load().catch(error => {
      this.loaded = undefined;
      console.warn('The files that wait could not be read', String(error));
    });
    await this.loaded;
    return this.files;
  }
  private async load(): Promise<void> {
    const { storage } = this.connection;
    const db = (await storage.getItem(this.name)) && (await this.documents.open());
    if (!db) return;
    const { rows } = await db.allDocs<UnsentFile & Document>({ include_docs: true });
    const known = new Set(this.files.map(({ key }) => key));
    const files = rows.flatMap(({ id, doc }) => (doc && !known.has(id) ? doc : []));
    runInAction(() => this.files.push(...files.map(({ _id, _rev, ...file }) => file as UnsentFile)));
  }
  async add(file: Omit<UnsentFile, 'key' | 'context'>): Promise<void> {
    const { user_context } = this.connection;
    const context = user_context ? JSON.stringify(user_context.sent_values) : undefined;
    const added = { ...file, context, key: new_uuid() };
    runInAction(() => this.files.push(added));
    // The photo doesn't wait for this, because the offline store may be closing with its session.
    in_background(this.note_links(added));
    await this.store(added);
    this.send();
  }
  private async note_links({ key, record }: UnsentFile) {
    const { db_handler } = this.connection;
    if (!record || !db_handler) return;
    await db_handler.note_links(record);
    // The file may be on its way by now.
    const file = this.files.find(each => each.key === key);
    if (file) await this.store(file);
    await db_handler.note_file(record);
  }
  private async keep(file: UnsentFile) {
    runInAction(() => this.files.replace(this.files.map(each => (each.key === file.key ? file : each))));
    await this.store(file);
  }
  private async discard(file: UnsentFile): Promise<void> {
    runInAction(() => this.files.replace(this.files.filter(({ key }) => key !== file.key)));
    this.tell(file);
    await this.store(file, true);
  }
  /** Saves of its record may wait for a file. */
  private tell({ record }: UnsentFile) {
    if (record) in_background(this.connection.db_handler?.note_file(record));
  }

  /** Writes one state of a file after another, because the database refuses two writes of a document at once. */
  private store(file: UnsentFile, deleted = false): Promise<void> {
    this.stored = this.stored.then(() => this.put(file, deleted));
    return this.stored;
  }
  private async put(file: UnsentFile, deleted: boolean) {
    try {
      await this.documents.write(file.key, deleted ? undefined : file);
      const { storage } = this.connection;
      // When the stored files could not be read, there may be others than these.
      await (this.files.length || !this.loaded
        ? storage.setItem(this.name, 'yes')
        : storage.removeItem(this.name));
    } catch (error) {
      if (!deleted) this.are_kept = false;
      console.warn('A file that waits could not be kept on the device', String(error));
    }
  }

  send() {
    if (!is_session_over(this) && !this.connection.offline_mode) this.send_one_by_one();
  }
  private async send_all() {
    const next = () => this.files.find(({ key }) => !this.asked.has(key));
    // Files may be added while one is being sent.
    for (let file = next(); file; file = next()) {
      if (is_session_over(this)) return;
      if (!(await this.send_one(file))) return this.again.later(() => this.send());
    }
    this.again.stop();
  }
  /** False when the server can't be reached. */
  private async send_one(file: UnsentFile): Promise<boolean> {
    const { context } = file;
    if (file.is_lost) {
      const rows = await ask(this.connection, file.list_path, {}, are_rows, { server_only: true, context });
      if (is_session_over(this) || (rows instanceof Failure && rows.kind !== 'refused')) return false;
      const sent = sent_file(file);
      const same = rows instanceof Failure ? [undefined] : rows.map(row => is_same_file(row, sent));
      if (same.includes(true)) {
        await this.discard(file);
        return true;
      }
      if (same.includes(undefined)) {
        const question = 'The file {name} may have reached the server already. Send it again?';
        this.ask_about(file, question, 'Send again', "No, it's there");
        return true;
      }
    }
    // The app may end before the answer arrives.
    await this.keep({ ...file, is_lost: true });
    const options = { silent: true, if_lost: 'caller', context } as const;
    const answer = await write(this, 'POST', file.path, file.body, is_taken, options);
    if (!(answer instanceof Failure)) {
      await this.discard(file);
      return true;
    }
    if (answer.kind === 'refused' || answer instanceof Unsent) await this.keep({ ...file, is_lost: false });
    if (answer.kind !== 'refused') return false;
    this.ask_about(file, 'The server refused the file {name}.', 'Try again', 'Discard', answer.error);
    return true;
  }
  /** Asks the user what to do with a file. It stays until they answer. */
  private ask_about(file: UnsentFile, question: string, again: string, discard: string, detail = '') {
    this.asked.add(file.key);
    const send_again = async () => {
      await this.keep({ ...file, is_lost: false });
      this.asked.delete(file.key);
      this.send();
    };
    const { connection } = this;
    const lines = [translated(connection.locale, question, { name: file.name }), detail, file.place ?? ''];
    ask_person(
      connection,
      shown_with(lines, sent_file(file)),
      [
        [again, 'primary', send_again],
        [discard, 'transparent_border', () => this.discard(file)],
      ],
      { html: true, once: true, interrupts: true },
    );
  }
}

/** The unsent files of the current user. */
export const unsent_files = one_for_each_person((connection, person) => new UnsentFiles(connection, person));
