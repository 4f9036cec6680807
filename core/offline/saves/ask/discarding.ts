import { emptied } from '../../../expr/dependencies';
import type { RecordId, StoredRow } from '../../../records/types';
import { screens_of } from '../../../session/open-screens/in-sight';
import { in_background } from '../../../session/requests/background';
import { is_session_over } from '../../../session/session-owner';
import type { Database } from '../../database';
import type { RecordCopy } from '../../documents';
import { follow_plan, keep_only } from '../carry-out/follow-plan';
import { type Discarded, take_back_discarded } from '../carry-out/take-over';
import { is_lasting } from '../lasting-ids';
import { record_of } from '../lines';
import type { LightTransaction } from '../outbox';
import { outdated_values } from '../outdated';
import { ids_in, outline_of, record_in, without, without_records } from '../values';
import { name_of } from './waiting-work';

/** What goes with a discarded save. */
interface Loss {
  /** The saves that lose values. */
  saves: LightTransaction[];
  /** What is left of such a save. */
  left_of(save: string, record: StoredRow): StoredRow | undefined;
}

/**
 * What is lost when a save is discarded. Values of other fields that were saved later go on by themselves. Of other
 * saves, only what can't do without a discarded record or line goes, too.
 */
export async function loss_of(store: Database, id: string, is_whole = false): Promise<Loss> {
  const { outbox, pending } = store;
  const all = await outbox.all();
  const own = all.find(({ _id }) => _id === id);
  const record = own && outbox.is_here(own) && record_in(own);
  const note = pending.note_of(id);
  // On another device or in another company, nobody knows what was saved first.
  const discarded = (!is_whole && note?.refused_first) || (record && outline_of(record));
  if (!record || !discarded) return { saves: [], left_of: (_, given) => given };
  const gone = new Set(note?.made.filter(made => ids_in(discarded).includes(made)));
  // The question shows the last value of each field, also if a later save of the record still has it.
  const is_later = (each: LightTransaction) =>
    pending.has(each._id) && outbox.is_here(each) && record_of(store, each) === record_of(store, own);
  const same = all.filter(each => each === own || is_later(each)).map(({ _id }) => _id);
  const left_of: Loss['left_of'] = (save, given) => {
    const rest = same.includes(save) ? without(given, discarded) : given;
    return rest && without_records(rest, gone, id => pending.is_unmade(id));
  };
  const saves = new Set([own]);
  for (let size = -1; size < gone.size; ) {
    size = gone.size;
    for (const each of all) {
      const given = record_in(each);
      if (!given || !pending.has(each._id)) continue;
      const left = left_of(each._id, given);
      if (JSON.stringify(left && outline_of(left)) === JSON.stringify(outline_of(given))) continue;
      saves.add(each);
      const kept = left ? ids_in(left) : [];
      for (const made of pending.note_of(each._id)!.made) if (!kept.includes(made)) gone.add(made);
    }
  }
  return { saves: [...saves], left_of };
}

/** Discards saves that the server doesn't have. With `is_whole`, nothing of them is sent, because their record is gone. */
export async function discard(store: Database, ids: readonly string[], is_whole = false): Promise<void> {
  const { pending } = store;
  const changed = await store.exclusively(async () => {
    const discarded: Discarded[] = [];
    for (const id of ids) {
      const { saves, left_of } = await loss_of(store, id, is_whole);
      for (const { _id } of saves) {
        const whole = (await store.outbox.read(_id))!;
        const record = record_in(whole)!;
        const note = pending.note_of(_id);
        // Among these are totals of other records.
        const outdated = await outdated_values(store, [_id]);
        const copies = await store.copies([...new Set([...(note?.copies ?? []), ...outdated.keys()])]);
        await keep_only(store, whole, left_of(_id, record));
        const never_made = (copy: { id: RecordId }) =>
          note!.made.includes(copy.id) && !pending.origin_of(copy.id) && !pending.created.has(copy.id);
        // The other copies keep the discarded values until they are read again, so their totals must stay empty.
        const left = (copy: RecordCopy) =>
          never_made(copy) ? { _deleted: true } : emptied(outdated.get(copy._id) ?? []);
        await store.pool.write(copies.map(copy => ({ ...copy, ...left(copy) })));
        // A created record may still have its lasting id here. It is updated when the server's record is read.
        const shown = copies.filter(copy => !is_lasting(copy.id) || never_made(copy));
        const own = record_of(store, whole);
        for (const { _id: copy, model_, id } of shown)
          discarded.push({ model: model_, id, values: copy === own ? record : {} });
      }
    }
    await follow_plan(store);
    return discarded;
  });
  await store.updatePendingTransactionQty();
  for (const each of changed) await take_back(store, each);
  // Saves that are done may have waited for the discarded ones.
  in_background(store.getDoneTransactions());
}

/** Removes copies of rows that the server has no longer, and tells the user. */
export async function take_off(store: Database, gone: readonly string[]): Promise<void> {
  const copies = await store.copies(gone);
  await store.pool.write(copies.map(copy => ({ ...copy, _deleted: true })));
  const names = copies.map(copy => name_of(store, copy.model_, copy)).join(', ');
  store.say('Deleted meanwhile, and taken off the list: {names}', 'warning', { names });
}

/** Updates the screens after a change was discarded, and tries again later if the server can't be reached. */
async function take_back(store: Database, discarded: Discarded): Promise<void> {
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
      read: () => take_back(store, discarded),
    });
  }
}
