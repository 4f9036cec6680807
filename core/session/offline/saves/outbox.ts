import { is_data } from '../../../expr/common/data';
import type { OfflineArgs } from '../../services';
import type { Database } from '../database';
import {
  type Changes,
  type Document,
  documents_of,
  type PendingTransaction,
  read_document,
  type Transaction,
} from '../documents';
import { with_args } from './sent';

/** Characters. Longer texts, such as photos, don't stay in memory. */
const longest_text = 10_000;

/** Limits how many transactions are read at once, because each may contain a photo. */
const at_once = 10;

/**
 * A transaction without the long texts in its `args`. Their names stay, with undefined as their value. It must not be
 * stored, or the server would never get these texts: read it whole, and change that.
 */
export interface LightTransaction extends Transaction {
  /** Never set. It makes the type unfit for a write, also after other members were added or changed. */
  readonly is_light?: true;
}

function without_long_texts(value: unknown): unknown {
  if (typeof value === 'string') return value.length > longest_text ? undefined : value;
  if (Array.isArray(value)) return value.map(without_long_texts);
  if (!is_data(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, without_long_texts(member)]),
  );
}
const light = <T extends { args?: OfflineArgs }>(transaction: T): T => ({
  ...transaction,
  args: without_long_texts(transaction.args),
});

export const is_refused = ({ status, error }: LightTransaction): boolean =>
  status !== 'done' && !!error && typeof error === 'string';

/** The document that deletes a transaction. By its members, the server's filter finds the user's other devices. */
export const deletion_of = (transaction: { _id: string }): Document => ({ ...transaction, _deleted: true });

/** The ids of these transactions, and of all that depend on them. */
export function with_dependents(all: readonly LightTransaction[], ids: readonly string[]): Set<string> {
  const found = new Set(ids);
  for (let size = -1; size < found.size; ) {
    size = found.size;
    for (const { _id, dependencies } of all)
      if (Object.values(dependencies ?? {}).some(origin => found.has(origin))) found.add(_id);
  }
  return found;
}

/** Also shown on the synchronisation screen. */
export const denied =
  "The server doesn't take a change, perhaps because its photos are too large. It stays on this device.";

/** A note about a save that the server can't have yet. All companies and browser tabs share it. */
interface OpenNote extends Document {
  /** The server has refused the request that carried it, perhaps because it is too large. */
  denied?: true;
}
/** Local documents never leave the device. */
const note_id = (id: string) => `_local/open-${id}`;

/** The saves that were made offline, until the device has cleared them away. */
export class Outbox {
  private readonly known = new Map<string, LightTransaction>();
  /** The last change of the database that `known` contains. Undefined until the first reading. */
  private since?: number | string;
  private reading: Promise<unknown> = Promise.resolve();

  constructor(private readonly store: Database) {}

  /** All transactions, as the database has them now. */
  async all(): Promise<LightTransaction[]> {
    const reading = this.reading.then(() => this.read_changes());
    this.reading = reading.catch(() => {});
    await reading;
    const { store } = this;
    const complete = async ({ args, ...each }: LightTransaction): Promise<LightTransaction> => {
      if (!args) return light(await with_args(store, each));
      // The server may have created the record while its next saves wait for their turn.
      return { ...each, args: each.awaits ? store.with_server_ids(args)! : args };
    };
    return Promise.all([...this.known.values()].map(complete));
  }

  /** Reads one transaction whole, to change it and write it back. Undefined if it is gone. */
  async read(id: string): Promise<PendingTransaction | undefined> {
    const document = await read_document<PendingTransaction>(this.store.structure, id);
    return document._id ? with_args(this.store, document as PendingTransaction) : undefined;
  }

  async read_all(ids: readonly string[]): Promise<PendingTransaction[]> {
    return (await Promise.all(ids.map(id => this.read(id)))).flatMap(each => each ?? []);
  }

  /**
   * A save is open until the very request that carries it: the server can't have it yet. From then on, only the server
   * tells what became of it, and opens it again by refusing it. A save without a note has left.
   */
  async open_note(id: string): Promise<OpenNote | undefined> {
    const note = await read_document<OpenNote>(this.store.structure, note_id(id));
    return note._id ? (note as OpenNote) : undefined;
  }
  async note_open(id: string, more?: { denied: true }): Promise<void> {
    const { _rev } = (await this.open_note(id)) ?? {};
    await this.store.structure.put({ _id: note_id(id), ...(_rev && { _rev }), ...more });
  }
  /**
   * To be called right before the request with these documents. Returns those that may leave: saves that were changed
   * since they were read for it follow with the next one.
   */
  leave(documents: readonly Document[]): Promise<Document[]> {
    return this.store.exclusively(async () => {
      const known = new Map((await this.all()).map(({ _id, _rev }) => [_id, _rev]));
      const leaving = documents.filter(({ _id, _rev, _deleted }) => _deleted || known.get(_id) === _rev);
      for (const { _id } of leaving) {
        const note = await this.open_note(_id);
        if (note) await this.store.structure.put({ ...note, _deleted: true });
      }
      return leaving;
    });
  }

  /** The download, and the app in another tab of a browser, write to the same database. */
  private async read_changes(): Promise<void> {
    const { structure } = this.store;
    if (this.since === undefined) {
      const { update_seq } = await structure.info();
      const all = await documents_of(structure, 'pending_transactions', light<PendingTransaction>, at_once);
      for (const transaction of all) this.known.set(transaction._id, transaction);
      this.since = update_seq;
    }
    const options = { include_docs: true, limit: at_once } as const;
    for (let found = at_once; found === at_once; ) {
      const changes: Changes<PendingTransaction> = await structure.changes({ ...options, since: this.since });
      for (const { id, doc, deleted } of changes.results) {
        if (deleted || !doc) this.known.delete(id);
        else if (id.startsWith('pending_transactions:')) this.known.set(id, light(doc));
      }
      this.since = changes.last_seq;
      found = changes.results.length;
    }
  }
}
