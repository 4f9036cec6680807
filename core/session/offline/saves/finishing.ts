import type { RecordId, StoredRow } from '../../../records/types';
import { is_object } from '../../requests/answers';
import type { OfflineArgs } from '../../services';
import type { Model } from '../copies/models';
import type { Database } from '../database';
import type { Document, PendingTransaction, RecordCopy } from '../documents';
import { delete_withdrawn } from './deletions';
import { next_saves } from './one-by-one';
import { deletion_of } from './outbox';
import { is_lasting, members_with_ids } from './pending';
import { id_given, typed_values, with_args, with_ids_of_lines } from './sent';

/** A transaction that the server has carried out. Some servers keep only its id and revision. */
export interface DoneTransaction extends Document {
  args?: OfflineArgs;
  update_records?: PendingTransaction['update_records'];
}

type SentTransaction = DoneTransaction & Pick<PendingTransaction, 'args'>;

/**
 * Finds transactions that have a note but no document, because the app ended while it cleared up. Call this within
 * `exclusively`, or it also finds a save that is being stored.
 */
async function find_cleared({ pending, outbox }: Database): Promise<DoneTransaction[]> {
  const known = new Set((await outbox.all()).map(({ _id }) => _id));
  return pending.own.filter(id => !known.has(id) && !pending.is_withdrawn(id)).map(_id => ({ _id }));
}

/**
 * Clears up after the transactions that the server has carried out, and updates their copies. The records are read
 * from the server first. If that fails, everything stays as it is until the next synchronisation.
 */
export async function finish_done(store: Database): Promise<void> {
  const rows = await store.views.query('pending_transactions/done_ids');
  const all = rows.map(({ id, value }): DoneTransaction => ({ ...(is_object(value) && value), _id: id }));
  await delete_withdrawn(
    store,
    all.filter(({ _id }) => store.pending.is_withdrawn(_id)),
  );
  // Transactions of other devices stay, because only those devices know which copies they have changed.
  const done = all.filter(({ _id }) => store.pending.has(_id) && !store.pending.is_withdrawn(_id));
  done.push(...(await store.exclusively(() => find_cleared(store))));
  // Without the menu, no model seems to have copies, and all of these would be deleted.
  if (done.length && !store.connection.routes_loaded) throw new Error('The menu has not been read');
  const ids = all.map(({ _id }) => _id);
  const send_next = (is_known: boolean) =>
    store.exclusively(async () => store.structure.bulkDocs(await next_saves(store, ids, is_known)));
  // On a slow line, reading the records takes a while.
  await send_next(true);
  const sent = await Promise.all(done.map(each => with_args(store, each)));
  // A model whose records can't be read, perhaps for lack of access, must not hold up the others.
  const models = [...new Set(sent.map(({ args }) => args.model))];
  const sent_of = (model?: string) => sent.filter(({ args }) => args.model === model);
  const ends = await Promise.allSettled(models.map(model => finish(store, sent_of(model))));
  // Whatever became of the others, the next saves of their records must go on, also those for other companies.
  await send_next(false);
  for (const end of ends) if (end.status === 'rejected') throw end.reason;
}

/**
 * The server has the record that `origin` creates, so its copy and the notes of the `later` transactions take over the
 * server's id.
 */
export async function go_on_there(
  store: Database,
  model: Model,
  origin: string,
  [made, id]: readonly [number, number],
  later: readonly string[],
): Promise<void> {
  const { pending } = store;
  const ids = new Map([[made, id]]);
  const [former, copy] = [made, id].map(each => model.get_record_id(each)) as [string, string];
  const renamed = pending.rename(former, copy);
  const notes = await store.copies([...renamed.keys()]);
  await store.records.bulkDocs([
    pending.created_document(origin, [[made, id]]),
    ...notes.map(note => ({ ...note, ...renamed.get(note._id) })),
  ]);
  const stored = await model.stored([former, copy]);
  const typed = stored.get(former);
  const transactions = pending.transactions_of(copy);
  // The rows of its lists, and other records that name it.
  const others = await store.copies(pending.copies_of([origin, ...later]).filter(each => each !== copy));
  const copies = others.map(each => members_with_ids(each, ids) as RecordCopy);
  if (typed) copies.push({ ...typed, _deleted: true });
  if (typed && transactions.length) {
    const { origin_transaction: _, _rev, ...values } = typed;
    copies.push({
      ...model.compose({ ...values, id }, stored.get(copy)),
      related_transactions: transactions,
    });
  }
  await store.pool.write(copies);
}

