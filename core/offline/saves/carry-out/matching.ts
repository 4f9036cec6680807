import { made_once } from '../../../expr/common/made-once';
import type { RecordValues, StoredRow } from '../../../records/types';
import { is_same_value, pair_alike } from '../../../session/requests/alike';
import { bare_id, same_id } from '../../../session/requests/answers';
import type { Database } from '../../database';
import type { PendingTransaction, RecordCopy } from '../../documents';
import { is_lasting, members_with_ids } from '../lasting-ids';
import type { Note, PendingWork } from '../pending';
import { length_of, longest_text, places_in } from '../values';

/** The named values of a copy, and the data of the records that they link to. */
export function picked(copy: RecordCopy, names: readonly string[]): RecordValues {
  const all = names.flatMap(name => (name === 'id' ? [] : [name, `${name}.`]));
  return Object.fromEntries(all.filter(name => name in copy).map(name => [name, copy[name]]));
}

/**
 * Adds the sent values to a transaction. Some servers keep only the id of a transaction that is done, and then the
 * device's copies tell what it has sent.
 */
export async function with_args<T extends { _id: string }>(
  store: Database,
  transaction: T,
): Promise<T & Pick<PendingTransaction, 'args' | 'created_at'>> {
  const { args, created_at = '' } = transaction as Partial<PendingTransaction>;
  if (args) return { ...transaction, args, created_at };
  const note = store.pending.note_of(transaction._id);
  const copies = await store.copies(note?.copies.filter(copy => !note.lines?.[copy]) ?? []);
  const values = copies.map((copy): [number, StoredRow] => {
    const sent = note?.sent?.[copy.id] ?? picked(copy, note?.names ?? []);
    return [copy.id, { ...sent, id: copy.id }];
  });
  return {
    ...transaction,
    created_at: note?.created_at ?? '',
    args: { model: copies[0]?.model_, values: Object.fromEntries(values) },
  };
}

/** The fields of a copy that a transaction writes. */
export function written_by(pending: PendingWork, transaction: string, copy: string): readonly string[] {
  const { names = [], lines = {} } = pending.note_of(transaction) ?? {};
  return lines[copy]?.names ?? names;
}

/** The values of a copy that waiting transactions have written. Its other values are the server's. */
export const typed_values = (
  pending: PendingWork,
  copy: RecordCopy,
  transactions = pending.transactions_of(copy._id),
): RecordValues =>
  picked(
    copy,
    transactions.flatMap(id => written_by(pending, id, copy._id)),
  );

const is_plain = (value: unknown) => ['string', 'number', 'boolean'].includes(typeof value);

/** The sent values that can be compared with those of a row. */
const comparable = (sent: RecordValues, row: RecordValues) =>
  Object.entries(sent).filter(
    ([name, value]) => name !== 'id' && name in row && is_plain(value) && !is_lasting(value),
  );
const count_differences = (sent: RecordValues, row: RecordValues): number =>
  comparable(sent, row).filter(([name, value]) => !is_same_value(value, row[name])).length;

/** Whether a row of the server may be the record that was created from these values. */
const is_like = (sent: RecordValues, row: RecordValues): boolean =>
  comparable(sent, row).length > 0 && !count_differences(sent, row);

/** The only row that can be the created record. Undefined when several can. */
function find_made(sent: RecordValues, rows: readonly StoredRow[]): number | undefined {
  const [found, ...others] = rows.filter(row => is_like(sent, row));
  return others.length ? undefined : found?.id;
}

/** Pairs the record that a transaction has created with the server's. */
export function id_given(
  { args, update_records }: Pick<PendingTransaction, 'args' | 'update_records'>,
  rows: readonly StoredRow[],
): [number, number][] {
  const [record, ...others] = Object.values(args.values ?? {});
  if (!record || others.length || !is_lasting(record.id)) return [];
  const changed = update_records?.ids ?? [];
  const is_changed = ({ id }: StoredRow) => !changed.length || changed.includes(id);
  const id = changed.length === 1 ? Number(changed[0]) : find_made(record, rows.filter(is_changed));
  return id ? [[record.id, id]] : [];
}

