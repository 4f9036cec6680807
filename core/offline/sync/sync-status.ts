import { action, observable, observableRef, runInAction } from 'mobx';
import type { Connection } from '../../session/connection/connection';
import { in_background } from '../../session/requests/background';
import type { Database } from '../database';
import type { WaitingRecord } from '../saves/ask/waiting-work';

/** How far the device and the server are synchronised, for the screen that shows it. Needs an open store. */
export class SyncStatus {
  @observable accessor initialized = false;
  @observable accessor pending_transactions = 0;
  /** Undefined until they are read. */
  @observableRef accessor waiting: readonly WaitingRecord[] | undefined;

  constructor(readonly connection: Connection) {}

  private get store(): Database {
    return this.connection.db_handler!;
  }
  get offline_mode(): boolean {
    return this.connection.offline_mode;
  }
  get last_sync(): string | undefined {
    return this.store.last_sync;
  }
  /** In the user's own date format. */
  get last_sync_text(): string {
    const { last_sync } = this;
    const time = Date.parse(last_sync ?? '');
    return Number.isNaN(time) ? '-' : this.connection.locale.format_date(new Date(time), 'datetime');
  }
  get pending_transactions_qty(): number {
    return this.store.pending_transaction_qty;
  }
  get sync_status(): string {
    if (this.connection.is_sync_active) return 'Sincronizando....';
    return this.pending_transactions_qty ? 'Sincronización Pendiente' : 'Sincronizado';
  }

  async initialize(): Promise<void> {
    this.setInitialized(true);
    in_background(this.getPendingTransactions());
  }
  @action setInitialized(initialized: boolean) {
    this.initialized = initialized;
  }
  @action setPendingTransactions(count: number) {
    this.pending_transactions = count;
  }
  async get_sync_log(): Promise<string | undefined> {
    const time = await this.store.getLastSync();
    await this.store.setLastSync(time);
    return time;
  }
  async resync(): Promise<void> {
    if (this.offline_mode) return;
    await this.store.resync();
    await this.initialize();
  }
  async getPendingTransactions(): Promise<void> {
    this.setPendingTransactions(await this.store.countNewTransactions());
    const waiting = await this.store.waiting_records();
    runInAction(() => {
      this.waiting = waiting;
    });
  }
}
