/*
 * Keeps files whose sending failed in an observable list and, where the connection has a
 * `db_handler`, in stored documents too. A run posts them one after another; it starts after
 * loading, after adding, and when the connection's `offline_mode` or `token` changes. Each file is
 * marked as lost before its request leaves, so a run cut short makes the next one look at the
 * server's list before it posts again. A file leaves the list once the server has answered, and
 * the person decides about those that were refused or may be there already.
 */
import { observable, reaction, runInAction } from 'mobx';
import { in_background } from './background';
import type { Connection } from './connection/connection';
import { Failure, is_lost, Unsent } from './failures';
import { type Document, documents_of } from './offline/documents';
import { ask_person } from './questions';
import { ask, is_done, is_id, list_of, object_with, type Shape } from './reading';
import { Retry } from './retry';
import { begin_in_session, is_session_over } from './session-owner';
import { translated } from './translated';
import type { RequestArgs } from './types';
import { new_uuid } from './uuid';
import { write } from './writing';

/** A photo or another file that could not be sent, and goes out when the network is back. */
export interface FileAside {
  key: string;
  name: string;
  path: string;
  body: RequestArgs;
  /** Tells which files the record has. */
  list_path: string;
  /** It may have arrived. */
  is_lost: boolean;
}

const are_rows = list_of(object_with<{ [name: string]: unknown }>({}));
/** The new file's id, or its description. */
const is_taken: Shape<unknown> = (answer): answer is unknown => is_id(answer) || is_done(answer);
/**
 * Stored ids look like `files_aside:<key>`. Loading, updating and discarding all find a document
 * by it.
 */
const prefix = 'files_aside';

/** Of the person who is signed in. A device that works offline keeps them over its restart. */
export class FilesAside {
  /**
   * Shallow: MobX notices a replaced entry, not a changed field. So `keep` swaps the whole object.
   */
  readonly files = observable.array<FileAside>([], { deep: false });
  private readonly again = new Retry();
  private sending = false;
  private readonly asked = new Set<string>();

  constructor(readonly connection: Connection) {
    begin_in_session(this);
    // A reaction doesn't run its effect at creation, only on a later change. The first sending
    // comes from `load` or `add`.
    const stop = reaction(
      () => [connection.offline_mode, connection.token],
      () => {
        if (is_session_over(this)) stop();
        else this.send();
      },
    );
  }

  /** What an earlier run of the app has left. */
  async load(): Promise<void> {
    const { db_handler } = this.connection;
    const kept = db_handler ? await documents_of<FileAside & Document>(db_handler.structure, prefix) : [];
    // Read after the wait, because `add` may have put a file into both the list and the store
    // meanwhile. It would show twice otherwise.
    const known = new Set(this.files.map(({ key }) => key));
    // The revision must not stay in the entry: `keep` spreads the entry over the stored document
    // and would put an old `_rev` over the current one.
    const files = kept.map(({ _id, _rev, no_sync_, ...file }) => file as FileAside);
    runInAction(() => this.files.push(...files.filter(({ key }) => !known.has(key))));
    this.send();
  }
  async add(file: Omit<FileAside, 'key'>): Promise<void> {
    // The new key comes last and replaces any that the file brings, as it does after "Try again".
    const kept = { ...file, key: new_uuid() };
    runInAction(() => this.files.push(kept));
    // Stored before sending, since `keep` only updates a document that it finds.
    await this.connection.db_handler?.structure.put({
      _id: `${prefix}:${kept.key}`,
      no_sync_: true,
      ...kept,
    });
    this.send();
  }
  async discard({ key }: FileAside): Promise<void> {
    runInAction(() => this.files.replace(this.files.filter(file => file.key !== key)));
    const { db_handler } = this.connection;
    if (!db_handler) return;
    const stored = await db_handler.getDocument(`${prefix}:${key}`);
    if (stored._rev) await db_handler.structure.bulkDocs([{ ...(stored as Document), _deleted: true }]);
  }

  send() {
    if (this.sending || is_session_over(this) || this.connection.offline_mode) return;
    this.sending = true;
    // The flag is cleared after an error too, or no later run could start.
    in_background(
      this.send_all().finally(() => {
        this.sending = false;
      }),
    );
  }
  private async send_all() {
    // A copy, because the list changes during the loop. If the second of three files can't be
    // sent, the third isn't tried and the whole run is repeated later.
    for (const file of [...this.files]) {
      if (is_session_over(this)) return;
      if (!(await this.send_one(file))) return this.again.later(() => this.send());
    }
    this.again.stop();
  }
  /** False where the server can't be reached. */
  private async send_one(file: FileAside): Promise<boolean> {
    if (file.is_lost) {
      const rows = await ask(this.connection, file.list_path, {}, are_rows, { server_only: true });
      // Without the list nobody knows whether the file arrived, so the run stops. A refused list
      // won't get better by waiting: the person is asked, and the next file has its turn.
      if (rows instanceof Failure && rows.kind !== 'refused') return false;
      if (rows instanceof Failure || rows.some(row => Object.values(row).includes(file.name))) {
        this.ask_about(file);
        return true;
      }
    }
    // The app may be ended before the answer comes.
    await this.keep({ ...file, is_lost: true });
    const options = { silent: true, if_lost: 'caller' } as const;
    const answer = await write(this, 'POST', file.path, file.body, is_taken, options);
    if (is_lost(answer) || is_session_over(this)) {
      // `Unsent` puts back the mark as it was before. After any other loss the mark stays.
      if (answer instanceof Unsent) await this.keep(file);
      return false;
    }
    await this.discard(file);
    if (answer instanceof Failure) this.tell(file, answer);
    return true;
  }
  private async keep(file: FileAside) {
    runInAction(() => this.files.replace(this.files.map(each => (each.key === file.key ? file : each))));
    const { db_handler } = this.connection;
    if (!db_handler) return;
    const stored = await db_handler.getDocument(`${prefix}:${file.key}`);
    if (stored._rev) await db_handler.structure.put({ ...(stored as Document), ...file });
  }
  /** Once in a session: it stays until somebody says so. */
  private ask_about(file: FileAside) {
    if (this.asked.has(file.key)) return;
    this.asked.add(file.key);
    const again = async () => {
      // With the mark still set, `send_one` would find the name again, and the question isn't
      // asked twice.
      await this.keep({ ...file, is_lost: false });
      this.send();
    };
    ask_person(
      this.connection,
      'The file {name} may have reached the server already. Send it again?',
      [
        ['Send again', 'primary', again],
        ["No, it's there", 'transparent_border', () => this.discard(file)],
      ],
      { values: { name: file.name } },
    );
  }
  private tell(file: FileAside, { error }: Failure) {
    const { connection } = this;
    const message = translated(connection.locale, 'The server refused the file {name}.', { name: file.name });
    // "Discard" needs no action: the file has already been removed when this is asked.
    ask_person(connection, `${message}\n${error}`, [
      ['Try again', 'primary', () => this.add(file)],
      ['Discard', 'warning_border'],
    ]);
  }
}

const all = new WeakMap<Connection, FilesAside>();

/**
 * Gives one object per connection and session. It doesn't load what is stored; that takes a call
 * of `load`.
 */
export function files_aside(connection: Connection): FilesAside {
  let own = all.get(connection);
  if (!own || is_session_over(own)) all.set(connection, (own = new FilesAside(connection)));
  return own;
}
