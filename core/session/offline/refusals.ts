import { observable, runInAction } from 'mobx';
import type { RecordId, StoredRow } from '../../records/types';
import { in_background } from '../background';
import type { SentRecords } from '../connection/requests';
import { screens_of } from '../in-sight';
import { ask_person } from '../questions';
import type { OfflineArgs } from '../services';
import { is_session_over } from '../session-owner';
import type { DialogNotification } from '../snacks';
import { translated } from '../translated';
import { send_anew, send_rest } from './amending';
import type { Database } from './database';
import { without_deleted } from './lines';
import { without, without_lists } from './merging';
import { deletion_of, is_refused, type LightTransaction, with_dependents } from './outbox';
import { is_lasting } from './pending';
import { type Discarded, take_back_discarded } from './take-over';
import { describe, name_of, open_record, waiting_records } from './waiting-work';

const refused_offline = 'The server refused what you saved offline.';

/**
 * Writes that the server has refused stay on the device until the user corrects or discards them. The user is told
 * about each once in a session, with what was typed. The synchronisation screen lists them all the time.
 */
export class Refusals {
  private readonly told = new Set<string>();
  /** The server's words, by transaction. */
  private readonly refused = observable.map<string, string>();
  /**
   * The last question about a refusal. The next one waits until it is answered. After "Correct", it waits for the next
   * synchronisation, or it would cover the form.
   */
  private question?: DialogNotification;

  constructor(private readonly store: Database) {}

  /** Tells the user again about everything that is still refused. */
  repeat() {
    this.told.clear();
  }
  get count(): number {
    return this.refused.size;
  }
  has(transaction: string): boolean {
    return this.refused.has(transaction);
  }

  private of_record(model: string, id: RecordId): string[] {
    const { store } = this;
    if (!this.count) return [];
    return store.pending.transactions_of(store.get_record_id(model, id)).filter(each => this.has(each));
  }
  /** Why the server has refused changes of a record. */
  words_about(model: string, id: RecordId): string | undefined {
    return this.refused.get(this.of_record(model, id).at(-1) ?? '');
  }
  /** Why work on the values of these records must wait. */
  reason_to_wait({ model, ids }: SentRecords): string | undefined {
    const words = ids.map(id => this.words_about(model, id)).find(Boolean);
    return words && `${translated(this.store.connection.locale, refused_offline)} ${words}`;
  }
  /** Whether the value of a field was refused. Forms show it over the server's, so that the user can correct it. */
  has_value(model: string, id: RecordId, name: string): boolean {
    return this.of_record(model, id).some(each => this.store.pending.note_of(each)?.names?.includes(name));
  }

  /** To be called when the transaction is being sent again. */
  note_corrected(transaction: string) {
    runInAction(() => this.refused.delete(transaction));
  }

  /** To be called at the start, too: without a network, nothing else tells which transactions were refused. */
  async read(): Promise<LightTransaction[]> {
    const all = await this.store.outbox.all();
    const refused = all.filter(is_refused).map(({ _id, error }) => [_id, String(error)] as const);
    runInAction(() => this.refused.replace(refused));
    return all;
  }

  async tell(): Promise<void> {
    const { store } = this;
    const known = await this.drop_corrected();
    const all = await this.read();
    const refused = all.filter(is_refused);
    const held_up = with_dependents(
      all,
      refused.map(({ _id }) => _id),
    );
    const on_their_way = all.filter(({ _id, status }) => status !== 'done' && !held_up.has(_id));
    const waiting = new Set(store.pending.copies_of(on_their_way.map(({ _id }) => _id)));
    for (const transaction of refused) {
      const { _id, created_at } = transaction;
      // The user corrects refused changes of other devices and other companies there.
      if (!store.pending.has(_id)) continue;
      // This refusal has just arrived, so it may still hold values that a later save has corrected. The next call tells it.
      if (!known.has(_id)) continue;
      // A later save may correct this one. But if the record was never created, its later saves wait for this one.
      const is_made = Object.values(transaction.args.values ?? {}).every(({ id }) => !is_lasting(id));
      if (is_made && store.pending.copies_of([_id]).some(copy => waiting.has(copy))) continue;
      const refusal = `${_id} ${created_at} ${transaction.error}`;
      if (this.told.has(refusal)) continue;
      // The server may refuse the rest with the same words, so this refusal doesn't count as told.
      if (await this.drop_deleted_rows(_id)) continue;
      if (this.question?.is_open) continue;
      this.told.add(refusal);
      await this.ask_about(_id);
    }
  }

