import { runInAction } from 'mobx';
import type { StoredRow } from '../../../records/types';
import type { Database } from '../database';
import type { Document, PendingTransaction } from '../documents';
import { noted, type Part, record_of, rows_in, written_names } from './lines';
import { deletion_of, type LightTransaction, new_transaction } from './outbox';
import { type Note, reduced } from './pending';
import { make_plan, type Plan, type Save } from './plan';
import {
  ids_in,
  joined,
  length_of,
  named_in,
  nested,
  outline_of,
  parts_of,
  record_in,
  small_save,
  without,
} from './values';

/** What the plan has to know of the saves that are not over. */
function described(
  store: Database,
  all: readonly LightTransaction[],
  corrections: readonly string[] = [],
): Save[] {
  const { outbox, pending } = store;
  const left = all.filter(({ _id }) => !pending.is_withdrawn(_id));
  const own = left.filter(({ _id }) => pending.has(_id));
  /** The copies of new records and lines, by their ids. */
  const made = new Map<number, string>();
  for (const { _id } of own) {
    const { made: ids, copies } = pending.note_of(_id)!;
    for (const id of pending.unnamed.has(_id) ? [] : ids)
      made.set(id, copies.find(copy => copy.endsWith(`:${id}`))!);
  }
  const saves = own.map((transaction): Save => {
    const { _id, created_at } = transaction;
    const note = pending.note_of(_id)!;
    const record = record_in(transaction) ?? { id: 0 };
    const key = record_of(store, transaction);
    const rows = rows_in(store, transaction);
    const known = Object.entries({ [key]: { names: note.names ?? [] }, ...note.lines });
    // If the app has ended while it took the save apart, the note still has all rows.
    const written = known.filter(([copy]) => rows.has(copy));
    const values = written.flatMap(([copy, { names }]) =>
      names.map(name => [`${copy} ${name}`, length_of(rows.get(copy)!.values[name])] as const),
    );
    // A new row can lie in the list of another one that an earlier save creates.
    const owners = ids_in(record).flatMap(id => made.get(id) ?? []);
    return {
      id: _id,
      state: outbox.state_of(transaction),
      at: Date.parse(created_at) + (note.order ?? 0),
      record: key,
      copies: [...new Set([...written.map(([copy]) => copy), ...owners])],
      values: new Map(values),
      makes: note.made.flatMap(id => made.get(id) ?? []),
      names: [...named_in(record)].flatMap(id => (id === record.id ? [] : (made.get(id) ?? []))),
      links: note.links ?? [],
      corrects: corrections.includes(_id),
      is_kept: store.refusals.kept.has(transaction._rev),
      may_close: Object.values(record).includes(true),
      may_reopen: Object.entries(record).every(([name, value]) => name === 'id' || value === false),
      is_cut_off: store.uploads.breaks.has(transaction._rev),
      has_parts:
        !(note.refused_first && note.order) &&
        length_of(record) > small_save &&
        parts_of(record, note.made).length > 1,
    };
  });
  return [...saves, ...elsewhere(store, left)];
}

/** Saves for other companies in which the user works. They go on, but only in their company they can be joined. */
function elsewhere(store: Database, all: readonly LightTransaction[]): Save[] {
  const { outbox, pending } = store;
  const others = all.filter(({ _id }) => !pending.has(_id));
  // Only that company knows which ids the server has given to lines.
  const is_stuck = (each: LightTransaction) =>
    each.awaits?.length || !['held', 'sent', 'done', 'slow'].includes(outbox.state_of(each));
  const stuck = others.filter(is_stuck).map(each => record_of(store, each));
  return others.flatMap(each => {
    const record = record_of(store, each);
    if (stuck.includes(record)) return [];
    const { _id: id, created_at } = each;
    const [at, state, copies] = [Date.parse(created_at), outbox.state_of(each), [`elsewhere ${record}`]];
    return { id, at, state, record: copies[0]!, copies, values: new Map(), makes: [], names: [], links: [] };
  });
}

/**
 * Changes saves as the plan says, and notes the rest of it: what the server gets next, and what waits for the user. To be
 * called within `exclusively`, after each save and each answer of the server. `corrections` are saves that the user has just
 * made although former ones of their records are refused.
 */
export async function follow_plan(store: Database, corrections?: readonly string[]): Promise<void> {
  const { outbox, refusals, uploads } = store;
  let all: LightTransaction[];
  let plan: Plan;
  do {
    all = await outbox.all();
    plan = make_plan(described(store, all, corrections));
    if (plan.apart) await take_apart(store, plan.apart);
    if (plan.join) await join(store, plan.join);
    if (plan.replaced) await leave_out(store, plan.replaced);
  } while (plan.apart || plan.join || plan.replaced);
  const words = new Map(all.map(({ _id, error }) => [_id, String(error)]));
  const elsewhere = all.filter(each => !store.pending.has(each._id) && outbox.state_of(each) === 'refused');
  runInAction(() => {
    store.plan = plan;
    refusals.note([...plan.ask, ...elsewhere.map(({ _id }) => _id)].map(id => [id, words.get(id)!]));
  });
  uploads.go_on();
}

