import { runInAction } from 'mobx';
import type { StoredRow } from '../../../records/types';
import type { Database } from '../database';
import type { Document, PendingTransaction } from '../documents';
import { noted, record_of, rows_in } from './lines';
import { written_by } from './matching';
import { deletion_of, type LightTransaction, new_transaction } from './outbox';
import { type Note, reduced } from './pending';
import { make_plan, type Plan, type Save } from './plan';
import {
  ids_in,
  is_photo,
  joined,
  length_of,
  named_in,
  nested,
  outline_of,
  parts_of,
  record_in,
  type SavedRows,
  small_save,
  within,
  without,
} from './values';

type Made = Pick<LightTransaction, '_id' | 'created_at'>;

/** When the user made a save. Its parts come one after the other. */
const time_of = ({ pending }: Database, { _id, created_at }: Made): number =>
  time_at({ created_at, order: pending.note_of(_id)?.order });
const time_at = ({ created_at = '', order = 0 }: Pick<Note, 'created_at' | 'order'>) =>
  Date.parse(created_at) + order;

const names_in = (rows: SavedRows) =>
  [...rows].flatMap(([copy, { values }]) => Object.keys(values).map(name => `${copy} ${name}`));

/** What the plan has to know of the saves that are not over. */
function described(store: Database, all: readonly LightTransaction[]): Save[] {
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
    const { _id } = transaction;
    const note = pending.note_of(_id)!;
    const record = record_in(transaction) ?? { id: 0 };
    const key = record_of(store, transaction);
    const rows = rows_in(store, transaction);
    const known = Object.entries({ [key]: { names: note.names ?? [] }, ...note.lines });
    const state = outbox.state_of(transaction);
    // If the app has ended while it took the save apart, the note still has all rows. Of a save that is done, the server may
    // keep no values.
    const written = known.filter(([copy]) => state === 'done' || rows.has(copy));
    const values = written.flatMap(([copy, { names }]) =>
      names.map(name => [`${copy} ${name}`, length_of(rows.get(copy)?.values[name])] as const),
    );
    // A new row can lie in the list of another one that an earlier save creates.
    const owners = ids_in(record).flatMap(id => made.get(id) ?? []);
    const choices = new Map<string, string>();
    for (const [copy, { names }] of written)
      for (const name of names) {
        const value = rows.get(copy)?.values[name];
        if (value === true || (value && note.choices?.includes(name))) choices.set(`${copy} ${name}`, copy);
      }
    const tried = note.tried && {
      at: time_at(note.tried),
      values: new Set(names_in(rows_in(store, transaction, note.tried.added))),
    };
    return {
      id: _id,
      state,
      at: time_of(store, transaction),
      saved_at: transaction.created_at,
      record: key,
      copies: [...new Set([...written.map(([copy]) => copy), ...owners])],
      values: new Map(values),
      makes: note.made.flatMap(id => made.get(id) ?? []),
      names: [...named_in(record)].flatMap(id => (id === record.id ? [] : (made.get(id) ?? []))),
      links: note.links ?? [],
      choices,
      is_photo: store.uploads.photos.has(_id) || is_photo(record),
      owners: note.owners ?? [],
      tried,
      was_tried: note.was_tried,
      is_kept: store.refusals.kept.has(transaction._rev),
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
    each.awaits?.length || !['held', 'sent', 'done', 'broken'].includes(outbox.state_of(each));
  const stuck = others.filter(is_stuck).map(each => record_of(store, each));
  return others.flatMap(each => {
    const record = record_of(store, each);
    if (stuck.includes(record)) return [];
    const { _id: id, created_at } = each;
    const [at, state, copies] = [Date.parse(created_at), outbox.state_of(each), [`elsewhere ${record}`]];
    const is_ticked = Object.values(record_in(each) ?? {}).includes(true);
    const choices = new Map(is_ticked ? [[record, copies[0]!]] : []);
    const none = { saved_at: at, values: new Map(), owners: [], makes: [], names: [], links: [] };
    return { id, at, state, record: copies[0]!, copies, choices, ...none };
  });
}

/**
 * Changes saves as the plan says, and notes the rest of it: what the server gets next, and what waits for the user. To be
 * called within `exclusively`, after each save and each answer of the server.
 */
export async function follow_plan(store: Database): Promise<void> {
  const { outbox, pending, refusals, uploads } = store;
  let all: LightTransaction[];
  let plan: Plan;
  do {
    all = await outbox.all();
    plan = make_plan(described(store, all));
    if (plan.apart) await take_apart(store, plan.apart, parts_of);
    if (plan.split) await split_off(store, plan.split);
    if (plan.join) {
      await join(store, plan.join);
      for (const [id, note] of pending.tried_choices())
        await pending.write(id, { ...note, was_tried: false });
    }
    if (plan.tried) await try_with(store, plan.tried);
    if (plan.out) await take_out(store, plan.out);
    if (plan.replaced) await leave_out(store, plan.replaced);
  } while (plan.apart || plan.split || plan.join || plan.replaced || plan.tried || plan.out);
  const here = all.filter(each => !store.pending.is_withdrawn(each._id) && outbox.state_of(each) !== 'done');
  runInAction(() => {
    store.plan = plan;
    refusals.note(here);
  });
  uploads.go_on();
}

/** Sends a save again without some of its values. */
async function leave_out(store: Database, { save, values }: NonNullable<Plan['replaced']>): Promise<void> {
  const whole = (await store.outbox.read(save))!;
  const record = record_in(whole)!;
  const outline = [...rows_in(store, whole)].flatMap(([copy, { place, values: row }]) => {
    const names = Object.keys(row).filter(name => values.includes(`${copy} ${name}`));
    return names.map(name => [place, { [name]: true }] as const);
  });
  const left = outline.length ? without(record, nested(outline)) : record;
  const { refused_first: first } = store.pending.note_of(save)!;
  const refused_first = first && outline.length ? without(first, nested(outline)) : first;
  await keep_only(store, whole, left, { refused_first });
}

/** What the server has stored of a record or row, by the id of its copy, or has deleted. */
interface Stored {
  copy: string;
  names: readonly string[];
  /** When the user saved it. */
  at: number;
}

/** Sends refused saves of these records and rows again, because the server may take them now. Newer values stay. */
export async function send_refused(store: Database, stored: readonly Stored[]): Promise<void> {
  const { outbox, pending } = store;
  for (const save of await outbox.all()) {
    const note = pending.note_of(save._id);
    if (!note || outbox.state_of(save) !== 'refused') continue;
    const own = stored.filter(({ copy }) => note.copies.includes(copy));
    const later = own.filter(({ at }) => at > time_of(store, save));
    const values = later.flatMap(({ copy, names }) => names.map(name => `${copy} ${name}`));
    const is_concerned = own.length > 0 || stored.some(({ copy }) => note.links?.includes(copy));
    // Nothing that came since could help a save about which the user is asked.
    if (values.length || (is_concerned && !store.plan.ask.includes(save._id)))
      await leave_out(store, { save: save._id, values });
  }
}

/** The same after saves of this device. A row that was added to a refused record concerns that, too. */
export async function follow_saves(store: Database, done: readonly Made[]): Promise<void> {
  const { pending } = store;
  const stored = done.flatMap((each): Stored[] => {
    const { copies, owners = [] } = pending.note_of(each._id)!;
    const at = time_of(store, each);
    const written = copies.map(copy => ({ copy, names: written_by(pending, each._id, copy), at }));
    return [...written, ...owners.map(copy => ({ copy, names: [], at }))];
  });
  await send_refused(store, stored);
}

/** Sends some values of a save after the others. The rows that it makes go first. */
async function split_off(store: Database, { save, values }: NonNullable<Plan['split']>): Promise<void> {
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
async function take_apart(
  store: Database,
  id: string,
  parts: typeof parts_of,
  more: readonly Partial<Note>[] = [],
): Promise<void> {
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
    const { created_at = whole.created_at } = more[notes.size] ?? {};
    notes.set(_id, { ...own_note, ...more[notes.size] });
    const args = { ...whole.args, values: { [record.id]: record } };
    const { dependencies, awaits } = await noted(store, [], args.values, own);
    documents.push({
      ...whole,
      _id,
      created_at,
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

async function join(store: Database, saves: readonly string[], more: Partial<Note> = {}): Promise<void> {
  const { outbox, pending } = store;
  const whole: PendingTransaction[] = [];
  for (const id of saves) whole.push((await outbox.read(id))!);
  const [first, ...others] = whole as [PendingTransaction, ...PendingTransaction[]];
  const record = joined(whole.map(each => record_in(each)!));
  const refused = whole.find(each => outbox.state_of(each) === 'refused');
  const outline = refused && outline_of(record_in(refused)!);
  const { refused_first = outline } = pending.note_of((refused ?? first)._id)!;
  const corrections = joined(whole.map(each => (each === refused ? { id: record.id } : record_in(each)!)));
  // If all of it is corrected, the server must have refused something else.
  const is_corrected = refused_first && !without(refused_first, outline_of(corrections));
  const { order, created_at } = pending.note_of(first._id)!;
  const later = others.map(({ _id }) => _id);
  const note = { refused_first: is_corrected ? undefined : refused_first, order, created_at, ...more };
  await pending.join(first._id, later, note);
  const { dependencies, awaits } = await noted(store, [], record, pending.note_of(first._id)!.made);
  await hold(
    store,
    { ...first, args: { ...first.args, values: { [record.id]: record } }, dependencies, awaits },
    others.map(deletion_of),
  );
  await pending.clear(later);
}

/** Sends a refused save together with a later one of its record, to see whether it lacks that. */
async function try_with(store: Database, saves: readonly string[]): Promise<void> {
  const [refused, later] = await Promise.all(saves.map(id => store.outbox.read(id)));
  const added = outline_of(record_in(later!)!);
  const former = within(record_in(refused!)!, added);
  const { created_at, order } = store.pending.note_of(later!._id)!;
  await join(store, saves, { tried: { added, former, created_at, order } });
}

/** Sends both apart again, each at its own time. */
async function take_out(store: Database, id: string): Promise<void> {
  const { tried, refused_first } = store.pending.note_of(id)!;
  const { added, former, created_at, order } = tried!;
  const parts = (record: StoredRow) => {
    const left = joined([without(record, added) ?? { id: record.id }, former ?? { id: record.id }]);
    // If the app has ended before the two were stored as one, the later save is still there.
    return [left, within(record, added) ?? []].flat();
  };
  await take_apart(store, id, parts, [{ refused_first }, { created_at, order, was_tried: true }]);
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
export async function keep_only(
  store: Database,
  save: PendingTransaction,
  left: StoredRow | undefined,
  more?: Pick<Note, 'refused_first'>,
) {
  if (left) {
    const note = reduced(store.pending.note_of(save._id)!, left, rows_in(store, save, left));
    await store.pending.write(save._id, { ...note, ...more });
    await hold(store, { ...save, args: { ...save.args, values: { [left.id]: left } } });
  } else {
    await store.structure.bulkDocs([deletion_of(save)]);
    await store.pending.clear([save._id]);
  }
}
