import type { RecordId, RecordValues, StoredRow } from '../../records/types';
import { isRecord } from '../answers';
import type { OfflineArgs, OfflineRequest } from '../services';
import { new_uuid } from '../uuid';
import type { Database } from './database';
import { delete_withdrawn } from './deletions';
import { type Document, ids_of, type PendingTransaction, type RecordCopy, type Written } from './documents';
import type { Model } from './models';
import { is_lasting, lasting_ids_in, with_lasting_ids } from './pending';
import { correct_refused } from './refusals';
import { as_row } from './rows';
import { NotOffline } from './selectors';

/** What the server tells of one that it has carried out: its revision at least. */
export interface DoneTransaction extends Document {
  args?: OfflineArgs;
  update_records?: PendingTransaction['update_records'];
}

/** It was made here, the server has it, and nothing tells which one it is: another save would make a second one. */
const stored_since = 'This record has reached the server. Open it again from its list to change it.';

const secret = /^(authorization|x-auth-.*|cookie)$/i;

export async function register(
  store: Database,
  { type, path, args, headers = {}, doubt }: OfflineRequest,
): Promise<Written> {
  const dependencies: { [record_id: string]: string } = {};
  const made: number[] = [];
  for (const id of lasting_ids_in(args?.values)) {
    const origin = store.pending.origin_of(id);
    if (origin) dependencies[id] = origin;
    else made.push(id);
  }
  const _id = `pending_transactions:${new_uuid()}`;
  const copies = Object.values(args?.values ?? {}).map(({ id }) =>
    store.get_record_id(args!.model ?? '', id),
  );
  await store.pending.note(_id, copies, made);
  const transaction: PendingTransaction = {
    _id,
    status: 'new',
    user: store.user,
    created_at: store.pending.next_time(),
    doc_type: 'pending_transaction',
    // The server knows who synchronises. A token would lie here in the clear.
    headers: Object.fromEntries(Object.entries(headers).filter(([name]) => !secret.test(name))),
    type,
    path,
    // As the request's body would carry them.
    args: JSON.parse(JSON.stringify(args ?? {})),
    dependencies,
    ...(doubt && { doubt }),
  };
  const answer = await store.structure.put(transaction).catch(error => {
    store.pending.forget(_id);
    throw error;
  });
  store.views.forget('pending_transactions');
  await store.updatePendingTransactionQty();
  return answer;
}

/**
 * Saves records on the device. The answer is keyed by the ids that the request gave them, as the server's is, and
 * holds the lasting ones.
 */
export async function save_offline(
  store: Database,
  request: OfflineRequest,
): Promise<{ [id: string]: RecordValues }> {
  // Found before anything is written: a save that fails must not be sent later.
  const model = store.pool.get(request.args?.model);
  for (const { id } of Object.values(request.args?.values ?? {})) {
    if (is_lasting(id) && !store.pending.origin_of(id)) throw new NotOffline(stored_since);
  }
  const { values, sent_as } = with_lasting_ids(request.args?.values ?? {});
  const args = { ...request.args, values };
  const shown = await with_links(store, model, values);
  return store.exclusively(async () => {
    const corrected = await correct_refused(store, { ...request, args });
    const pending_transaction = corrected?.written ?? (await register(store, { ...request, args }));
    let saved: { [id: string]: StoredRow };
    try {
      saved = await model.save({ values: shown, pending_transaction });
    } catch (error) {
      await take_back(store, pending_transaction, corrected?.former);
      throw error;
    }
    const rows = await model.marked(Object.values(saved).map(copy => as_row(copy)));
    return Object.fromEntries(rows.map(row => [sent_as.get(String(row.id)) ?? row.id, row]));
  });
}

async function take_back(store: Database, { id, rev }: Written, former?: PendingTransaction) {
  await store.structure.put({ ...(former ?? { _id: id!, _deleted: true }), _rev: rev });
  if (!former) store.pending.forget(id!);
  store.views.forget('pending_transactions');
  await store.updatePendingTransactionQty();
}

/** A save sends the ids of linked records alone: their names come from their own copies, or from another record. */
async function with_links(store: Database, model: Model, values: { [id: string]: StoredRow }) {
  const result: { [id: string]: StoredRow } = {};
  for (const [id, record] of Object.entries(values)) {
    const links: RecordValues = {};
    for (const [name, value] of Object.entries(record)) {
      if (name === 'id' || name.endsWith('.') || `${name}.` in record) continue;
      const field = await store.fields_handler.getFieldByName(name, model.master_view);
      if (field.target_model && !Array.isArray(value))
        links[`${name}.`] = value ? await store.linked_record(field.target_model, value) : null;
    }
    result[id] = { ...record, ...links };
  }
  return result;
}

/** Copies that only these transactions have written. */
export async function free_copies(store: Database, transactions: readonly string[]): Promise<RecordCopy[]> {
  const copies = await store.copies(store.pending.copies_of(transactions));
  return copies.filter(copy => store.pending.left_of(copy).every(id => transactions.includes(id)));
}

