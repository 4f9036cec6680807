import { is_object } from '../../requests/answers';
import { in_background } from '../../requests/background';
import { Failure } from '../../requests/failures';
import { is_done } from '../../requests/reading';
import type { OfflineRequest } from '../../services';
import { is_session_over } from '../../session-owner';
import { NotOffline } from '../copies/selectors';
import type { Database } from '../database';
import type { Document } from '../documents';
import { read_unsent, send_anew } from './amending';
import type { DoneTransaction } from './finishing';
import { deletion_of, type LightTransaction } from './outbox';
import { is_lasting } from './pending';

/**
 * For a record made on this device that the server has, but whose id there is unknown. Saving it again would make a
 * second one, and deleting it here would not reach the server.
 */
export const stored_since = 'This record has reached the server. Open it again from its list to change it.';

const is_needed = 'Other work that was made offline builds on this record. Delete that first.';

/**
 * Deletes records that were made on this device and not sent yet, by withdrawing the work that would create them. The
 * server deletes all others. Undefined when it is needed but can't be reached.
 */
export async function delete_on_device(store: Database, { args }: OfflineRequest): Promise<unknown> {
  const model = store.model_of_route(args?.view);
  if (!model || !(model in store.pool.models)) return undefined;
  const others = await store.exclusively(async () => {
    // The server may have created some of them while this deletion waited for its turn.
    const ids = (args?.ids ?? []).map(id => store.pending.created.get(id) ?? id);
    const known = ids.filter(id => !is_lasting(id));
    if (known.length && store.connection.offline_mode) return undefined;
    await withdraw(store, model, ids.filter(is_lasting));
    return known;
  });
  if (!others) return undefined;
  await store.updatePendingTransactionQty();
  // The server may have created a record and refused only a later change to it.
  if (!store.connection.offline_mode) in_background(store.getDoneTransactions());
  if (!others.length) return { result: null };
  return store.connection.dispatch('POST', '/data/delete', { ...args, ids: others });
}

async function withdraw(store: Database, model: string, ids: readonly number[]) {
  const { pending } = store;
  const lines = ids.filter(id => pending.is_line(id));
  for (const id of lines) await withdraw_line(store, model, id);
  const records = ids.filter(id => !lines.includes(id)).map(id => store.get_record_id(model, id));
  const own = new Set(records.flatMap(copy => pending.transactions_of(copy)));
  // New rows in the lists of these records are never created either.
  const copies = [
    ...records,
    ...pending.copies_of([...own]).filter(copy => is_lasting(Number(copy.split(':')[1]))),
  ];
  const all = await store.outbox.all();
  const builds_on = ({ _id, dependencies = {} }: LightTransaction) =>
    !own.has(_id) && Object.values(dependencies).some(origin => own.has(origin));
  if (all.some(builds_on)) throw new NotOffline(is_needed);
  const done = all.filter(({ _id, status }) => own.has(_id) && status === 'done');
  if (done.some(({ update_records }) => !update_records?.ids?.length)) throw new NotOffline(stored_since);

  const notes = new Map((await store.copies([...own])).map(note => [note._id, note as Document]));
  const withdrawn = [...own].map(_id => ({ _id, _rev: notes.get(_id)?._rev, ...pending.withdraw(_id) }));
  // Note the withdrawal first, because the server may carry out the work at any moment.
  await store.records.bulkDocs(withdrawn.map(({ _rev, ...note }) => (_rev ? { ...note, _rev } : note)));
  await drop_unsent(store);
  for (const name of new Set(copies.map(copy => copy.split(':')[0])))
    await store.pool.get(name).delete(copies.filter(copy => copy.startsWith(`${name}:`)));
}

/** Takes a new row out of the save that would create it. Once that has left the device, the server may have the row. */
async function withdraw_line(store: Database, model: string, id: number) {
  const copy = store.get_record_id(model, id);
  const origin = store.pending.origin_of(id)!;
  if ((await store.outbox.all()).some(({ awaits }) => awaits?.includes(id))) throw new NotOffline(is_needed);
  const whole = await read_unsent(store, origin);
  // The server may have refused the save because of this row, so the rest is sent again.
  await send_anew(store, { ...whole, args: without_row(whole.args, id) });
  await store.pending.forget_line(origin, copy, id);
  await store.pool.get(model).delete([copy]);
}

const without_row = <Value>(value: Value, id: number): Value => {
  if (Array.isArray(value))
    return value.filter(row => row?.id !== id).map(row => without_row(row, id)) as Value;
  if (!is_object(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, each]) => [name, without_row(each, id)]),
  ) as Value;
};

/**
 * Deletes withdrawn work that the server has not carried out. Work that it has carried out names the record there, and
 * stays until that record is deleted. Repeated at the start, in case the app ended too early.
 */
export async function drop_unsent(store: Database) {
  const { pending } = store;
  if (!pending.own.some(id => pending.is_withdrawn(id))) return;
  const all = await store.outbox.all();
  const unsent = all.filter(({ _id, status }) => pending.is_withdrawn(_id) && status !== 'done');
  await store.structure.bulkDocs(unsent.map(deletion_of));
}

/** Deletes records on the server that it had created before the work was withdrawn. */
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
          silent: true,
          fits: is_done,
        },
      );
      // A refused deletion isn't repeated. The record may be deleted already, or be needed by others.
      if (answer instanceof Failure && answer.kind !== 'refused')
        throw new Error('A record that was deleted offline is still on the server');
    }
    await store.structure.bulkDocs([deletion_of(transaction)]);
  }
}