/** The values of a new copy that are still as they were when it was created. */
function unchanged_values(pending: PendingWork, copy: RecordCopy, names: readonly string[]): RecordValues {
  const origin = pending.origin_of(copy.id);
  const later = pending.transactions_of(copy._id).filter(each => each !== origin);
  const changed = typed_values(pending, copy, later);
  return Object.fromEntries(Object.entries(picked(copy, names)).filter(([name]) => !(name in changed)));
}

/** What a note keeps of the sent values. Without photos and other files, because all notes stay in memory. */
export const values_to_note = (sent: RecordValues): RecordValues =>
  Object.fromEntries(
    Object.entries(sent).filter(([, value]) => is_plain(value) && length_of(value) <= longest_text),
  );

/** The values of the new records and rows in a save, by their ids. */
const new_values = ({ args }: Pick<PendingTransaction, 'args'>): NonNullable<Note['sent']> =>
  Object.fromEntries(
    Object.values(args.values ?? {})
      .flatMap(record => places_in(record))
      .flatMap(([{ id }, values]) => (is_lasting(id) ? [[id, values_to_note(values)]] : [])),
  );

/**
 * Call this right before a save leaves the device. The server may not tell which rows it creates from the save. They are
 * found by these values, among rows that are newer than all that the device has read until now. `newest` keeps the highest
 * ids, so that many saves of one request don't look them up again.
 */
export async function note_sent(
  { pending, pool }: Database,
  save: PendingTransaction,
  newest: Map<string, Promise<number>>,
): Promise<void> {
  const note = pending.note_of(save._id);
  if (!note?.made.length) return;
  const highest = { ...note.highest };
  for (const name of Object.keys(highest))
    highest[name] = await made_once(newest, name, async () => (await pool.models[name]?.newest()) ?? 0);
  await pending.write(save._id, { ...note, highest, sent: new_values(save) });
}

/** The share of values that may differ if the row may also be another one, such as a colleague's. */
export const nearly_same = 0.25;

/**
 * Pairs new rows of lists with the server's, which are among the `rows` that the device didn't know before. The most
 * alike come first, because servers may change what they store: up to `change` of the values.
 */
function ids_of_lines(
  pending: PendingWork,
  { lines = {}, copies: changed = [], sent: noted = {} }: Partial<Note>,
  copies: readonly RecordCopy[],
  rows: readonly StoredRow[],
  created: ReadonlyMap<number, number>,
  change = 1,
): [number, number][] {
  const taken = new Set(copies.map(({ id }) => created.get(id)));
  // The record that was saved with the lines. Later, a line may have been given to another one in its own list.
  const owner = Number(changed.find(copy => !lines[copy])?.split(':')[1]);
  const lost = copies
    .filter(({ _id, id }) => lines[_id] && is_lasting(id) && !created.has(id))
    .sort((one, other) => one.id - other.id)
    .map(copy => {
      const { names, links } = lines[copy._id];
      // The note lacks photos, and those of older versions lack all values.
      const values = { ...unchanged_values(pending, copy, names), ...noted[copy.id] };
      // The server may have created a product since that the line names.
      const sent = members_with_ids(values, pending.created);
      return { copy, names, links, sent };
    });
  const most = Math.max(0, ...lost.map(({ names }) => names.length));
  const free = rows.filter(({ id }) => !taken.has(id));
  const pairs = pair_alike(lost, free, most, ({ copy, links, sent }, row, differences) => {
    const is_linked = links.every(name => {
      const ids = [copy[name], owner].map(id => (is_lasting(id) ? created.get(id) : id));
      // Without the link, the row may belong to another record, so everything must be the same.
      return name in row ? ids.some(id => same_id(bare_id(row[name]), id)) : !differences;
    });
    const allowed = Math.min(differences, comparable(sent, row).length * change);
    return is_linked && count_differences(sent, row) <= allowed;
  });
  return [...pairs].map(([{ copy }, id]) => [copy.id, id]);
}

