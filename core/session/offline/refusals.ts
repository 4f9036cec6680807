import { observable, runInAction } from 'mobx';
import type { RecordValues, StoredRow } from '../../records/types';
import { is_object } from '../answers';
import { screens_of } from '../in-sight';
import { ask_person } from '../questions';
import type { OfflineRequest } from '../services';
import { is_session_over } from '../session-owner';
import { translated } from '../translated';
import type { Database } from './database';
import {
  documents_of,
  type PendingTransaction,
  type RecordCopy,
  read_document,
  type Written,
} from './documents';
import { is_lasting, lasting_ids_in } from './pending';
import { picked, read_transactions } from './sent';
import { type Discarded, take_back_discarded } from './take-over';
import { describe, open_record } from './waiting-work';

const is_refused = ({ status, error }: PendingTransaction) =>
  status !== 'done' && !!error && typeof error === 'string';

/**
 * Writes that the server has refused stay on the device until the user corrects or discards them. The user is told
 * about each once in a session, with what was typed. The synchronisation screen lists them all the time.
 */
export class Refusals {
  private readonly told = new Set<string>();
  private readonly refused = observable.set<string>();
  /** The values with which a form is opened for a correction, by the copy's id. */
  private readonly to_correct = new Map<string, RecordValues>();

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

  /** To be called when the transaction is being sent again. */
  note_corrected(transaction: string) {
    runInAction(() => this.refused.delete(transaction));
  }

  async tell(): Promise<void> {
    const { store } = this;
    const known = await this.drop_corrected();
    const all = await read_transactions(store);
    const refused = all.filter(is_refused);
    runInAction(() => this.refused.replace(refused.map(({ _id }) => _id)));
    const on_their_way = all.filter(each => each.status !== 'done' && !is_refused(each));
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
      this.told.add(refusal);
      await this.ask_about(transaction);
    }
  }

  async ask_about(transaction: PendingTransaction): Promise<void> {
    const { store } = this;
    const { connection } = store;
    const intro = translated(connection.locale, 'The server refused what you saved offline.');
    const message = `${intro}\n\n${await describe(store, transaction)}`;
    const correct = ['Correct', 'primary', () => this.correct(transaction._id)] as const;
    const others = [
      ['Keep', 'transparent_border'],
      ['Discard', 'warning_border', () => this.give_up([transaction._id])],
    ] as const;
    const choices = store.pending.has(transaction._id) ? [correct, ...others] : others;
    ask_person(connection, message, choices, { once: true });
  }

  /** Opens the record with the refused values. */
  async correct(id: string): Promise<void> {
    const { store } = this;
    const transaction = await read_document<PendingTransaction>(store.structure, id);
    const [record] = Object.values(transaction.args?.values ?? {});
    const model = transaction.args?.model;
    if (!record || !model) return;
    const copy = store.get_record_id(model, record.id);
    const [stored] = await store.copies([copy]);
    // Online, the form shows the server's values, so keep the refused ones for it. Offline, and for a record that was
    // never created, the form shows the device's copy, which contains them.
    if (!is_lasting(record.id) && !store.connection.offline_mode) {
      const typed = { ...stored, ...record } as RecordCopy;
      this.to_correct.set(copy, picked(typed, Object.keys(record)));
    }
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
  async note_saved(copy: string, names: readonly string[]): Promise<void> {
    const refused = this.store.pending.transactions_of(copy).filter(id => this.has(id));
    for (const id of refused) await this.drop_fields(id, names);
  }

  /** Like `note_saved`, for saves that were made offline after the refused one. Returns the refused transactions. */
  async drop_corrected(): Promise<Set<string>> {
    const { store } = this;
    const all = await read_transactions(store);
    const refused = all.filter(each => is_refused(each) && store.pending.has(each._id));
    for (const each of refused)
      await store.exclusively(async () => this.drop_fields(each._id, await this.saved_since(each)));
    return new Set(refused.map(({ _id }) => _id));
  }

  /** The fields of the same record in later saves that the server has not refused. */
  private async saved_since({ _id, created_at }: PendingTransaction): Promise<string[]> {
    const { store } = this;
    const of_record = store.pending.transactions_of(store.pending.copies_of([_id])[0]);
    const later = (await read_transactions(store)).filter(
      each =>
        of_record.includes(each._id) &&
        !is_refused(each) &&
        Date.parse(each.created_at) > Date.parse(created_at),
    );
    return later.flatMap(({ args }) => Object.values(args.values ?? {}).flatMap(Object.keys));
  }

  /** Removes fields from a refused transaction, and sends the rest again, if any. */
  private async drop_fields(id: string, names: readonly string[]): Promise<void> {
    const { store } = this;
    const transaction = (await read_transactions(store)).find(({ _id }) => _id === id);
    const [[key, record] = []] = Object.entries(transaction?.args.values ?? {});
    // A corrected transaction is being sent again. If its record was never created, later saves wait for it.
    if (!transaction || !key || !record || !is_refused(transaction) || is_lasting(record.id)) return;
    const left = Object.entries(record).filter(([name]) => name === 'id' || !names.includes(name));
    if (left.length === Object.keys(record).length) return;
    const { error: _, ...others } = transaction;
    const { created_at } = others;
    await store.pending.note(id, { copies: [], made: [], names: left.map(([name]) => name), created_at });
    await store.structure.put({
      ...others,
      status: 'new',
      args: { ...transaction.args, values: { [key]: Object.fromEntries(left) as StoredRow } },
      ...(left.length <= 1 && { _deleted: true }),
    });
    this.note_corrected(id);
    store.views.forget('pending_transactions');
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
      const all = await documents_of<PendingTransaction>(store.structure, 'pending_transactions');
      // A transaction that was corrected meanwhile is being sent again, and stays.
      const gone = new Set(all.filter(is_refused).flatMap(({ _id }) => (given.includes(_id) ? _id : [])));
      for (let size = -1; size < gone.size; ) {
        size = gone.size;
        for (const { _id, dependencies } of all)
          if (Object.values(dependencies ?? {}).some(origin => gone.has(origin))) gone.add(_id);
      }
      const ids = [...gone];
      await store.structure.bulkDocs(
        all.filter(({ _id }) => gone.has(_id)).map(document => ({ ...document, _deleted: true })),
      );
      const copies = await store.copies(store.pending.copies_of(ids));
      const left = copies.map(copy => {
        const never_made = is_lasting(copy.id) && gone.has(copy.origin_transaction ?? '');
        if (never_made) return { ...copy, _deleted: true as const };
        return { ...copy, related_transactions: copy.related_transactions?.filter(id => !gone.has(id)) };
      });
      await store.pool.write_copies(left);
      await store.pending.clear(ids);
      store.views.forget('pending_transactions');
      const sent = all
        .filter(({ _id }) => gone.has(_id))
        .flatMap(({ args }) => Object.values(args?.values ?? {}));
      // A created record may still have its lasting id here. It is updated when the server's record is read.
      const shown = copies.filter(copy => !is_lasting(copy.id) || gone.has(copy.origin_transaction ?? ''));
      return shown.map(({ model_, id }): Discarded => {
        const values = Object.assign({}, ...sent.filter(record => record.id === id));
        return { model: model_, id, values };
      });
    });
    await store.updatePendingTransactionQty();
    for (const discarded of changed) await this.take_back(discarded);
    // Transactions that are done may have waited for the discarded ones.
    await store.getDoneTransactions();
  }
}

