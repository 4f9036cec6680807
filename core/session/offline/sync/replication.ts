import { in_background } from '../../requests/background';
import type { Database } from '../database';
import type { Document, Documents, Replication, ReplicationOptions, Written } from '../documents';

/** Transactions may contain photos, and a phone has no room for those of a whole day. */
const in_batches = { batch_size: 10, batches_limit: 1 };

const longest_pause = 30_000;
/** Doubles the pause between two attempts, but only up to half a minute, because the user waits for this. */
const back_off_function = (delay: number) => Math.min(longest_pause, delay ? delay * 2 : 1000);

/** The running replications between the device and the server's database. They all stop together. */
export class Replications {
  private running = new Set<Replication>();

  constructor(private readonly store: Database) {}

  /** True when the replication has finished. One that was stopped has not transferred everything. */
  private async follow(replication: Replication, part?: 'structure' | 'transactions'): Promise<boolean> {
    this.running.add(replication);
    try {
      await replication;
      return this.running.has(replication);
    } catch (error) {
      if (this.running.has(replication)) throw error;
      return false;
    } finally {
      this.running.delete(replication);
      // A replication that stops during a transfer doesn't reset its status.
      if (part && this.store.status[part] === 'syncing') this.store.setStatus({ [part]: false });
    }
  }

  pull_structure(live: boolean, retry: boolean, silent = false): Promise<boolean> {
    const { store } = this;
    const pull = store.structure.replicate.from(store.remote_db as Documents, {
      live,
      retry,
      back_off_function,
      filter: 'structure/get',
      query_params: { role_id: store.role },
    });
    pull.on('error', () => {});
    pull.on('change', () => {
      store.views.forget();
      if (!silent) store.setStatus({ structure: 'syncing' });
    });
    if (!silent) {
      if (live)
        pull.on('paused', error => {
          store.setStatus({ structure: 'synced' });
          if (!error) in_background(store.note_described());
        });
      pull.on('complete', () => store.setStatus({ structure: 'synced' }));
    }
    return this.follow(pull, 'structure');
  }

  async exchange_transactions(live: boolean, retry: boolean): Promise<void> {
    const { store, running } = this;
    const remote = store.remote_db as Documents;
    const options = { ...in_batches, live, retry, back_off_function, query_params: { user: store.user } };
    /** The revisions that the server didn't take. The next exchange tries them again. */
    const denied = new Set<string | undefined>();
    const filter = (document: Document) => may_leave(document) && !denied.has(document._rev);
    const push = (more?: Partial<ReplicationOptions>) => {
      // A checkpoint on the server would take two more requests after each save, and the next save waits for them.
      const here = { checkpoint: 'source' } as const;
      const replication = store.structure.replicate.to(remote, { ...options, ...here, filter, ...more });
      replication.on('error', () => {});
      replication.on('requestError', error => store.note_refusal(error));
      replication.on('denied', error => {
        const { id = '', rev } = error as Written;
        denied.add(rev);
        in_background(store.note_denied(id));
      });
      return this.follow(replication);
    };
    const push_all = async () => {
      const all = (await store.outbox.all()).filter(each => each.status !== 'done' && may_leave(each));
      const doc_ids = all.map(({ _id }) => _id);
      if (running !== this.running) return false;
      // The server may have lost transactions that it had already, so compare all that wait.
      const waiting = { live: false, checkpoint: false, doc_ids } as const;
      return (await push(waiting)) && push();
    };
    const pull_options: ReplicationOptions = { ...options, filter: 'pending_transactions_filter/by_user' };
    const begin_pull = () => {
      const pull = store.structure.replicate.from(remote, pull_options);
      pull.on('error', () => {});
      pull.on('change', () => {
        store.setStatus({ transactions: 'syncing' });
        in_background(store.getDoneTransactions());
      });
      if (live) pull.on('paused', settled);
      return this.follow(pull, 'transactions');
    };
    const settled = (error?: unknown) => {
      if (!error) store.note_exchange();
      store.setStatus({ transactions: 'synced' });
      in_background(store.updatePendingTransactionQty());
      in_background(store.note_full_sync());
    };
    const pushed = push_all();
    if (live) {
      await Promise.all([pushed, begin_pull()]);
      return;
    }
    if ((await pushed) && (await begin_pull())) settled();
  }

  stop() {
    const { running } = this;
    this.running = new Set();
    for (const replication of running) replication.cancel();
  }
}

/** Selects what leaves the device: the user's transactions and their deletions. */
const may_leave = ({ _id, doubt, awaits }: { _id: string; doubt?: unknown; awaits?: unknown }) =>
  _id.startsWith('pending_transactions:') && !doubt && !awaits;
