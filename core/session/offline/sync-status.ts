import { action, observable } from 'mobx';
import { in_background } from '../background';
import type { Connection } from '../connection/connection';
import type { Database } from './database';

/** How far the device and the server are in step, for the screen that shows it. It needs an open store. */
export class SyncStatus {
  @observable accessor initialized = false;
  @observable accessor pending_transactions = 0;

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
  }
}