  /** A colleague may have deleted rows that the save names. Sends it again without them. */
  private async drop_deleted_rows(id: string): Promise<boolean> {
    const { store } = this;
    const args = (await store.outbox.read(id))?.args;
    const [[key, record] = []] = Object.entries(args?.values ?? {});
    const gone: string[] = [];
    const left =
      record && (await without_deleted(store, args?.model ?? '', record, gone).catch(() => undefined));
    if (!left || !gone.length) return false;
    const copies = await store.copies(gone);
    await store.exclusively(async () => {
      const refused = await store.outbox.read(id);
      if (!refused?.error) return;
      const values = { ...args!.values, [key!]: left };
      await send_anew(store, { ...refused, args: { ...args, values } });
      await store.pool.write(copies.map(copy => ({ ...copy, _deleted: true })));
    });
    const { locale, notifications } = store.connection;
    const names = copies.map(copy => name_of(store, copy.model_, copy)).join(', ');
    const message = translated(locale, 'Deleted meanwhile, and taken off the list: {names}', { names });
    notifications.addSnack({ message, level: 'warning' });
    return true;
  }

  async ask_about(id: string): Promise<void> {
    const { store } = this;
    const { connection } = store;
    const transaction = await store.outbox.read(id);
    // The user may have corrected it a moment ago.
    if (!transaction || !is_refused(transaction)) return;
    const intro = translated(connection.locale, refused_offline);
    const lost = await this.lost_with(id);
    const message = `${intro}\n\n${await describe(store, transaction)}${lost}`;
    const correct = ['Correct', 'primary', () => this.correct(id)] as const;
    const keep = () => {
      this.question = undefined;
      in_background(store.getDoneTransactions());
    };
    const discard = async () => {
      this.question = undefined;
      const is_told = (await this.lost_with(id)) === lost;
      await (is_told ? this.give_up([id]) : this.ask_about(id));
    };
    const others = [
      ['Keep', 'transparent_border', keep],
      ['Discard', 'warning_border', discard],
    ] as const;
    const choices = store.pending.has(id) ? [correct, ...others] : others;
    this.question = ask_person(connection, message, choices, { once: true });
  }

  /** Names the other records whose changes are discarded with a transaction, because they build on it. */
  private async lost_with(id: string): Promise<string> {
    const { store } = this;
    const all = await store.outbox.all();
    const gone = with_dependents(all, [id]);
    const key_of = ({ model = '', values = {} }: OfflineArgs) =>
      store.get_record_id(model, Object.values(values)[0]?.id);
    const keys = new Set(all.flatMap(each => (gone.has(each._id) ? key_of(each.args) : [])));
    for (const { _id, args } of all) if (_id === id) keys.delete(key_of(args));
    const names = (await waiting_records(store)).flatMap(({ key, kind, name }) =>
      keys.has(key) ? `${kind}: ${name}` : [],
    );
    const text = '"Discard" also discards what builds on it: {names}';
    return names.length
      ? `\n\n${translated(store.connection.locale, text, { names: names.join(', ') })}`
      : '';
  }

  /** Opens the record, which shows the refused values. */
  async correct(id: string): Promise<void> {
    const { store } = this;
    const { model, values = {} } = (await store.outbox.read(id))?.args ?? {};
    const [record] = Object.values(values);
    if (record && model) open_record(store, model, record.id);
  }

