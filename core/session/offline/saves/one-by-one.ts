import type { Database } from '../database';
import type { PendingTransaction } from '../documents';
import { joined_saves, send_anew } from './amending';
import { noted } from './lines';
import { is_refused, type LightTransaction } from './outbox';
import { lasting_ids_in } from './pending';

/*
 * The server gets the saves of a record one by one: the next one leaves the device when the server has carried out the one
 * before. If the server refuses one, it gets that one once more, joined with all later ones, because users have often
 * corrected the mistake already. Only then they are asked.
 */

/** The saves that are not over, the oldest first. */
async function saves_left(store: Database, is_over: (transaction: LightTransaction) => boolean) {
  const { outbox, pending } = store;
  const left = (await outbox.all()).filter(each => !is_over(each) && !pending.is_withdrawn(each._id));
  return left.sort((one, other) => Date.parse(one.created_at) - Date.parse(other.created_at));
}

/** The record that a save changes, as the id of its copy. */
export function record_of(store: Database, { args }: LightTransaction): string {
  const [record] = Object.values(args.values ?? {});
  return store.get_record_id(args.model ?? '', record?.id);
}

/** Puts the server's ids in the place of those that records and lines had on this device. */
export function with_known_ids(store: Database, transaction: PendingTransaction): PendingTransaction {
  const { created } = store.pending;
  const left = Object.entries(transaction.dependencies ?? {}).filter(([id]) => !created.has(Number(id)));
  const args = store.with_server_ids(transaction.args)!;
  return { ...transaction, args, dependencies: Object.fromEntries(left) };
}

/**
 * The saves that may leave the device after the `done` ones, as they must be written for that. With `is_known`, only those
 * that need no id that the server has just given.
 */
export async function next_saves(store: Database, done: readonly string[], is_known = false) {
  const { outbox, pending } = store;
  const may_leave = ({ _id, args, awaits }: LightTransaction) => {
    // A line that can't be found keeps its id from this device. The server refuses that, and the user chooses again.
    const is_unknown = (line: number) => {
      const creator = pending.origin_of(line);
      return pending.has(_id) ? !!creator && !done.includes(creator) : !pending.created.has(line);
    };
    if (is_known && lasting_ids_in(args).size) return false;
    return !!awaits && !awaits.some(is_unknown);
  };
  const left = await saves_left(store, ({ _id }) => done.includes(_id));
  const taken = new Set<string>();
  // A line can be saved within its record and in a list of its own, so compare all that a save changes.
  const is_first = (save: LightTransaction) => {
    // Saves from other devices, and for other companies, take turns among themselves.
    const copies = pending.note_of(save._id)?.copies ?? [`elsewhere ${record_of(store, save)}`];
    const is_free = !copies.some(copy => taken.has(copy));
    for (const copy of copies) taken.add(copy);
    return is_free;
  };
  const next = left.filter(is_first).filter(may_leave);
  const whole = await outbox.read_all(next.map(({ _id }) => _id));
  return whole.map(each => ({ ...with_known_ids(store, each), awaits: undefined }));
}

/** Sends saves that the server didn't take once more, if there are later ones of the same record to join them with. */
export async function join_stuck(store: Database): Promise<void> {
  const { outbox, pending } = store;
  const by_record = new Map<string, LightTransaction[]>();
  for (const save of await saves_left(store, ({ status }) => status === 'done')) {
    const key = record_of(store, save);
    if (pending.has(save._id)) by_record.set(key, [...(by_record.get(key) ?? []), save]);
  }
  for (const saves of by_record.values()) {
    const ids = saves.map(({ _id }) => _id);
    // Only a save of its own can name a new line of the same record.
    const names_own_line = ({ awaits = [] }: LightTransaction) =>
      awaits.some(line => ids.includes(pending.origin_of(line) ?? ''));
    const [first, ...later] = saves.filter(each => !names_own_line(each));
    if (!first || !later.length) continue;
    if (is_refused(first) || (await outbox.open_note(first._id))?.denied) await join(store, first, later);
  }
}

async function join(store: Database, first: LightTransaction, later: readonly LightTransaction[]) {
  const { outbox, pending } = store;
  // Older versions of the app sent all saves at once. The server may still carry these out.
  const notes = await Promise.all(later.map(({ _id }) => outbox.open_note(_id)));
  const others = later.filter((each, at) => is_refused(each) || notes[at]);
  if (!others.length) return;
  const ids = others.map(({ _id }) => _id);
  const whole = (await outbox.read_all([first._id, ...ids])).map(each => with_known_ids(store, each));
  const values = joined_saves(whole.map(({ args }) => args.values ?? {}));
  await pending.join(first._id, ids);
  const { dependencies, awaits } = await noted(store, [], values, first._id);
  const args = { ...whole[0]!.args, values };
  const created_at = pending.next_time();
  const is_held = awaits.length ? { awaits } : {};
  await send_anew(store, { ...whole[0]!, created_at, args, dependencies, ...is_held }, others);
  await pending.clear(ids);
  await store.updatePendingTransactionQty();
}