/** Rows of the server, by model. */
export type Rows = ReadonlyMap<string, readonly StoredRow[]>;

/** The rows that don't belong to another save of this device. */
export const untaken = ({ pending, get_record_id }: Database, rows: Rows): Rows =>
  new Map(
    [...rows].map(([model, all]) => [
      model,
      all.filter(({ id }) => !pending.taken.has(get_record_id(model, id))),
    ]),
  );

/** Adds the ids of all new lines of a transaction to those in `ids`. `fresh` are rows of the server, by model. */
export async function with_ids_of_lines(
  store: Database,
  transaction: Pick<PendingTransaction, '_id' | 'args'>,
  ids: readonly [number, number][],
  fresh: Rows,
  change?: number,
): Promise<[number, number][]> {
  const known: Partial<Note> = store.pending.note_of(transaction._id) ?? {};
  // Notes of older versions lack the sent values.
  const note = { ...known, sent: known.sent ?? new_values(transaction) };
  const lines = await store.copies(Object.keys(note.lines ?? {}));
  // After a lost answer, the user may have added lines that the server can't have.
  const copies = lines.filter(({ id }) => !known.sent || id in known.sent);
  const found = [...ids];
  // Rows are found by the record that they belong to, which may be a new row itself.
  for (let known = -1; known < found.length; ) {
    known = found.length;
    for (const [name, highest] of Object.entries(note.highest ?? {})) {
      const rows = (fresh.get(name) ?? []).filter(({ id }) => id > highest);
      const own = copies.filter(({ model_ }) => model_ === name);
      found.push(...ids_of_lines(store.pending, note, own, rows, new Map(found), change));
    }
  }
  return found;
}

/** Leaves out rows that the server has just made of new ones of this device. Other offline work names the device's own. */
export async function without_twins<Row extends StoredRow>(
  store: Database,
  model: string,
  rows: readonly Row[],
): Promise<readonly Row[]> {
  const { outbox, pending } = store;
  const made = pending.new_copies(model);
  if (!made.size) return rows;
  const here = (await outbox.all()).filter(each => outbox.is_here(each)).map(({ _id }) => _id);
  const may_exist = (key: string) => made.has(key) && !here.includes(made.get(key)!);
  const keys = rows.map(({ id }) => store.get_record_id(model, id)).filter(may_exist);
  const notes = new Map(keys.map(key => [key, pending.note_of(made.get(key)!)!]));
  const highest = Math.min(...[...notes.values()].map(note => note.highest?.[model] ?? 0));
  const newer = rows.filter(({ id }) => id > highest && !pending.taken.has(store.get_record_id(model, id)));
  if (!newer.length) return rows;
  const copies = await store.copies(keys);
  const lines: NonNullable<Note['lines']> = {};
  const sent = Object.assign({}, ...[...notes.values()].map(note => note.sent));
  let change = nearly_same;
  for (const copy of copies) {
    const { lines: own = {}, names = [] } = notes.get(copy._id)!;
    const line = own[copy._id];
    const is_new = (name: string) => name !== 'id' && is_lasting(bare_id(copy[name]));
    // A record that links to one that is not created yet can't exist either. A line is created together with its record.
    lines[copy._id] = line
      ? { ...line, links: line.links.filter(name => !is_new(name)) }
      : { names, links: names.filter(is_new) };
    // A similar record, unlike a similar line of the same record, is probably a colleague's.
    if (!line || line.links.some(is_new)) change = 0;
  }
  const pairs = ids_of_lines(pending, { lines, sent }, copies, newer, pending.created, change);
  return rows.filter(({ id }) => !pairs.some(([, twin]) => twin === id));
}
