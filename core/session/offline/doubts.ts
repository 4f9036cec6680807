import type { RecordValues, StoredRow } from '../../records/types';
import { Failure } from '../failures';
import { ask_about_twin } from '../questions';
import { ask, is_text, list_of } from '../reading';
import { is_session_over } from '../session-owner';
import type { Database } from './database';
import { is_row, type RecordCopy } from './documents';
import { deletion_of, type LightTransaction } from './outbox';
import { is_lasting, members_with_ids } from './pending';
import { nearly_same, with_ids_of_lines } from './sent';

/**
 * A new record whose first save got no answer may be on the server. It waits on the device until the server was
 * searched for it. If a similar record was found, the user says whether it is the same.
 */
export async function settle_doubts(store: Database, asked: Set<string>): Promise<void> {
  for (const transaction of await store.outbox.all()) {
    const { _id, doubt, args } = transaction;
    if (!doubt || asked.has(_id) || !store.pending.has(_id)) continue;
    const model = store.pool.models[args.model ?? ''];
    // The user has no such records offline now. This one waits until they do.
    if (!model) continue;
    if (!doubt.length) {
      await release(store, _id, await find_lines(store, _id));
      continue;
    }
    const { master_view: view_id } = model;
    const context = is_text(args._user_context) ? args._user_context : undefined;
    const search = { model: args.model, view_id, search: doubt, order: [['id', 'DESC']], limit: 1 };
    const options = { server_only: true, context };
    const found = await ask(store.connection, '/data/get', search, list_of(is_row), options);
    // If another user has signed in since, the search has only seen what that user may see.
    if (is_session_over(store) || (found instanceof Failure && found.kind !== 'refused'))
      throw new Error('The server could not be asked');
    // The user may have switched to another company. The question is asked when they return.
    await store.following_company;
    if (!store.pending.has(_id)) continue;
    const twin = found instanceof Failure ? undefined : found[0];
    if (!twin && !(found instanceof Failure)) await release(store, _id);
    else {
      asked.add(_id);
      ask_about(store, transaction, asked, twin);
    }
  }
}

/** The ids of new rows that the server has already, because the answer to an earlier save got lost. */
async function find_lines(store: Database, transaction: string): Promise<ReadonlyMap<number, number>> {
  const note = store.pending.note_of(transaction)!;
  const copies = await store.copies(Object.keys(note.lines ?? {}));
  const fresh = new Map<string, StoredRow[]>();
  for (const [name, highest] of Object.entries(note.highest ?? {})) {
    const model = store.pool.models[name];
    if (model) fresh.set(name, await model.fetch_newer(highest));
  }
  return new Map(with_ids_of_lines([], note, copies, fresh, nearly_same));
}

/** Removes the doubt. The change starts a synchronisation, which sends the record. */
async function release(store: Database, id: string, found: ReadonlyMap<number, number> = new Map()) {
  await store.exclusively(async () => {
    const transaction = await store.outbox.read(id);
    if (!transaction) return;
    const { doubt: _, ...settled } = transaction;
    await store.structure.put({ ...settled, args: members_with_ids(transaction.args, found) });
  });
}

function ask_about(
  store: Database,
  { _id, args }: LightTransaction,
  asked: Set<string>,
  twin?: RecordValues,
) {
  const made = Object.values(args.values ?? {})[0].id;
  const take_twin = async () => {
    await store.following_company;
    if (store.pending.has(_id)) return twin?.id && take_as(store, _id, args.model!, made, twin.id);
    asked.delete(_id);
  };
  ask_about_twin(store.connection, twin?.id ? twin : undefined, () => release(store, _id), take_twin);
}

/** Treats the waiting record as the record `id` of the server. Later changes to it are sent there. */
async function take_as(store: Database, origin: string, name: string, made: number, id: number) {
  const { pending } = store;
  const model = store.pool.get(name);
  const ids = new Map([[made, id]]);
  let highest: { [model: string]: number } = {};
  await store.exclusively(async () => {
    const all = await store.outbox.all();
    const first = all.find(({ _id }) => _id === origin);
    if (!first || !is_lasting(made)) return;
    const later = all.filter(({ _id, dependencies }) => _id !== origin && dependencies?.[made]);
    await store.structure.bulkDocs([
      deletion_of(first),
      ...(await store.outbox.read_all(later.map(({ _id }) => _id))).map(each => {
        const { [made]: _, ...dependencies } = each.dependencies!;
        return { ...each, args: members_with_ids(each.args, ids), dependencies };
      }),
    ]);
    const [former, copy] = [made, id].map(each => model.get_record_id(each)) as [string, string];
    const { lines = {}, highest: newest = {} } = pending.note_of(origin) ?? {};
    highest = newest;
    pending.forget(origin);
    const renamed = pending.rename(former, copy);
    const notes = await store.copies([origin, ...renamed.keys()]);
    await store.records.bulkDocs([
      pending.created_document(origin, [[made, id]]),
      ...notes.map(note =>
        note._id === origin ? { ...note, _deleted: true } : { ...note, ...renamed.get(note._id) },
      ),
    ]);
    const [stored] = await store.copies([former]);
    if (stored) {
      await model.delete([former]);
      if (renamed.size) {
        const { origin_transaction: _, _rev, ...values } = stored;
        await model.write([
          { ...model.compose({ ...values, id }), related_transactions: [...renamed.keys()] },
        ]);
      }
    }
    // The server has the rows of its lists, too. Rows that were added later belong to the server's record now.
    const sent = await store.copies(Object.keys(lines));
    const later_rows = await store.copies(
      pending.copies_of([...renamed.keys()]).filter(each => each !== copy && !(each in lines)),
    );
    await store.pool.write([
      ...sent.map(row => ({ ...row, _deleted: true })),
      ...later_rows.map(row => members_with_ids(row, ids) as RecordCopy),
    ]);
  });
  await store.updatePendingTransactionQty();
  await model.getUpdatedRecords([id]);
  for (const [line, last] of Object.entries(highest)) {
    const rows = store.pool.models[line];
    if (rows && rows !== model) await rows.bulk_write(await rows.fetch_newer(last));
  }
  store.on_sent();
}