async function finish(store: Database, given: readonly SentTransaction[]): Promise<void> {
  const { pending, records } = store;
  if (!given.length) return;
  const asked_at = store.pool.writes;
  const known = await store.copies(pending.copies_of(given.map(({ _id }) => _id)));
  const fresh = await read_again(store, given, known);

  await store.exclusively(async () => {
    // The user has switched to another company.
    if (store.records !== records) return;
    // One of these records was deleted offline meanwhile. The next attempt deletes it on the server first.
    if (given.some(({ _id }) => pending.is_withdrawn(_id))) return;
    const done = await go_on_with_created(store, given, fresh);
    const ids = done.map(({ _id }) => _id);
    // Saves may have changed a copy meanwhile.
    const copies = await store.copies(pending.copies_of(ids));
    const waiting = new Set(copies.map(({ _id }) => _id));
    for (const [name, rows] of fresh) {
      const model = store.pool.get(name);
      const stored = await model.stored(rows.map(({ id }) => model.get_record_id(id)));
      const documents: RecordCopy[] = [];
      for (const row of rows) {
        const id = model.get_record_id(row.id);
        const copy = stored.get(id);
        const is_done = waiting.delete(id);
        // The record was saved or deleted while it was being read, so the device knows better.
        if (!is_done && model.is_newer(id, asked_at)) continue;
        const left = pending.transactions_of(id).filter(each => !ids.includes(each));
        // The user sees and corrects what was typed.
        const typed = copy ? typed_values(pending, copy, left) : {};
        documents.push({
          ...model.compose({ ...row, ...typed }, copy),
          origin_transaction: undefined,
          related_transactions: left.length ? left : undefined,
        });
      }
      await model.write(documents);
    }
    // These records were made on the device, or deleted on the server. Other saves may still need their copies.
    const is_free = ({ _id }: RecordCopy) => pending.transactions_of(_id).every(each => ids.includes(each));
    const gone = copies.filter(copy => waiting.has(copy._id) && is_free(copy));
    await store.pool.write(gone.map(copy => ({ ...copy, _deleted: true })));
    await delete_done(store, done, fresh, copies);
  });
  store.on_sent(known);
}

/**
 * The later saves of new records go on with the server's ids. Returns the transactions to clear away: if the id can't be
 * found, the server needs the first save until it has carried out the next one, which names it in its `dependencies`.
 */
async function go_on_with_created(
  store: Database,
  done: readonly SentTransaction[],
  fresh: ReadonlyMap<string, StoredRow[]>,
): Promise<SentTransaction[]> {
  const { outbox, pending } = store;
  const given = new Map(done.flatMap(each => id_given(each, fresh.get(each.args.model ?? '') ?? [])));
  const held = new Set((await outbox.all()).flatMap(({ _id, awaits }) => (awaits ? _id : [])));
  const ready: SentTransaction[] = [];
  for (const each of done) {
    const model = store.pool.models[each.args.model ?? ''];
    const [made] = Object.values(each.args.values ?? {}).flatMap(({ id }) => (is_lasting(id) ? id : []));
    const copy = store.get_record_id(each.args.model ?? '', made);
    const later = pending.transactions_of(copy).filter(id => !done.some(({ _id }) => _id === id));
    const id = given.get(made!);
    if (later.length) {
      if (!model || !id || !later.every(each => held.has(each))) continue;
      await go_on_there(store, model, each._id, [made!, id], later);
    }
    ready.push(each);
  }
  return ready;
}

/** The records that the transactions changed, by model, as the server has them now. */
async function read_again(store: Database, done: readonly SentTransaction[], copies: readonly RecordCopy[]) {
  const wanted = new Map<string, Set<RecordId>>();
  const want = (name: string | undefined, ids: readonly RecordId[]) => {
    if (!name || !(name in store.pool.models)) return;
    wanted.set(name, new Set([...(wanted.get(name) ?? []), ...ids]));
  };
  for (const { update_records: updated } of done) {
    if (updated) want(store.model_of_route(updated.view), updated.ids ?? []);
  }
  for (const { model_, id } of copies) if (!is_lasting(id)) want(model_, [id]);
  const fresh = new Map<string, StoredRow[]>();
  for (const [name, ids] of wanted) fresh.set(name, await store.pool.get(name).fetch([...ids]));
  // The server doesn't say which rows of lists it has created, and perhaps not which records. They are among its newest.
  // The device may have loaded them with their list since, so the search starts at the id noted before.
  const highest = new Map<string, number>();
  for (const { _id, args, update_records } of done) {
    const note = store.pending.note_of(_id);
    const is_unnamed =
      !update_records?.ids?.length && Object.values(args.values ?? {}).some(({ id }) => is_lasting(id));
    const known = { ...(is_unnamed && { [args.model ?? '']: Number.POSITIVE_INFINITY }), ...note?.highest };
    for (const [name, id] of Object.entries(known))
      if (name !== args.model || is_unnamed) highest.set(name, Math.min(id, highest.get(name) ?? id));
  }
  for (const [name, id] of highest) {
    const model = store.pool.models[name];
    if (!model) continue;
    const rows = await model.fetch_newer(Number.isFinite(id) ? id : await model.newest());
    fresh.set(name, [...(fresh.get(name) ?? []), ...rows]);
  }
  return fresh;
}

async function delete_done(
  store: Database,
  done: readonly SentTransaction[],
  fresh: ReadonlyMap<string, StoredRow[]>,
  copies: readonly RecordCopy[],
) {
  const created: Document[] = [];
  for (const transaction of done) {
    const { _id, args } = transaction;
    const given = id_given(transaction, fresh.get(args.model ?? '') ?? []);
    const ids = with_ids_of_lines(given, store.pending.note_of(_id) ?? {}, copies, fresh);
    if (ids.length) created.push(store.pending.created_document(_id, ids));
  }
  const known = new Map((await store.copies(created.map(({ _id }) => _id))).map(each => [each._id, each]));
  await store.records.bulkDocs(created.map(each => ({ ...known.get(each._id), ...each })));
  await store.structure.bulkDocs(done.filter(({ _rev }) => _rev).map(deletion_of));
  await store.pending.clear(done.map(({ _id }) => _id));
  await store.updatePendingTransactionQty();
}
