import { in_background } from '../background';
import { Failure } from '../failures';
import { is_done } from '../reading';
import type { OfflineRequest } from '../services';
import { is_session_over } from '../session-owner';
import type { Database } from './database';
import { type Document, documents_of, type PendingTransaction } from './documents';
import { is_lasting } from './pending';
import { NotOffline } from './selectors';
import type { DoneTransaction } from './transactions';

/**
 * It was made here, the server has it, and nothing tells which one it is: another save would make a second one, and a
 * deletion would not reach it.
 */
export const stored_since = 'This record has reached the server. Open it again from its list to change it.';

const is_needed = 'Other work that was made offline builds on this record. Delete that first.';

/**
 * Deletes records that were made here and that the server doesn't have: what would make them is taken back. Others are
 * the server's: nothing, where it can't be asked.
 */
export async function delete_on_device(store: Database, { args }: OfflineRequest): Promise<unknown> {
  const model = store.model_of_route(args?.view);
  if (!model || !(model in store.pool.models)) return undefined;
  const others = await store.exclusively(async () => {
    // Until now the device may have been busy with the news that the server has made one.
    const ids = (args?.ids ?? []).map(id => store.pending.created.get(id) ?? id);
    const known = ids.filter(id => !is_lasting(id));
    if (known.length && store.connection.offline_mode) return undefined;
    await withdraw(store, model, ids.filter(is_lasting));
    return known;
  });
  if (!others) return undefined;
  await store.updatePendingTransactionQty();
  // The server may have made one of them, and have refused only what was changed in it later.
  if (!store.connection.offline_mode) in_background(store.getDoneTransactions());
  if (!others.length) return { result: null };
  return store.connection.dispatch('POST', '/data/delete', { ...args, ids: others });
}

async function withdraw(store: Database, model: string, ids: readonly number[]) {
  const { pending } = store;
  const copies = ids.map(id => store.get_record_id(model, id));
  const own = new Set(copies.flatMap(copy => pending.transactions_of(copy)));
  const all = await documents_of<PendingTransaction>(store.structure, 'pending_transactions');
  const builds_on = ({ _id, dependencies = {} }: PendingTransaction) =>
    !own.has(_id) && Object.values(dependencies).some(origin => own.has(origin));
  if (all.some(builds_on)) throw new NotOffline(is_needed);
  const done = all.filter(({ _id, status }) => own.has(_id) && status === 'done');
  if (done.some(({ update_records }) => !update_records?.ids?.length)) throw new NotOffline(stored_since);

  const notes = new Map((await store.copies([...own])).map(note => [note._id, note as Document]));
  const withdrawn = [...own].map(_id => ({ _id, _rev: notes.get(_id)?._rev, ...pending.withdraw(_id) }));
  // First that they are gone: the server may carry them out meanwhile.
  await store.records.bulkDocs(withdrawn.map(({ _rev, ...note }) => (_rev ? { ...note, _rev } : note)));
  await drop_unsent(store);
  await store.pool.get(model).delete(await store.copies(copies));
  store.views.forget('pending_transactions');
}

/**
 * One that the server has carried out knows which record that has: it stays until that one is deleted. Others would wait
 * for ever where the app was ended before this: it is done again at the start.
 */
export async function drop_unsent(store: Database) {
  const { pending } = store;
  if (!pending.own.some(id => pending.is_withdrawn(id))) return;
  const all = await documents_of<PendingTransaction>(store.structure, 'pending_transactions');
  const unsent = all.filter(({ _id, status }) => pending.is_withdrawn(_id) && status !== 'done');
  await store.structure.bulkDocs(unsent.map(document => ({ ...document, _deleted: true })));
}

/** What was taken back too late is on the server, and is deleted there. */
export async function delete_withdrawn(store: Database, done: readonly DoneTransaction[]) {
  for (const transaction of done) {
    const { ids = [], view } = transaction.update_records ?? {};
    if (ids.length && view) {
      if (is_session_over(store)) throw new Error('The session has ended');
      const answer = await store.connection.dispatch(
        'POST',
        '/data/delete',
        { ids, view },
        false,
        false,
        false,
        false,
        {
          server_only: true,
          silent: true,
          fits: is_done,
        },
      );
      // A refusal has no next try: somebody else may have deleted it, or need it.
      if (answer instanceof Failure && answer.kind !== 'refused')
        throw new Error('A record that was deleted offline is still on the server');
    }
    await store.structure.bulkDocs([{ ...transaction, _deleted: true }]);
  }
  if (done.length) store.views.forget('pending_transactions');
}
