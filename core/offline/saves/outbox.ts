import { is_data } from '../../expr/common/data';
import { new_uuid } from '../../expr/common/uuid';
import type { OfflineArgs } from '../../session/services';
import type { Database } from '../database';
import {
  type Changes,
  type Document,
  documents_of,
  type PendingTransaction,
  read_document,
  type Transaction,
} from '../documents';
import { with_args } from './carry-out/matching';
import type { State } from './decide/plan';
import { lasting_ids_in } from './lasting-ids';
import { LongText, longest_text } from './values';
import { as_typed } from './what-follows';

/** Limits how many transactions are read at once, because each may contain a photo. */
const at_once = 3;

/**
 * A transaction without the long texts in its `args`. It must not be stored, or the server would never get these texts:
 * read it whole, and change that.
 */
export interface LightTransaction extends Transaction {
  /** Never set. It makes the type unfit for a write, also after other members were added or changed. */
  readonly is_light?: true;
}

function without_long_texts(value: unknown): unknown {
  if (typeof value === 'string') return value.length > longest_text ? new LongText(value.length) : value;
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

/** Puts the server's ids in the place of those that records and lines had on this device. */
export function with_known_ids<T extends Transaction>(store: Database, transaction: T): T {
  const args = store.with_server_ids(transaction.args)!;
  const named = lasting_ids_in(args);
  const left = Object.entries(transaction.dependencies ?? {}).filter(([id]) => named.has(Number(id)));
  return { ...transaction, args, dependencies: Object.fromEntries(left) };
}

/**
 * The document that deletes a transaction. By its members, the server's filter finds the user's other devices. The sent
 * values may contain a photo that the server refuses as too large.
 */
export const deletion_of = ({ args, ...others }: { _id: string; args?: unknown }): Document => ({
  ...others,
  _deleted: true,
});

export const new_transaction = () => `pending_transactions:${new_uuid()}`;

/** Also shown on the synchronisation screen. */
export const denied =
  "The server doesn't take a change, perhaps because its photos are too large. It stays on this device.";

/** The saves that were made offline, until the device has cleared them away. */
export class Outbox {
  private readonly known = new Map<string, LightTransaction>();
  /** The last change of the database that `known` contains. Undefined until the first reading. */
  private since?: number | string;
  private reading: Promise<unknown> = Promise.resolve();
  /** The transactions that the server has carried out, by its own view of them. */
  private done: ReadonlySet<string> = new Set();

  constructor(private readonly store: Database) {}

  /** All transactions, as the database has them now. */
  async all(): Promise<LightTransaction[]> {
    const documents = await this.documents();
    // Only the server changes the status, so it has not carried out the others.
    if (documents.some(({ status }) => status !== 'new')) {
      const rows = await this.store.views.query('pending_transactions/done_ids');
      this.done = new Set(rows.map(({ id }) => id));
    }
    const { store } = this;
    return Promise.all(
      documents.map(async each =>
        as_typed(store, with_known_ids(store, each.args ? each : light(await with_args(store, each)))),
      ),
    );
  }

  /** The transactions as they are stored. */
  async documents(): Promise<LightTransaction[]> {
    const reading = this.reading.then(() => this.read_changes());
    this.reading = reading.catch(() => {});
    await reading;
    return [...this.known.values()];
  }

  state_of({ _id, awaits, again_at, doubt, error }: LightTransaction): State {
    const { asked, uploads } = this.store;
    if (this.done.has(_id)) return 'done';
    if (doubt) return asked.has(_id) ? 'in doubt' : 'sent';
    if (awaits && again_at === undefined) return 'held';
    if (awaits) return again_at! > Date.now() ? 'too large' : 'broken';
    if (typeof error === 'string' && error) return 'refused';
    return uploads.cut_off.has(_id) ? 'broken' : 'sent';
  }

  needs_user(transaction: LightTransaction): boolean {
    return ['refused', 'too large'].includes(this.state_of(transaction));
  }
  /** Whether only this device has the save, so that it can still be changed. */
  is_here(transaction: LightTransaction): boolean {
    return ['held', 'broken', 'refused', 'too large'].includes(this.state_of(transaction));
  }

  /** The records of a model that were deleted here after the server had created them, until it has deleted them, too. */
  deleted(model: string): ReadonlySet<unknown> {
    const withdrawn = [...this.known.values()].filter(({ _id }) => this.store.pending.is_withdrawn(_id));
    const made = withdrawn.flatMap(({ update_records }) => update_records ?? []);
    return new Set(made.flatMap(({ view, ids }) => (this.store.model_of_route(view) === model && ids) || []));
  }

  /** Reads one transaction whole, to change it and write it back. Undefined if it is gone. */
  async read(id: string): Promise<PendingTransaction | undefined> {
    const document = await read_document<PendingTransaction>(this.store.structure, id);
    if (!document._id) return undefined;
    const { store } = this;
    return as_typed(store, with_known_ids(store, await with_args(store, document as PendingTransaction)));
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
