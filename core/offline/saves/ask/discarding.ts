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

/** The outline of what the user discards with a save. With `is_whole`, that is all of it. */
function discarded_in({ outbox, pending }: Database, save: LightTransaction, is_whole: boolean) {
  const record = outbox.is_here(save) && record_in(save);
  // Fields that have joined the save after its refusal stay. A save of another device or company has no note of them.
  return record && ((!is_whole && pending.note_of(save._id)?.refused_first) || outline_of(record));
}

/**
 * What is lost when a save is discarded. Values of other fields that were saved later go on by themselves. Of other
 * saves, only what can't do without a discarded record or line goes, too.
 */
export async function loss_of(store: Database, id: string, is_whole = false): Promise<Loss> {
  const { outbox, pending } = store;
  const all = await outbox.all();
  const own = all.find(({ _id }) => _id === id);
  const discarded = own && discarded_in(store, own, is_whole);
  if (!discarded) return { saves: [], left_of: (_, given) => given };

  // The question shows the last value of each field, so a discarded field also leaves the later saves of the record.
  const is_of_record = (save: LightTransaction) =>
    pending.has(save._id) && outbox.is_here(save) && record_of(store, save) === record_of(store, own);
  const same_record = all.filter(save => save === own || is_of_record(save)).map(({ _id }) => _id);
  /** New records and lines that will never be created. */
  const gone = new Set(pending.note_of(id)?.made.filter(made => ids_in(discarded).includes(made)));
  const left_of: Loss['left_of'] = (save, record) => {
    const rest = same_record.includes(save) ? without(record, discarded) : record;
    return rest && without_records(rest, gone, each => pending.is_unmade(each));
  };

  const saves = new Set([own]);
  const pending_saves = all.filter(({ _id }) => pending.has(_id));
  // A save that loses a new record may take others along, which need that record. Go on until no more are found.
  for (let known = -1; known < gone.size; ) {
    known = gone.size;
    for (const save of pending_saves) {
      const record = record_in(save);
      const left = record && left_of(save._id, record);
      if (!record || is_same_outline(left, record)) continue;
      saves.add(save);
      const kept = left ? ids_in(left) : [];
      for (const made of pending.note_of(save._id)!.made) if (!kept.includes(made)) gone.add(made);
    }
  }
  return { saves: [...saves], left_of };
}
const is_same_outline = (left: StoredRow | undefined, record: StoredRow) =>
  !!left && JSON.stringify(outline_of(left)) === JSON.stringify(outline_of(record));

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
