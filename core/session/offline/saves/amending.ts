import type { RecordValues, StoredRow } from '../../../records/types';
import { is_object } from '../../requests/answers';
import type { OfflineArgs } from '../../services';
import { NotOffline } from '../copies/selectors';
import type { Database } from '../database';
import type { PendingTransaction } from '../documents';
import { may_exist, noted, type Part } from './lines';
import { deletion_of, is_refused, type LightTransaction, with_dependents } from './outbox';

/** Later values replace earlier ones. The rows of a list are merged, because each save carries only their changes. */
function joined(earlier: unknown, later: unknown): unknown {
  if (!Array.isArray(earlier) || !Array.isArray(later)) return later;
  const among = (rows: unknown[], row: unknown) =>
    is_object(row) ? rows.filter(is_object).find(({ id }) => id === row.id) : undefined;
  const kept = earlier.filter(row => is_object(row) && !among(later, row));
  const merged = later.map(row => {
    const former = among(earlier, row);
    return former ? joined_records([former, row as RecordValues]) : row;
  });
  return [...kept, ...merged];
}

function joined_records(all: readonly RecordValues[]): RecordValues {
  const result: RecordValues = {};
  for (const record of all)
    for (const [name, value] of Object.entries(record)) result[name] = joined(result[name], value);
  return result;
}

/** Several saves as a single one, the oldest first. Their records are keyed by id. */
export function joined_saves(all: readonly { [id: string]: RecordValues }[]) {
  const records: { [id: string]: StoredRow } = {};
  for (const save of all)
    for (const [id, record] of Object.entries(save))
      records[id] = joined_records([records[id] ?? {}, record]) as StoredRow;
  return records;
}

const names_later_one =
  'This names a record that the server can only create after this one. Save this first without it.';

/** Reads a save to change it. Refuses that if the server may have it. */
export async function read_unsent({ outbox }: Database, id: string): Promise<PendingTransaction> {
  const transaction = await outbox.read(id);
  if (transaction && (is_refused(transaction) || (await outbox.open_note(id)))) return transaction;
  throw new NotOffline(may_exist);
}

/** Stores a save that the server doesn't have, to be sent as it is now, in the place of `others`. */
export async function send_anew(
  store: Database,
  { error: _, ...transaction }: PendingTransaction,
  others: readonly LightTransaction[] = [],
) {
  // In one write: if the app ends here, values would be lost otherwise, or lines stored twice.
  const documents = [{ ...transaction, status: 'new' }, ...others.map(deletion_of)];
  const refused = (await store.structure.bulkDocs(documents)).find(({ error }) => error);
  if (refused) throw new Error(`The device could not keep a save: ${refused.name}`);
  await store.outbox.note_open(transaction._id);
  store.refusals.note_corrected(transaction._id);
}

/** Adds changes of its new lines to a save that the server doesn't have. Returns it as it was. */
export async function amend(
  store: Database,
  id: string,
  changes: { [id: string]: StoredRow },
  parts: readonly Part[],
): Promise<PendingTransaction> {
  const { outbox, pending } = store;
  const former = await read_unsent(store, id);
  // The server has created some of the named records since.
  const args = store.with_server_ids(former.args)!;
  const values = joined_saves([(args as OfflineArgs).values ?? {}, changes]);
  const { dependencies, awaits, note } = await noted(store, parts, values, id);
  const builds_on = Object.values(dependencies);
  const dependents = with_dependents(await outbox.all(), [id]);
  if (builds_on.some(each => dependents.has(each))) throw new NotOffline(names_later_one);

  // The server works in the order of these times. A line can name a record that was made after this save.
  const { created_at } = former;
  const time_of = (each: string) => Date.parse(pending.note_of(each)?.created_at ?? '');
  for (const [record, origin] of Object.entries(dependencies))
    if (time_of(origin) > Date.parse(created_at)) awaits.push(Number(record));
  await pending.note(id, { ...note, created_at });
  // The same JSON as in the body of a request.
  const all_args = JSON.parse(JSON.stringify({ ...args, values }));
  const is_held = awaits.length > 0 || former.awaits;
  await send_anew(store, { ...former, args: all_args, dependencies, awaits: is_held ? awaits : undefined });
  return former;
}
