import { runInAction } from 'mobx';
import type { StoredRow } from '../../../records/types';
import type { Database } from '../../database';
import type { Document, PendingTransaction } from '../../documents';
import { described, type Made, time_of } from '../decide/described';
import { files_aside } from '../decide/files-aside';
import { type Change, make_plan, type Plan } from '../decide/plan';
import { noted, rows_in } from '../lines';
import { deletion_of, type LightTransaction, new_transaction } from '../outbox';
import { type Note, reduced } from '../pending';
import {
  ids_in,
  joined,
  length_of,
  nested,
  outline_of,
  parts_of,
  record_in,
  small_save,
  without,
} from '../values';
import { written_by } from './matching';

/**
 * Changes saves as the plan says, and notes the rest of it: what the server gets next, and what waits for the user. To be
 * called within `exclusively`, after each save and each answer of the server.
 */
export async function follow_plan(store: Database): Promise<void> {
  const { outbox, pending, refusals, uploads } = store;
  const files = await files_aside(store);
  let all: LightTransaction[];
  let plan: Plan;
  do {
    all = await outbox.all();
    await store.closing.look_at(new Set(pending.copies_of(pending.own).map(copy => copy.split(':')[0]!)));
    plan = make_plan(described(store, all, files));
    if (plan.change) await carry_out(store, plan.change);
  } while (plan.change);
  const here = all.filter(each => !store.pending.is_withdrawn(each._id) && outbox.state_of(each) !== 'done');
  runInAction(() => {
    store.plan = plan;
    refusals.note(here);
  });
  uploads.go_on();
}

function carry_out(store: Database, change: Change): Promise<void> {
  switch (change.kind) {
    case 'take apart':
      return take_apart(store, change.save, parts_of);
    case 'split off':
      return split_off(store, change.save, change.values);
    case 'join':
      return join(store, change.saves, change.is_whole);
    case 'leave out':
      return leave_out(store, change.save, change.values);
  }
}

/** Sends a save again without some of its values. */
async function leave_out(store: Database, save: string, values: readonly string[]): Promise<void> {
  const whole = (await store.outbox.read(save))!;
  const record = record_in(whole)!;
  const outline = [...rows_in(store, whole)].flatMap(([copy, { place, values: row }]) => {
    const names = Object.keys(row).filter(name => values.includes(`${copy} ${name}`));
    return names.map(name => [place, { [name]: true }] as const);
  });
  // If the app has ended after the first write, these values are gone already.
  const gone = outline.length ? nested(outline) : { id: record.id };
  const { refused_first: first } = store.pending.note_of(save)!;
  await keep_only(store, whole, without(record, gone), { refused_first: first && without(first, gone) });
}

/** What the server has stored of a record or row, by the id of its copy, or has deleted. */
export interface Stored {
  copy: string;
  names: readonly string[];
  /** The copies of the records in whose lists it is a row, such as the trip of a stop. */
  owners: readonly string[];
  /** When the user saved it. */
  at: number;
}

/** Sends refused saves that concern these records and rows again, because the server may take them now. Newer values stay. */
export async function send_refused(store: Database, stored: readonly Stored[]): Promise<void> {
  const { outbox, pending, refusals } = store;
  for (const save of await outbox.all()) {
    const note = pending.note_of(save._id);
    if (!note || outbox.state_of(save) !== 'refused') continue;
    const own = stored.filter(({ copy }) => note.copies.includes(copy));
    const rows = rows_in(store, save);
    const later = own.filter(({ at }) => at > time_of(store, save));
    const values = later.flatMap(({ copy, names }) => {
      const { values: written = {} } = rows.get(copy) ?? {};
      return names.flatMap(name => (name in written ? `${copy} ${name}` : []));
    });
    // A question must not vanish while the user reads it, unless this is the answer.
    const is_told = (at: number) => refusals.is_asking(save._id) && at < refusals.time_of_question(save._id)!;
    const is_concerned = stored.some(
      ({ copy, owners, at }) =>
        !is_told(at) &&
        (note.links?.includes(copy) || [copy, ...owners].some(each => note.copies.includes(each))),
    );
    if (values.length) {
      refusals.note_corrected(save._id);
      await leave_out(store, save._id, values);
    } else if (is_concerned) await hold(store, (await outbox.read(save._id))!);
  }
}

/** The same after saves of this device. */
export async function follow_saves(store: Database, done: readonly Made[]): Promise<void> {
  const { pending } = store;
  const stored = done.flatMap((each): Stored[] => {
    const { copies, owners = [] } = pending.note_of(each._id)!;
    const at = time_of(store, each);
    return copies.map(copy => ({ copy, names: written_by(pending, each._id, copy), owners, at }));
  });
  await send_refused(store, stored);
}

/** Sends saves again that the server has refused, or that were too large. It may take them by now. */
export async function send_again(
  store: Database,
  is_meant: (save: LightTransaction) => boolean = () => true,
): Promise<void> {
  const all = await store.outbox.all();
  for (const { _id } of all.filter(each => store.outbox.needs_user(each) && is_meant(each))) {
    const save = (await store.outbox.read(_id))!;
    const is_large = store.outbox.state_of(save) === 'too large';
    await hold(store, save, [], is_large ? { again_at: 0 } : undefined);
  }
  // At once, because values that the server has since must be left out before the device forgets which ones these are.
  await follow_plan(store);
}

