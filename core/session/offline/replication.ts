/*
 * Copies documents between the device's structure database and the server's, through PouchDB-style
 * replications. One method pulls structure, the other pushes and pulls transactions; both report
 * progress through the store's status and drop cached views when something arrives. Each
 * replication passes through `follow`, which keeps it in a shared set while it runs, so that
 * `stop` can cancel whatever is still under way.
 */
import { in_background } from '../background';
import type { Database } from './database';
import type { Document, Documents, Replication, ReplicationOptions } from './documents';

/**
 * Caps the doubling below: a delay of 0 gives 1000, then 2000, 4000, 8000 and 16000, and 32000 is
 * cut to 30000.
 */
const longest_pause = 30_000;
/** People wait for this after a cut: never longer than half a minute between two tries. */
const back_off_function = (delay: number) => Math.min(longest_pause, delay ? delay * 2 : 1000);

/** What runs between the device and the server's database, and all of it ends together. */
export class Replications {
  private readonly running = new Set<Replication>();

  constructor(private readonly store: Database) {}

  /**
   * Registers the replication at once, and takes it out before the promise settles, so whoever
   * awaits it no longer finds it in the set.
   */
  private follow(replication: Replication): Promise<void> {
    this.running.add(replication);
    const ended = () => {
      this.running.delete(replication);
    };
    return new Promise<void>((resolve, reject) => {
      replication.then(
        () => {
          ended();
          resolve();
        },
        error => {
          ended();
          reject(error);
        },
      );
    });
  }

  pull_structure(live: boolean, retry: boolean, silent = false): Promise<void> {
    const { store } = this;
    const pull = store.structure.replicate.from(store.remote_db as Documents, {
      live,
      retry,
      back_off_function,
      filter: 'structure/get',
      query_params: { role_id: store.role },
    });
    // An emitter throws on an "error" event without a listener. The failure still reaches the
    // caller, through the promise of `follow`.
    pull.on('error', () => {});
    pull.on('change', () => {
      store.views.forget();
      if (!silent) store.setStatus({ structure: 'syncing' });
    });
    if (!silent) {
      // A live pull doesn't complete by itself, so a pause is the sign that it has caught up. A
      // pause with an error is no proof of that.
      if (live)
        pull.on('paused', error => {
          store.setStatus({ structure: 'synced' });
          if (!error) in_background(store.note_described());
        });
      pull.on('complete', () => store.setStatus({ structure: 'synced' }));
    }
    return this.follow(pull);
  }

  async exchange_transactions(live: boolean, retry: boolean): Promise<void> {
    const { store } = this;
    const remote = store.remote_db as Documents;
    const options = { live, retry, back_off_function, query_params: { user: store.user } };
    const push = store.structure.replicate.to(remote, { ...options, filter: is_transaction });
    const pull_options: ReplicationOptions = { ...options, filter: 'pending_transactions_filter/by_user' };
    // A function, because a replication starts as soon as it is created, and a single exchange
    // must finish its push first.
    const begin_pull = () => {
      const pull = store.structure.replicate.from(remote, pull_options);
      pull.on('error', () => {});
      pull.on('change', () => {
        store.setStatus({ transactions: 'syncing' });
        store.views.forget('pending_transactions');
        in_background(store.getDoneTransactions());
      });
      if (live) pull.on('paused', settled);
      return this.follow(pull);
    };
    const settled = () => {
      store.setStatus({ transactions: 'synced' });
      in_background(store.updatePendingTransactionQty());
      in_background(store.note_full_sync());
    };
    push.on('error', () => {});
    const pushed = this.follow(push);
    if (live) {
      await Promise.all([pushed, begin_pull()]);
      return;
    }
    await pushed;
    await begin_pull();
    settled();
  }

  stop() {
    for (const replication of this.running) replication.cancel();
    this.running.clear();
  }
}

/** What leaves the device: the person's own transactions, and that they were cleared away. */
const is_transaction = ({ _id, doubt }: Document) => _id.startsWith('pending_transactions:') && !doubt;
