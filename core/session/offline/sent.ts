import type { RecordValues, StoredRow } from '../../records/types';
import { is_object } from '../answers';
import type { Database } from './database';
import { type Document, documents_of, type PendingTransaction, type RecordCopy } from './documents';
import { is_lasting } from './pending';

/** The named values of a copy, and the data of the records that they link to. */
export function picked(copy: RecordCopy, names: readonly string[]): RecordValues {
  const all = names.flatMap(name => (name === 'id' ? [] : [name, `${name}.`]));
  return Object.fromEntries(all.filter(name => name in copy).map(name => [name, copy[name]]));
}

/**
 * Adds the sent values to a transaction. Some servers keep only the id of a transaction that is done, and then the
 * device's copies tell what it has sent.
 */
export async function with_args<T extends Document>(
  store: Database,
  transaction: T,
): Promise<T & Pick<PendingTransaction, 'args' | 'created_at'>> {
  const { args, created_at = '' } = transaction as Partial<PendingTransaction>;
  if (args) return { ...transaction, args, created_at };
  const note = store.pending.note_of(transaction._id);
  const copies = await store.copies(note?.copies ?? []);
  const values = copies.map((copy): [number, StoredRow] => {
    const sent = Object.entries(picked(copy, note?.names ?? [])).filter(([name]) => !name.endsWith('.'));
    return [copy.id, { ...Object.fromEntries(sent), id: copy.id }];
  });
  return {
    ...transaction,
    created_at: note?.created_at ?? '',
    args: { model: copies[0]?.model_, values: Object.fromEntries(values) },
  };
}

/** The values of a copy that these transactions have written. Its other values are the server's. */
export async function typed_values(
  store: Database,
  copy: RecordCopy,
  transactions: readonly string[],
): Promise<RecordValues> {
  const typed: RecordValues = {};
  for (const id of transactions) {
    const transaction = await store.getDocument(id);
    if (!transaction._id) continue;
    const { args } = await with_args(store, transaction as Document);
    Object.assign(typed, picked(copy, Object.keys(args.values?.[copy.id] ?? {})));
  }
  return typed;
}

export async function read_transactions(store: Database): Promise<PendingTransaction[]> {
  const all = await documents_of<PendingTransaction>(store.structure, 'pending_transactions');
  return Promise.all(all.map(transaction => with_args(store, transaction)));
}

/** Whether a row of the server may be the record that was created from these values. */
function is_like(sent: RecordValues, row: RecordValues): boolean {
  const plain = Object.entries(sent).filter(
    ([name, value]) =>
      name !== 'id' &&
      name in row &&
      ['string', 'number', 'boolean'].includes(typeof value) &&
      !is_lasting(value),
  );
  const is_equal = ([name, value]: [string, unknown]) =>
    typeof value === 'number' && typeof row[name] === 'number'
      ? Math.abs(value - row[name]) < 0.01
      : String(value).trim() === String(row[name] ?? '').trim();
  return plain.length > 0 && plain.every(is_equal);
}

/** The only row that can be the created record. Undefined when several can. */
function find_made(sent: RecordValues, rows: readonly StoredRow[]): number | undefined {
  const [found, ...others] = rows.filter(row => is_like(sent, row));
  return others.length ? undefined : found?.id;
}

/**
 * Pairs the lasting ids in a transaction with the server's ids. The server creates the rows of a record's lists in the
 * order in which they were sent.
 */
export function ids_given(
  { args, update_records }: Pick<PendingTransaction, 'args' | 'update_records'>,
  rows: readonly StoredRow[],
): [number, number][] {
  const [record, ...others] = Object.values(args.values ?? {});
  if (!record || others.length) return [];
  const changed = update_records?.ids ?? [];
  const is_changed = ({ id }: StoredRow) => !changed.length || changed.includes(id);
  const made_id = () =>
    changed.length === 1 ? Number(changed[0]) : find_made(record, rows.filter(is_changed));
  const id = is_lasting(record.id) ? made_id() : record.id;
  if (!id) return [];
  const pairs: [number, number][] = is_lasting(record.id) ? [[record.id, id]] : [];
  const stored = rows.find(row => row.id === id);
  for (const [name, value] of Object.entries(record)) {
    const made = Array.isArray(value)
      ? value.filter(row => is_object(row) && is_lasting(row.id)).map(row => row.id as number)
      : [];
    const real: number[] = Array.isArray(stored?.[name]) ? stored[name] : [];
    const known = new Set(Array.isArray(value) ? value.map(row => row?.id ?? row) : []);
    const added = real.filter(row => typeof row === 'number' && !known.has(row)).sort((a, b) => a - b);
    if (made.length && made.length === added.length)
      for (const [at, row] of made.sort((a, b) => a - b).entries()) pairs.push([row, added[at]]);
  }
  return pairs;
}
