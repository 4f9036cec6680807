import { in_background } from '../../requests/background';
import type { Database } from '../database';
import type { Document, Documents, Replication } from '../documents';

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
    const { store } = this;
    const remote = store.remote_db as Documents;
    const options = { ...in_batches, live, retry, back_off_function, query_params: { user: store.user } };
    const begin_push = () => {
      // A checkpoint on the server would take two more requests.
      const push = store.structure.replicate.to(remote, {
        ...options,
        checkpoint: 'source',
        filter: is_deletion,
      });
      push.on('error', () => {});
      push.on('requestError', error => store.note_refusal(error));
      return this.follow(push);
    };
    const begin_pull = () => {
      const filter = 'pending_transactions_filter/by_user';
      const pull = store.structure.replicate.from(remote, { ...options, filter });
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
    if (live) {
      await Promise.all([store.uploads.open(), begin_push(), begin_pull()]);
      return;
    }
    await store.uploads.open();
    if ((await begin_push()) && (await begin_pull())) settled();
  }

  stop() {
    this.store.uploads.close();
    const { running } = this;
    this.running = new Set();
    for (const replication of running) replication.cancel();
  }
}

/** Saves that are over. The uploads send all others. */
const is_deletion = ({ _id, _deleted }: Document) => !!_deleted && _id.startsWith('pending_transactions:');
