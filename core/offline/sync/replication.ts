import { in_background } from '../../session/requests/background';
import { Retry } from '../../session/requests/retry';
import type { Database } from '../database';
import type { Document, Documents, Replication, ReplicationOptions } from '../documents';

const longest_pause = 30_000;
/** Doubles the pause between two attempts, but only up to half a minute, because the user waits for this. */
const back_off_function = (delay: number) => Math.min(longest_pause, delay ? delay * 2 : 1000);

/** Transactions may contain photos, and a phone has no room for those of a whole day. */
const options = { live: false, retry: false, back_off_function, batch_size: 10, batches_limit: 1 };

/** The running replications between the device and the server's database. They all stop together. */
export class Replications {
  private running = new Set<Replication>();
  private readonly clearing = new Retry();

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
    const upload = this.store.uploads.open();
    const pull = async () => {
      const is_complete = await this.pull_transactions();
      if (is_complete && live) await this.pull_transactions({ live, retry, checkpoint: 'target' });
    };
    await Promise.all([upload, pull(), this.push_deletions()]);
  }

  /**
   * Receives what became of the saves. The first time, both databases must know how far this is, or it would miss all that
   * a server does whose database was made anew. After that, it takes fewer requests if only the device notes it.
   */
  private async pull_transactions(more?: Partial<ReplicationOptions>): Promise<boolean> {
    const { store } = this;
    const pull = store.structure.replicate.from(store.remote_db as Documents, {
      ...options,
      ...more,
      filter: 'pending_transactions_filter/by_user',
      query_params: { user: store.user },
    });
    const settled = (error?: unknown) => {
      if (!error) store.note_exchange();
      store.setStatus({ transactions: 'synced' });
      in_background(store.updatePendingTransactionQty());
      in_background(store.note_full_sync());
    };
    pull.on('error', () => {});
    pull.on('requestError', error => store.note_refusal(error));
    pull.on('change', () => {
      store.setStatus({ transactions: 'syncing' });
      in_background(store.getDoneTransactions());
    });
    pull.on('paused', settled);
    const is_complete = await this.follow(pull, 'transactions');
    if (is_complete) settled();
    return is_complete;
  }

  /** Tells the server which transactions are over. The answers to those that it carries out would have to wait for this. */
  async push_deletions(): Promise<void> {
    const { store } = this;
    if (store.plan.moving.size || store.connection.offline_mode) return;
    const filter = ({ _id, _deleted }: Document) => !!_deleted && _id.startsWith('pending_transactions:');
    const push = store.structure.replicate.to(store.remote_db as Documents, {
      ...options,
      filter,
      checkpoint: 'source',
    });
    push.on('error', () => {});
    await this.follow(push).then(
      () => this.clearing.stop(),
      () => this.clearing.later(() => in_background(this.push_deletions())),
    );
  }

  stop() {
    this.store.uploads.close();
    this.clearing.stop();
    const { running } = this;
    this.running = new Set();
    for (const replication of running) replication.cancel();
  }
}