/** Sends some values of a save after the others. The rows that it makes go first. */
async function split_off(store: Database, save: string, values: readonly string[]): Promise<void> {
  const whole = (await store.outbox.read(save))!;
  const { made } = store.pending.note_of(save)!;
  const parts = [false, true].map(is_later => {
    const rows = [...rows_in(store, whole)].flatMap(([copy, { place, values: row }]) => {
      const own = Object.entries(row).filter(([name]) => values.includes(`${copy} ${name}`) === is_later);
      const is_needed = own.length > 0 || (!is_later && made.includes(place.id));
      return is_needed ? [[place, Object.fromEntries(own)] as const] : [];
    });
    return nested(rows);
  });
  await take_apart(store, save, () => parts);
}

/** Sends a save in parts. The first one keeps its id, because other saves may wait for the record that it creates. */
async function take_apart(store: Database, id: string, parts: typeof parts_of): Promise<void> {
  const { outbox, pending } = store;
  const save = (await outbox.read(id))!;
  const { _rev, ...whole } = save;
  const note = pending.note_of(id)!;
  const made = new Set(note.made);
  const notes = new Map<string, Note>();
  const documents: PendingTransaction[] = [];
  const { order = 0 } = note;
  // The parts of a part come before the next one. Times tell whole seconds.
  const step = order % 10 ? 0.001 : order ? 0.1 : 10;
  for (const record of parts(record_in(whole)!, note.made)) {
    const _id = notes.size ? new_transaction() : id;
    const own = ids_in(record).filter(each => made.delete(each));
    const rows = rows_in(store, whole, record);
    const own_note = { ...reduced(note, record, rows, own), order: order + (notes.size + 1) * step };
    notes.set(_id, own_note);
    const args = { ...whole.args, values: { [record.id]: record } };
    const { dependencies, awaits } = await noted(store, [], args.values, own);
    documents.push({
      ...whole,
      _id,
      args,
      dependencies,
      awaits,
      status: 'new',
      again_at: undefined,
    });
  }
  // The line didn't take these photos, or the server didn't take a single one.
  const large = documents.filter(({ args }) => length_of(args.values) > small_save);
  const state = outbox.state_of(save);
  if (state === 'broken' || (state === 'too large' && large.length === 1))
    for (const each of large) each.again_at = whole.again_at ?? 0;
  const [first, ...others] = documents as [PendingTransaction, ...PendingTransaction[]];
  // If the app ends before the parts are stored, their rows must not be searched for on the server.
  for (const { _id } of others) await pending.write(_id, { ...notes.get(_id)!, highest: undefined });
  await hold(store, { ...first, _rev }, others, first);
  for (const [part, note] of notes) await pending.write(part, note);
}

async function join(store: Database, saves: readonly string[], is_whole: boolean): Promise<void> {
  const { outbox, pending } = store;
  const all: PendingTransaction[] = [];
  for (const id of saves) all.push((await outbox.read(id))!);
  const [first, ...others] = all as [PendingTransaction, ...PendingTransaction[]];
  const record = joined(all.map(each => record_in(each)!));
  const refused = all.find(each => outbox.state_of(each) === 'refused');
  const outline = refused && outline_of(record_in(refused)!);
  const { refused_first = outline, refusal: words = String(refused?.error) } = pending.note_of(
    (refused ?? first)._id,
  )!;
  const corrections = joined(all.map(each => (each === refused ? { id: record.id } : record_in(each)!)));
  // If all of it is corrected, the server must have refused something else.
  const is_corrected = refused_first && !without(refused_first, outline_of(corrections));
  const { order, created_at } = pending.note_of(first._id)!;
  const later = others.map(({ _id }) => _id);
  // What the user has added after the question may be their answer. It isn't asked again because of the line.
  const asked_at = store.refusals.time_of_question(first._id) ?? Number.POSITIVE_INFINITY;
  const is_answer = all.some(each => time_of(store, each) > asked_at);
  const refusal = is_whole ? (is_answer ? '' : words) : undefined;
  const note = { refused_first: is_corrected ? undefined : refused_first, order, created_at, refusal };
  await pending.join(first._id, later, note);
  store.refusals.note_corrected(first._id);
  const { dependencies, awaits } = await noted(store, [], record, pending.note_of(first._id)!.made);
  await hold(
    store,
    { ...first, args: { ...first.args, values: { [record.id]: record } }, dependencies, awaits },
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
  const settled = { doubt: undefined, is_answered: undefined };
  const held = { ...transaction, status: 'new', ...settled, awaits: transaction.awaits ?? [], ...more };
  // In one write: if the app ends here, values would be lost otherwise, or lines stored twice.
  const written = await store.structure.bulkDocs([held, ...others]);
  const refused = written.find(({ error }) => error);
  if (refused) throw new Error(`The device could not keep a save: ${refused.name}`);
}

/** Sends a save again with what is left of its record, if anything is. */
export async function keep_only(
  store: Database,
  save: PendingTransaction,
  left: StoredRow | undefined,
  more?: Pick<Note, 'refused_first'>,
) {
  if (left) {
    const note = reduced(store.pending.note_of(save._id)!, left, rows_in(store, save, left));
    // If the app ends between these writes, the note must still tell of all that the save sends.
    await hold(store, { ...save, args: { ...save.args, values: { [left.id]: left } } });
    await store.pending.write(save._id, { ...note, ...more });
  } else {
    await store.structure.bulkDocs([deletion_of(save)]);
    await store.pending.clear([save._id]);
  }
}
