import { NotOffline } from '../../session/connection/answer-offline';
import { translated } from '../../session/language/translated';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { is_done } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import type { OfflineRequest } from '../../session/services';
import type { Database } from '../database';
import { name_of } from './ask/waiting-work';
import type { DoneTransaction } from './carry-out/finishing';
import { follow_plan, keep_only } from './carry-out/follow-plan';
import { is_lasting } from './lasting-ids';
import { deletion_of, type LightTransaction } from './outbox';
import { ids_in, named_in, record_in, without_records } from './values';

/**
 * For a record made on this device that the server has, but whose id there is unknown. Saving it again would make a
 * second one, and deleting it here would not reach the server.
 */
export const stored_since = 'This record has reached the server. Open it again from its list to change it.';

const may_exist = 'The server may already have this. You can delete it as soon as the server has answered.';
const still_there = 'The server already had "{name}", which you deleted offline. Delete it again.';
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
    await follow_plan(store);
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
  for (const id of lines) await withdraw_line(store, id);
  const records = ids.filter(id => !lines.includes(id)).map(id => store.get_record_id(model, id));
  const own = new Set(records.flatMap(copy => pending.transactions_of(copy)));
  // New rows in the lists of these records are never created either.
  const copies = [
    ...records,
    ...pending.copies_of([...own]).filter(copy => is_lasting(Number(copy.split(':')[1]))),
  ];
  const all = await store.outbox.all();
  const gone = new Set(copies.map(copy => Number(copy.split(':')[1])));
  const builds_on = (each: LightTransaction) =>
    !own.has(each._id) && [...named_in(record_in(each))].some(id => gone.has(id));
  if (all.some(builds_on)) throw new NotOffline(is_needed);
  if (all.some(({ _id, doubt }) => doubt && own.has(_id))) throw new NotOffline(may_exist);
  const done = all.filter(each => own.has(each._id) && store.outbox.state_of(each) === 'done');
  if (done.some(({ update_records }) => !update_records?.ids?.length)) throw new NotOffline(stored_since);

  const shown = await store.copies(records);
  const withdrawn = (await store.copies([...own])).map(({ _id, _rev }) => {
    const copy = shown.find(each => pending.transactions_of(each._id).includes(_id));
    return { _id, _rev, ...pending.withdraw(_id, copy ? name_of(store, model, copy) : model) };
  });
  // Note the withdrawal first, because the server may carry out the work at any moment.
  await store.records.bulkDocs(withdrawn);
  await drop_unsent(store);
  for (const name of new Set(copies.map(copy => copy.split(':')[0])))
    await store.pool.get(name).delete(copies.filter(copy => copy.startsWith(`${name}:`)));
}

/** Takes a new row out of the save that would create it, and out of later ones. */
async function withdraw_line(store: Database, id: number) {
  const { outbox, pending } = store;
  const own = (await outbox.all()).filter(({ _id }) => pending.has(_id));
  if (own.some(each => named_in(record_in(each)).has(id))) throw new NotOffline(is_needed);
  // Some servers keep no values of a finished save, so these don't tell that it has created the row.
  const origin = pending.origin_of(id);
  const changing = own.filter(each => each._id === origin || ids_in(record_in(each)!).includes(id));
  // Once the save has left the device, the server may have the row.
  if (!changing.every(each => outbox.is_here(each))) throw new NotOffline(may_exist);
  const copies = await store.copies(pending.copies_of(changing.map(({ _id }) => _id)));
  for (const { _id } of changing) {
    const whole = (await outbox.read(_id))!;
    // The server may have refused the save because of this row, so the rest is sent again.
    await keep_only(
      store,
      whole,
      without_records(record_in(whole)!, new Set([id]), () => false),
    );
  }
  // The rows in its own lists are never created either.
  const gone = copies.filter(copy => is_lasting(copy.id) && !pending.waiting.has(copy._id));
  await store.pool.write(gone.map(copy => ({ ...copy, _deleted: true })));
}

/**
 * Deletes withdrawn work that the server has not carried out. Work that it has carried out names the record there, and
 * stays until that record is deleted. Repeated at the start, in case the app ended too early.
 */
export async function drop_unsent(store: Database) {
  const { pending } = store;
  if (!pending.own.some(id => pending.is_withdrawn(id))) return;
  const all = await store.outbox.all();
  const unsent = all.filter(each => pending.is_withdrawn(each._id) && store.outbox.state_of(each) !== 'done');
  await store.structure.bulkDocs(unsent.map(deletion_of));
}

/** Deletes records on the server that it had created before the work was withdrawn. */
export async function delete_withdrawn(store: Database, done: readonly DoneTransaction[]) {
  for (const transaction of done) {
    const { ids = [], view } = transaction.update_records ?? {};
    if (ids.length && view) {
      const answer = await write(store, 'POST', '/data/delete', { ids, view }, is_done, { silent: true });
      // A refused deletion isn't repeated. The record may be deleted already, or be needed by others.
      if (answer instanceof Failure && answer.kind !== 'refused')
        throw new Error('A record that was deleted offline is still on the server');
      // After a refusal, only the server knows whether it still has the record.
      await store.pool.getUpdatedRecords({ [view]: ids });
    } else {
      const name = store.pending.note_of(transaction._id)?.withdrawn ?? '';
      const message = translated(store.connection.locale, still_there, { name });
      store.connection.notifications.addSnack({ message, level: 'warning', persistant: true });
    }
    await store.structure.bulkDocs([deletion_of(transaction)]);
  }
}