/** Sends a save again without some of its values. */
async function leave_out(
  store: Database,
  { save, values, correction }: NonNullable<Plan['replaced']>,
): Promise<void> {
  if (correction) await move(store, correction.save, correction.at);
  const whole = (await store.outbox.read(save))!;
  const record = record_in(whole)!;
  const outline = [...rows_in(store, whole)].flatMap(([copy, { place, values: row }]) => {
    const names = Object.keys(row).filter(name => values.includes(`${copy} ${name}`));
    return names.map(name => [place, { [name]: true }] as const);
  });
  await keep_only(store, whole, outline.length ? without(record, nested(outline)) : record);
}

/** The server has newer values of these records, or has deleted them. Refused saves are sent again without these values. */
export async function replace_refused(store: Database, parts: readonly Part[]): Promise<void> {
  for (const part of parts) {
    const copy = store.get_record_id(part.model, part.values.id);
    const values = written_names(part).map(name => `${copy} ${name}`);
    for (const save of store.pending.transactions_of(copy))
      if (store.refusals.has(save)) await leave_out(store, { save, values });
  }
}

/** Sends a save in parts. The first one keeps its id, because other saves may wait for the record that it creates. */
async function take_apart(store: Database, id: string): Promise<void> {
  const { outbox, pending } = store;
  const save = (await outbox.read(id))!;
  const { _rev, ...whole } = save;
  const note = pending.note_of(id)!;
  const made = new Set(note.made);
  const notes = new Map<string, Note>();
  const documents: PendingTransaction[] = [];
  const { order = 0 } = note;
  // The parts of a part come before the next one.
  const step = order ? 0.01 : 1;
  for (const record of parts_of(record_in(whole)!, note.made)) {
    const _id = notes.size ? new_transaction() : id;
    const own = ids_in(record).filter(each => made.delete(each));
    const rows = rows_in(store, whole, record);
    notes.set(_id, { ...reduced(note, record, rows, own), order: order + (notes.size + 1) * step });
    const args = { ...whole.args, values: { [record.id]: record } };
    const { dependencies, awaits } = await noted(store, [], args.values, own);
    documents.push({ ...whole, _id, args, dependencies, awaits, again_at: undefined });
  }
  // A single photo was what the line or the server didn't take.
  const [large, ...more] = documents.filter(({ args }) => length_of(args.values) > small_save);
  if (large && !more.length && outbox.state_of(save) !== 'held') large.again_at = whole.again_at ?? 0;
  const [first, ...others] = documents as [PendingTransaction, ...PendingTransaction[]];
  // If the app ends before the parts are stored, their rows must not be searched for on the server.
  for (const { _id } of others) await pending.write(_id, { ...notes.get(_id)!, highest: undefined });
  await hold(store, { ...first, _rev }, others, first);
  for (const [part, note] of notes) await pending.write(part, note);
}

/** Gives a save another time. */
async function move(store: Database, id: string, at: number): Promise<void> {
  const save = (await store.outbox.read(id))!;
  await store.pending.write(id, { ...store.pending.note_of(id)!, order: at % 1000 });
  await hold(store, { ...save, created_at: new Date(at).toUTCString() });
}

async function join(store: Database, { saves, at }: NonNullable<Plan['join']>): Promise<void> {
  const { outbox, pending } = store;
  const whole: PendingTransaction[] = [];
  for (const id of saves) whole.push((await outbox.read(id))!);
  const [first, ...others] = whole as [PendingTransaction, ...PendingTransaction[]];
  const record = joined(whole.map(each => record_in(each)!));
  const refused = whole.find(each => outbox.state_of(each) === 'refused');
  const outline = refused && outline_of(record_in(refused)!);
  const { refused_first = outline } = pending.note_of((refused ?? first)._id)!;
  const order = at % 1000 || pending.note_of(first._id)!.order;
  const later = others.map(({ _id }) => _id);
  await pending.join(first._id, later, { refused_first, order });
  const { dependencies, awaits } = await noted(store, [], record, pending.note_of(first._id)!.made);
  const created_at = new Date(at).toUTCString();
  await hold(
    store,
    { ...first, created_at, args: { ...first.args, values: { [record.id]: record } }, dependencies, awaits },
    others.map(deletion_of),
  );
  await pending.clear(later);
}

/** Stores a save that the server doesn't have, to be sent as it is now. `others` are written together with it. */
export async function hold(
  store: Database,
  transaction: PendingTransaction,
  others: readonly Document[] = [],
  more: Pick<PendingTransaction, 'error' | 'again_at'> = { error: undefined, again_at: undefined },
): Promise<void> {
  const held = { ...transaction, status: 'new', doubt: undefined, awaits: transaction.awaits ?? [], ...more };
  // In one write: if the app ends here, values would be lost otherwise, or lines stored twice.
  const written = await store.structure.bulkDocs([held, ...others]);
  const refused = written.find(({ error }) => error);
  if (refused) throw new Error(`The device could not keep a save: ${refused.name}`);
}

/** Sends a save again with what is left of its record, if anything is. */
export async function keep_only(store: Database, save: PendingTransaction, left: StoredRow | undefined) {
  if (left) {
    const note = reduced(store.pending.note_of(save._id)!, left, rows_in(store, save, left));
    await store.pending.write(save._id, note);
    await hold(store, { ...save, args: { ...save.args, values: { [left.id]: left } } });
  } else {
    await store.structure.bulkDocs([deletion_of(save)]);
    await store.pending.clear([save._id]);
  }
}