  /**
   * Later saves correct earlier refusals of the same fields. The server may also take the rest after them, so it is sent
   * again. Returns the refused transactions.
   */
  async drop_corrected(): Promise<Set<string>> {
    const { store } = this;
    const all = await store.outbox.all();
    const refused = all
      .filter(each => is_refused(each) && store.pending.has(each._id))
      .sort((one, other) => Date.parse(one.created_at) - Date.parse(other.created_at));
    for (const { _id, created_at } of refused) {
      const of_record = store.pending.transactions_of(store.pending.copies_of([_id])[0]);
      const later = all.filter(
        each =>
          of_record.includes(each._id) &&
          !is_refused(each) &&
          Date.parse(each.created_at) > Date.parse(created_at),
      );
      const saves = later.flatMap(({ args }) => Object.values(args.values ?? {}));
      if (saves.length) await store.exclusively(() => this.send_after(_id, saves));
    }
    return new Set(refused.map(({ _id }) => _id));
  }

  /** Sends a refused transaction again, after these saves and without their fields. */
  private async send_after(id: string, saves: readonly StoredRow[]): Promise<void> {
    const { store } = this;
    const transaction = await store.outbox.read(id);
    const [record] = Object.values(transaction?.args.values ?? {});
    // A corrected transaction is being sent again. If its record was never created, later saves wait for it.
    if (!transaction || !record || !is_refused(transaction) || is_lasting(record.id)) return;
    const left = saves.reduce(without, record);
    // The server doesn't take this one because of a change to other rows.
    const has_own = saves.some(save => Object.keys(without_lists(save)).length > 1);
    if (!has_own && JSON.stringify(left) === JSON.stringify(record)) return;
    await send_rest(store, { ...transaction, created_at: store.pending.next_time() }, left);
  }

  /** Updates the screens after a change was discarded, and tries again later if the server can't be reached. */
  private async take_back(discarded: Discarded): Promise<void> {
    const { store } = this;
    const { connection } = store;
    const { model, id } = discarded;
    try {
      if (!is_lasting(id) && model in store.pool.models) {
        if (connection.offline_mode) throw new Error('Only the server knows the record as it was');
        await store.pool.get(model).refresh([id]);
      }
      await take_back_discarded(screens_of(connection.main_screen_group), discarded);
    } catch {
      connection.recovery.read_later({
        wanted: () => !is_session_over(store),
        read: () => this.take_back(discarded),
      });
    }
  }

  /** Discards refused transactions, all that depend on them, and records that were never created. */
  async give_up(given: readonly string[]): Promise<void> {
    const { store } = this;
    const changed = await store.exclusively(async () => {
      const all = await store.outbox.all();
      // A transaction that was corrected meanwhile is being sent again, and stays.
      const refused = all.filter(is_refused).flatMap(({ _id }) => (given.includes(_id) ? _id : []));
      const gone = with_dependents(all, refused);
      const ids = [...gone];
      const sent = await store.outbox.read_all(ids);
      await store.structure.bulkDocs(sent.map(deletion_of));
      const copies = await store.copies(store.pending.copies_of(ids));
      const left = copies.map(copy => {
        const never_made = is_lasting(copy.id) && gone.has(copy.origin_transaction ?? '');
        if (never_made) return { ...copy, _deleted: true as const };
        return { ...copy, related_transactions: copy.related_transactions?.filter(id => !gone.has(id)) };
      });
      await store.pool.write(left);
      await store.pending.clear(ids);
      // A created record may still have its lasting id here. It is updated when the server's record is read.
      const shown = copies.filter(copy => !is_lasting(copy.id) || gone.has(copy.origin_transaction ?? ''));
      return shown.map(({ model_, id }): Discarded => {
        const of_record = sent.filter(({ args }) => args?.model === model_);
        return {
          model: model_,
          id,
          values: Object.assign({}, ...of_record.map(({ args }) => args.values?.[id])),
        };
      });
    });
    await store.updatePendingTransactionQty();
    for (const discarded of changed) await this.take_back(discarded);
    // Transactions that are done may have waited for the discarded ones.
    await store.getDoneTransactions();
  }
}