/** Later values replace earlier ones. The rows of a list are merged, because each save carries only their changes. */
function joined(earlier: unknown, later: unknown): unknown {
  if (!Array.isArray(earlier) || !Array.isArray(later)) return later;
  return later.map(row => {
    const former = is_object(row) && earlier.find(each => is_object(each) && each.id === row.id);
    return former ? { ...former, ...row } : row;
  });
}

function joined_records(all: readonly RecordValues[]): RecordValues {
  const result: RecordValues = {};
  for (const record of all)
    for (const [name, value] of Object.entries(record)) result[name] = joined(result[name], value);
  return result;
}

/**
 * Merges a save into an earlier save of the same record that was refused. By itself it would lack the refused values,
 * or wait for ever for a record that is never created. Undefined when there is nothing to correct.
 */
export async function correct_refused(
  store: Database,
  { args, path, type }: OfflineRequest,
): Promise<{ written: Written; former: PendingTransaction } | undefined> {
  const [record, ...others] = Object.values(args?.values ?? {});
  if (!record || others.length) return undefined;
  // Online, the user sees and corrects the values of the server.
  if (!store.connection.offline_mode && !is_lasting(record.id)) return undefined;
  const copy = store.get_record_id(args?.model ?? '', record.id);
  const names = store.pending.transactions_of(copy);
  const all = (await read_transactions(store))
    .filter(({ _id }) => names.includes(_id))
    .sort((one, other) => Date.parse(one.created_at) - Date.parse(other.created_at));
  const former = all.find(each => is_refused(each) && each.type === type && each.path === path);
  if (!former) return undefined;

  const sent = (transaction: PendingTransaction): RecordValues => transaction.args.values?.[record.id] ?? {};
  // Later saves of a record that was never created wait for the refused one. They must not bring older values back.
  const waiting = all.filter(each => each !== former && each.status !== 'done');
  // Fields that a later save has brought to the server are left out, because they may have been changed there again.
  const last = new Map(all.flatMap(each => Object.keys(sent(each)).map(name => [name, each] as const)));
  const latest = joined_records([...all.map(sent), record]);
  const values = Object.fromEntries(
    Object.entries(latest).filter(([name]) => name in record || last.get(name)?.status !== 'done'),
  );
  const { error: _error, ...kept } = former;
  const made: number[] = [];
  const dependencies = { ...former.dependencies };
  for (const id of lasting_ids_in(values)) {
    const origin = store.pending.origin_of(id);
    if (!origin) made.push(id);
    else if (!names.includes(origin)) dependencies[id] = origin;
  }
  // These must reach the server before the transaction that they wait for, because that one starts them.
  for (const each of waiting) {
    const own = Object.keys(sent(each)).map(name => [name, latest[name]]);
    const changed = { ...each.args.values, [record.id]: Object.fromEntries(own) };
    const { error: _, ...rest } = each;
    if (!is_lasting(record.id) && !is_refused(each)) continue;
    await store.structure.put({ ...rest, status: 'new', args: { ...each.args, values: changed } });
    store.refusals.note_corrected(each._id);
  }
  const created_at = store.pending.next_time();
  await store.pending.note(former._id, { copies: [], made, names: Object.keys(values), created_at });
  const written = await store.structure.put({
    ...kept,
    status: 'new',
    created_at,
    args: JSON.parse(
      JSON.stringify({ ...former.args, ...args, values: { ...former.args.values, [record.id]: values } }),
    ),
    dependencies,
  });
  store.refusals.note_corrected(former._id);
  store.views.forget('pending_transactions');
  await store.updatePendingTransactionQty();
  return { written, former };
}
