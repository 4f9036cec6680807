import { observable, runInAction } from 'mobx';
import type { RecordId, RecordValues, StoredRow } from '../../records/types';
import { in_background } from '../background';
import { screens_of } from '../in-sight';
import { ask_person } from '../questions';
import type { OfflineArgs } from '../services';
import { is_session_over } from '../session-owner';
import type { DialogNotification } from '../snacks';
import { translated } from '../translated';
import { send_anew, send_rest } from './amending';
import type { Database } from './database';
import type { RecordCopy } from './documents';
import { without_deleted } from './lines';
import { without, without_lists } from './merging';
import { deletion_of, is_refused, type LightTransaction, with_dependents } from './outbox';
import { is_lasting } from './pending';
import { picked } from './sent';
import { type Discarded, take_back_discarded } from './take-over';
import { describe, name_of, open_record, waiting_records } from './waiting-work';

/**
 * Writes that the server has refused stay on the device until the user corrects or discards them. The user is told
 * about each once in a session, with what was typed. The synchronisation screen lists them all the time.
 */
export class Refusals {
  private readonly told = new Set<string>();
  private readonly refused = observable.set<string>();
  /** Refused transactions whose record was opened to correct them. */
  private readonly in_correction = new Set<string>();
  /** The values with which a form is opened for a correction, by the copy's id. */
  private readonly to_correct = new Map<string, RecordValues>();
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

  /**
   * Whether the values of a waiting transaction are shown over the server's. Of a refused one, only rows of lists are,
   * once the user corrects it, or if their record is new. The record itself gets its refused values as edits.
   */
  shows(transaction: string, copy: string): boolean {
    const { lines = {}, copies = [] } = this.store.pending.note_of(transaction) ?? {};
    const is_new = () => copies.some(each => !lines[each] && is_lasting(Number(each.split(':')[1])));
    return !this.has(transaction) || (!!lines[copy] && (this.in_correction.has(transaction) || is_new()));
  }

  /**
   * Whether the next save of the record goes out together with this refused one, also online: the form shows its new
   * rows, and the server may refuse them after the record was saved without them.
   */
  joins(transaction: string): boolean {
    const { lines = {} } = this.store.pending.note_of(transaction) ?? {};
    return this.has(transaction) && this.in_correction.has(transaction) && Object.keys(lines).length > 0;
  }

  /** Whether forms show the refused value of a field, because only this device has the record, or has it now. */
  is_shown(model: string, id: RecordId, name: string): boolean {
    const { connection, pending } = this.store;
    if (!is_lasting(id) && !connection.offline_mode) return false;
    const refused = pending
      .transactions_of(this.store.get_record_id(model, id))
      .filter(each => this.has(each));
    return refused.some(each => pending.note_of(each)?.names?.includes(name));
  }

  /** To be called when the transaction is being sent again. */
  note_corrected(transaction: string) {
    runInAction(() => this.refused.delete(transaction));
  }

  /** To be called at the start, too: without a network, nothing else tells which transactions were refused. */
  async read(): Promise<LightTransaction[]> {
    const all = await this.store.outbox.all();
    runInAction(() => this.refused.replace(all.filter(is_refused).map(({ _id }) => _id)));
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
    if (!transaction) return;
    const intro = translated(connection.locale, 'The server refused what you saved offline.');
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

  /** Opens the record with the refused values. */
  async correct(id: string): Promise<void> {
    const { store } = this;
    const args = (await store.outbox.read(id))?.args;
    const [record] = Object.values(args?.values ?? {});
    const model = args?.model;
    if (!record || !model) return;
    const copy = store.get_record_id(model, record.id);
    const [stored] = await store.copies([copy]);
    // Online, the form shows the server's values, so keep the refused ones for it. Offline, and for a record that was
    // never created, the form shows the device's copy, which contains them.
    if (!is_lasting(record.id) && !store.connection.offline_mode) {
      const own = without_lists(record);
      this.to_correct.set(copy, picked({ ...stored, ...own } as RecordCopy, Object.keys(own)));
    }
    this.in_correction.add(id);
    open_record(store, model, record.id);
  }
  /** Gives the refused values to a record that is being opened for a correction, once. */
  take_typed(model: string, id: number): RecordValues | undefined {
    const copy = this.store.get_record_id(model, id);
    const typed = this.to_correct.get(copy);
    this.to_correct.delete(copy);
    return typed;
  }

  /** An accepted save corrects earlier refusals of the same fields. Call this within `exclusively`. */
  async note_saved(copy: string, saved: StoredRow): Promise<void> {
    const refused = this.store.pending.transactions_of(copy).filter(id => this.has(id));
    for (const id of refused) await this.drop_fields(id, [saved]);
  }

  /** Like `note_saved`, for saves that were made offline after the refused one. Returns the refused transactions. */
  async drop_corrected(): Promise<Set<string>> {
    const { store } = this;
    const all = await store.outbox.all();
    const refused = all.filter(each => is_refused(each) && store.pending.has(each._id));
    for (const each of refused)
      await store.exclusively(async () => this.drop_fields(each._id, await this.saved_since(each)));
    return new Set(refused.map(({ _id }) => _id));
  }

  /** What later saves of the same record have sent, unless the server has refused them. */
  private async saved_since({ _id, created_at }: LightTransaction): Promise<StoredRow[]> {
    const { store } = this;
    const of_record = store.pending.transactions_of(store.pending.copies_of([_id])[0]);
    const later = (await store.outbox.all()).filter(
      each =>
        of_record.includes(each._id) &&
        !is_refused(each) &&
        Date.parse(each.created_at) > Date.parse(created_at),
    );
    return later.flatMap(({ args }) => Object.values(args.values ?? {}));
  }

  /** Removes the fields of these saves from a refused transaction, and sends the rest again, if any. */
  private async drop_fields(id: string, saves: readonly StoredRow[]): Promise<void> {
    const { store } = this;
    const transaction = saves.length ? await store.outbox.read(id) : undefined;
    const [record] = Object.values(transaction?.args.values ?? {});
    // A corrected transaction is being sent again. If its record was never created, later saves wait for it.
    if (!transaction || !record || !is_refused(transaction) || is_lasting(record.id)) return;
    const left = saves.reduce(without, record);
    if (JSON.stringify(left) === JSON.stringify(record)) return;
    await send_rest(store, transaction, left);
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
