import type { RecordId, StoredRow } from '../../../records/types';
import { is_object } from '../../../session/requests/answers';
import type { Database } from '../../database';
import type { Document, PendingTransaction, RecordCopy } from '../../documents';
import { delete_withdrawn } from '../deletions';
import { is_lasting, lasting_ids_in, members_with_ids } from '../lasting-ids';
import { deletion_of } from '../outbox';
import { outdated_values } from '../outdated';
import { record_in } from '../values';
import { follow_plan, follow_saves } from './follow-plan';
import { id_given, typed_values, untaken, with_args, with_ids_of_lines } from './matching';

/** A transaction that the server has carried out. Some servers keep only its id and revision. */
export type DoneTransaction = Document & Partial<Pick<PendingTransaction, 'args' | 'update_records'>>;

type SentTransaction = DoneTransaction & Pick<PendingTransaction, 'args' | 'created_at'>;

/**
 * Finds transactions that have a note but no document, because the app ended while it cleared up. Call this within
 * `exclusively`, or it also finds a save that is being stored.
 */
async function find_cleared({ pending, outbox }: Database): Promise<DoneTransaction[]> {
  const known = new Set((await outbox.documents()).map(({ _id }) => _id));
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
  const sent = await Promise.all(done.map(each => with_args(store, each)));
  // Of similar new lines, the server has created those of the earlier save first.
  sent.sort((one, other) => Date.parse(one.created_at) - Date.parse(other.created_at));
  try {
    await finish(store, sent);
  } catch {
    // A model whose records can't be read, perhaps for lack of access, must not hold up the others.
    const ends = await Promise.allSettled(apart(store, sent).map(saves => finish(store, saves)));
    for (const end of ends) if (end.status === 'rejected') throw end.reason;
  }
}

/**
 * Groups the saves by model. Saves that create rows of the same model stay together and in their order, because only that
 * tells which of two similar rows belongs to which save.
 */
function apart({ pending }: Database, sent: readonly SentTransaction[]): SentTransaction[][] {
  const models_of = ({ _id, args }: SentTransaction) => [
    args.model,
    ...Object.keys(pending.note_of(_id)?.highest ?? {}),
  ];
  let groups: SentTransaction[][] = [];
  for (const save of sent) {
    const models = models_of(save);
    const is_beside = (group: SentTransaction[]) =>
      group.some(other => models_of(other).some(model => models.includes(model)));
    const together = groups.filter(is_beside);
    // Of two groups that this save joins, the saves must be in their order again.
    const joined = new Set([...together.flat(), save]);
    groups = [...groups.filter(group => !together.includes(group)), sent.filter(each => joined.has(each))];
  }
  return groups;
}

/**
 * The server has created these records and lines. From now on, the device knows them by its ids. They may have been saved
 * or deleted under these since the server was asked.
 */
export async function take_over_ids(
  store: Database,
  transaction: string,
  pairs: readonly [number, number][],
  asked_at = store.pool.writes,
): Promise<void> {
  const { pending } = store;
  if (!pairs.length) return;
  const ids = new Map(pairs);
  const renamed = new Map<string, string>();
  for (const copy of pending.copies_of([transaction])) {
    const [model = '', id] = copy.split(':');
    if (ids.has(Number(id))) renamed.set(copy, store.get_record_id(model, ids.get(Number(id))));
  }
  const former = await store.copies([...renamed.keys()]);
  const notes = await pending.take_over(transaction, ids, renamed);
  // Copies of other records may refer to these.
  const created = new Set(renamed.values());
  const others = await store.copies(pending.copies_of(pending.own).filter(copy => !created.has(copy)));
  const refers = (copy: RecordCopy) => [...lasting_ids_in(copy)].some(id => ids.has(id));
  const copies = others.filter(refers).map(copy => members_with_ids(copy, ids) as RecordCopy);
  for (const copy of former) {
    copies.push({ ...copy, _deleted: true });
    const model = store.pool.models[copy.model_];
    const key = renamed.get(copy._id)!;
    const [stored] = await store.copies([key]);
    if (!model || (!stored && model.is_newer(key, asked_at))) continue;
    const { _rev, ...made } = {
      ...(members_with_ids(copy, ids) as RecordCopy),
      _id: key,
      id: ids.get(copy.id)!,
    };
    const later = pending.transactions_of(key).filter(each => each !== transaction);
    copies.push(
      model.compose(stored ? { id: made.id, ...typed_values(pending, made, later) } : made, stored),
    );
  }
  // In one write: if the app ends here, nothing would tell later what belongs together.
  await store.pool.write([...notes, ...copies]);
}

