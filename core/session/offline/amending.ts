import type { StoredRow } from '../../records/types';
import type { OfflineArgs, OfflineRequest } from '../services';
import type { Database } from './database';
import type { PendingTransaction } from './documents';
import { may_exist, noted, type Part } from './lines';
import { joined_records, without, without_lists, without_unchanged } from './merging';
import { deletion_of, is_refused, type LightTransaction, with_dependents } from './outbox';
import { is_lasting, lasting_ids_in } from './pending';
import { NotOffline } from './selectors';

const names_later_one =
  'This names a record that the server can only create after this one. Save this first without it.';

/** A waiting save that takes the next save of its record. */
export interface Former {
  id: string;
  /** Other saves of the record that must not bring back what the next save replaces. */
  others: readonly string[];
}

/**
 * Finds the waiting save with which this one is joined, so that the server gets both at once or none: the refused one that
 * this one corrects, or the last one, if this one changes its new rows.
 */
export async function find_former(
  store: Database,
  { args, path, type, doubt }: OfflineRequest,
): Promise<Former | undefined> {
  const { outbox, pending } = store;
  const [record, ...others] = Object.values(args?.values ?? {});
  // The server may have a save that is in doubt already, so it stays apart.
  if (!record || others.length || doubt) return undefined;
  const names = pending.transactions_of(store.get_record_id(args?.model ?? '', record.id));
  if (!names.length) return undefined;
  const known = await outbox.all();
  const all = known
    .filter(({ _id, ...each }) => names.includes(_id) && each.type === type && each.path === path)
    .sort((one, other) => Date.parse(one.created_at) - Date.parse(other.created_at));
  const { id, ...members } = without_unchanged(record) as StoredRow;
  const named = new Set([...lasting_ids_in(members)].flatMap(each => pending.origin_of(each) ?? []));

  const notes = new Map(
    await Promise.all(all.map(async ({ _id }) => [_id, await outbox.open_note(_id)] as const)),
  );
  const own = Object.keys(without_lists(members));
  const is_touched = ({ _id, args: former }: LightTransaction) =>
    named.has(_id) || own.some(name => name in (former.values?.[id] ?? {}));
  // A save that is too large would hold up changes of other fields.
  const is_stuck = (each: LightTransaction) =>
    is_refused(each) || (notes.get(each._id)?.denied && is_touched(each));
  const stuck = all.filter(is_stuck);
  const creator = stuck.find(({ _id }) => _id === pending.origin_of(id));
  if (creator) {
    const later = all.filter(({ _id, status }) => _id !== creator._id && status !== 'done');
    return { id: creator._id, others: later.map(({ _id }) => _id) };
  }
  // After a change of the record itself, such as its end, the server may refuse the new rows of an earlier save for good.
  // Without any change, the user wants to send the refused save again.
  const goes_along = (each: LightTransaction) =>
    is_touched(each) || (own.length > 0 && !!pending.note_of(each._id)?.lines);
  if (is_lasting(id) || !Object.keys(members).length || stuck.some(goes_along)) {
    const latest = stuck.pop();
    if (latest) return { id: latest._id, others: stuck.map(({ _id }) => _id) };
  }

  const last = all.at(-1);
  if (!last || !notes.get(last._id)) return undefined;
  // A save must not overtake one that awaits the ids of lines.
  if (!named.delete(last._id) && !last.awaits) return undefined;
  const dependents = with_dependents(known, [last._id]);
  return [...named].some(each => dependents.has(each)) ? undefined : { id: last._id, others: [] };
}

/** Reads a save to change it. Refuses that if the server may have it. */
export async function read_unsent({ outbox }: Database, id: string): Promise<PendingTransaction> {
  const transaction = await outbox.read(id);
  if (transaction && (is_refused(transaction) || (await outbox.open_note(id)))) return transaction;
  throw new NotOffline(may_exist);
}

/** Stores a save that the server doesn't have, to be sent as it is now. */
export async function send_anew(store: Database, { error: _, ...transaction }: PendingTransaction) {
  await store.structure.put({ ...transaction, status: 'new' });
  await store.outbox.note_open(transaction._id);
  store.refusals.note_corrected(transaction._id);
}

/** Sends what is left of a save after others have taken some of its fields, if any. */
export async function send_rest(store: Database, transaction: PendingTransaction, left: StoredRow) {
  const { _id, created_at, args } = transaction;
  const names = Object.keys(left);
  await store.pending.note(_id, { copies: [], made: [], names, created_at });
  if (names.length > 1)
    return send_anew(store, { ...transaction, args: { ...args, values: { [left.id]: left } } });
  await store.structure.put(deletion_of(transaction));
  store.refusals.note_corrected(_id);
}

/** Adds changes to a save that the server doesn't have. Returns all transactions that this replaces, as they were. */
export async function amend(
  store: Database,
  { id, others }: Former,
  changes: { [id: string]: StoredRow },
  parts: readonly Part[],
): Promise<PendingTransaction[]> {
  const { outbox, pending } = store;
  const former = await read_unsent(store, id);
  const rest = await outbox.read_all(others);
  const sent = ({ args }: PendingTransaction, key: string) => (args.values?.[key] ?? {}) as StoredRow;
  // The server has created some of the named records since.
  const args = store.with_server_ids(former.args) as OfflineArgs;
  const values = { ...args.values };
  for (const [key, change] of Object.entries(changes)) {
    // Later saves of a record that was never created wait for the first one. Of others, earlier refused ones go along.
    const earlier = is_lasting(change.id) ? [] : rest.map(each => without_lists(sent(each, key)));
    values[key] = joined_records([...earlier, values[key] ?? {}, change]) as StoredRow;
  }
  const { dependencies, awaits, note } = await noted(store, parts, values, id);
  const builds_on = Object.values(dependencies);
  const dependents = with_dependents(await outbox.all(), [id]);
  if (builds_on.some(each => dependents.has(each))) throw new NotOffline(names_later_one);

  for (const each of rest) {
    const [[key, change]] = Object.entries(changes);
    const taken = without_lists(is_lasting(change.id) ? change : values[key]);
    const save = sent(each, key);
    if (is_refused(each) || Object.keys(taken).some(name => name !== 'id' && name in save))
      await send_rest(store, each, without(save, taken));
  }
  // It keeps its place, because others may build on it, unless it builds on later ones now.
  const latest = Math.max(...builds_on.map(each => Date.parse(pending.note_of(each)?.created_at ?? '') || 0));
  const is_in_place = !is_refused(former) && latest < Date.parse(former.created_at);
  const created_at = is_in_place ? former.created_at : pending.next_time();
  const names = Object.values(values).flatMap(record => Object.keys(without_lists(record)));
  await pending.note(id, { ...note, names: [...new Set(names)], created_at });
  // The same JSON as in the body of a request.
  const all_args = JSON.parse(JSON.stringify({ ...args, values }));
  await send_anew(store, { ...former, created_at, args: all_args, dependencies, awaits });
  return [former, ...rest];
}