/** Carried out by the server, and no copy waits for another one besides. */
async function find_ready(store: Database, done: readonly DoneTransaction[]) {
  const ids = done.map(({ _id }) => _id);
  const free = new Map((await free_copies(store, ids)).map(copy => [copy._id, copy]));
  const existing = new Set((await store.copies(store.pending.copies_of(ids))).map(({ _id }) => _id));
  const ready = done.filter(({ _id }) =>
    store.pending.copies_of([_id]).every(copy => free.has(copy) || !existing.has(copy)),
  );
  const named = new Set(store.pending.copies_of(ready.map(({ _id }) => _id)));
  return { ready, copies: [...free.values()].filter(({ _id }) => named.has(_id)) };
}

/** Noted, and no longer there: the app was ended before it had cleared up. A save that is being stored isn't meant. */
async function find_cleared({ pending, structure }: Database): Promise<DoneTransaction[]> {
  const known = new Set((await structure.allDocs(ids_of('pending_transactions'))).rows.map(({ id }) => id));
  return pending.own.filter(id => !known.has(id) && !pending.is_withdrawn(id)).map(_id => ({ _id }));
}

/**
 * Clears up after what the server has carried out: the copies become what it holds now. What it holds is read
 * first; while it can't be, everything stays as it is and the next synchronisation tries again.
 */
export async function finish_done(store: Database): Promise<void> {
  const rows = await store.views.query('pending_transactions/done_ids');
  const all = rows.map(({ id, value }): DoneTransaction => ({ ...(isRecord(value) && value), _id: id }));
  await delete_withdrawn(
    store,
    all.filter(({ _id }) => store.pending.is_withdrawn(_id)),
  );
  // Those of other devices are still needed there: only they know which of their copies are meant.
  const done = all.filter(({ _id }) => store.pending.has(_id) && !store.pending.is_withdrawn(_id));
  done.push(...(await store.exclusively(() => find_cleared(store))));
  const first = await find_ready(store, done);
  if (!first.ready.length) return;
  const { records } = store;
  const fresh = await read_again(store, first.ready, first.copies);

  await store.exclusively(async () => {
    // People work for another company by now.
    if (store.records !== records) return;
    // Another save may have come to a copy meanwhile.
    const { ready, copies } = await find_ready(store, first.ready);
    const waiting = new Set(copies.map(({ _id }) => _id));
    for (const [name, rows] of fresh) {
      const model = store.pool.get(name);
      const stored = await model.stored(rows.map(({ id }) => model.get_record_id(id)));
      const documents = rows.flatMap(row => {
        const copy = stored.get(model.get_record_id(row.id));
        const is_done = !!copy && waiting.delete(copy._id);
        const is_free = is_done || !copy || !store.pending.left_of(copy).length;
        return is_free ? [model.compose(row, copy && unmarked(copy))] : [];
      });
      await model.write(documents);
    }
    // Made on the device, or deleted on the server.
    for (const copy of copies) if (waiting.has(copy._id)) await store.pool.get(copy.model_).delete([copy]);
    await delete_done(store, ready, fresh);
  });
  store.on_created();
}

function unmarked({
  origin_transaction: _origin,
  related_transactions: _related,
  ...copy
}: RecordCopy): RecordCopy {
  return copy;
}

/** The records that the transactions changed, by model, as the server has them now. */
async function read_again(store: Database, done: readonly DoneTransaction[], copies: readonly RecordCopy[]) {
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
  return fresh;
}

async function delete_done(
  store: Database,
  done: readonly DoneTransaction[],
  fresh: ReadonlyMap<string, StoredRow[]>,
) {
  const created = done.flatMap(transaction => {
    const rows = fresh.get(transaction.args?.model ?? '') ?? [];
    const ids = ids_given(transaction, rows);
    return ids.length ? [store.pending.created_document(transaction._id, ids)] : [];
  });
  await store.records.bulkDocs(created);
  const left = done.filter(({ _rev }) => _rev);
  await store.structure.bulkDocs(left.map(transaction => ({ ...transaction, _deleted: true })));
  await store.pending.clear(done.map(({ _id }) => _id));
  store.views.forget('pending_transactions');
  await store.updatePendingTransactionQty();
}

/**
 * The server's ids of the records that a transaction has made. It names the records that changed; the rows of
 * their lists were made in the order in which they were sent.
 */
function ids_given(transaction: DoneTransaction, rows: readonly StoredRow[]): [number, number][] {
  const [record, ...others] = Object.values(transaction.args?.values ?? {});
  const changed = transaction.update_records?.ids ?? [];
  if (!record || others.length || changed.length !== 1) return [];
  const [id] = changed as [number];
  const pairs: [number, number][] = is_lasting(record.id) ? [[record.id, id]] : [];
  const stored = rows.find(row => row.id === id);
  for (const [name, value] of Object.entries(record)) {
    const made = Array.isArray(value)
      ? value.filter(row => isRecord(row) && is_lasting(row.id)).map(row => row.id as number)
      : [];
    const real: number[] = Array.isArray(stored?.[name]) ? stored[name] : [];
    const known = new Set(Array.isArray(value) ? value.map(row => row?.id ?? row) : []);
    const added = real.filter(row => typeof row === 'number' && !known.has(row)).sort((a, b) => a - b);
    if (made.length && made.length === added.length)
      for (const [at, row] of made.sort((a, b) => a - b).entries()) pairs.push([row, added[at]]);
  }
  return pairs;
}