export async function finish(store: Database, given: readonly SentTransaction[]): Promise<void> {
  const { pending, records } = store;
  if (!given.length) return;
  const asked_at = store.pool.writes;
  const saves = given.map(({ _id }) => _id);
  const known = await store.copies(pending.copies_of(saves));
  // The totals of these records depend on the saved ones.
  const computed = await store.copies([...(await outdated_values(store, saves)).keys()]);
  const fresh = await read_again(store, given, [...known, ...computed]);

  await store.exclusively(async () => {
    // The user has switched to another company.
    if (store.records !== records) return;
    // One of these records was deleted offline meanwhile. The next attempt deletes it on the server first.
    if (given.some(({ _id }) => pending.is_withdrawn(_id))) return;
    // Rows that were saved or deleted while they were being read. The device knows better.
    const newer = new Set<string>();
    for (const [name, rows] of fresh) {
      const model = store.pool.get(name);
      for (const { id } of rows)
        if (model.is_newer(model.get_record_id(id), asked_at)) newer.add(model.get_record_id(id));
    }
    for (const { _id } of known) newer.delete(_id);
    const done: SentTransaction[] = [];
    for (const each of given) {
      const free = untaken(store, fresh);
      const record = id_given(each, free.get(each.args.model ?? '') ?? []);
      await take_over_ids(store, each._id, await with_ids_of_lines(store, each, record, free), asked_at);
      if (await is_needed(store, each)) pending.unnamed.add(each._id);
      else done.push(each);
    }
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
        waiting.delete(id);
        if (newer.has(id)) continue;
        const left = pending.transactions_of(id).filter(each => !ids.includes(each));
        // The user sees and corrects what was typed.
        const typed = copy ? typed_values(pending, copy, left) : {};
        documents.push(model.compose({ ...row, ...typed }, copy));
      }
      await model.write(documents);
    }
    // These records were made on the device, or deleted on the server. Other saves may still need their copies.
    const is_free = ({ _id }: RecordCopy) => pending.transactions_of(_id).every(each => ids.includes(each));
    const gone = copies.filter(copy => waiting.has(copy._id) && is_free(copy));
    await store.pool.write(gone.map(copy => ({ ...copy, _deleted: true })));
    // The others were cleared away before the app ended, or never stored.
    const stored = done.filter(({ _rev }) => _rev);
    await follow_saves(store, stored);
    await store.structure.bulkDocs(stored.map(deletion_of));
    await pending.clear(ids);
    await follow_plan(store);
  });
  await store.updatePendingTransactionQty();
  store.on_sent([...known, ...computed]);
}

/** If the id of a new record can't be found, the server needs its save until it has carried out those that name it. */
async function is_needed({ outbox, pending }: Database, save: SentTransaction): Promise<boolean> {
  const record = record_in(save);
  if (!record || !pending.is_unmade(record.id)) return false;
  const all = await outbox.all();
  return all.some(each => outbox.state_of(each) !== 'done' && record.id in (each.dependencies ?? {}));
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
  const read = async (name: string) =>
    fresh.set(name, await store.pool.get(name).fetch([...wanted.get(name)!]));
  await Promise.all([...wanted.keys()].map(read));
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
