import type { Json } from '../../expr/types';
import type { RecordValues } from '../../records/types';
import { isRecord } from '../answers';
import type { OfflineRequest } from '../services';
import { translated } from '../translated';
import type { Database } from './database';
import { type Document, documents_of, type Written } from './documents';
import { is_lasting, lasting_ids_in } from './pending';

const is_refused = ({ status, error }: Document) => status !== 'done' && !!error && typeof error === 'string';

/** Long enough to be read by somebody who is busy with something else. */
const shown_for = 20_000;

/** Writes that the server has refused stay on the device: whoever made them is told why, once in a session. */
export class Refusals {
  private readonly told = new Set<string>();

  constructor(private readonly store: Database) {}

  /** Says everything again that still is refused. */
  repeat() {
    this.told.clear();
  }

  async tell(): Promise<void> {
    const { connection, pending, structure } = this.store;
    const lines: string[] = [];
    for (const transaction of (await documents_of(structure, 'pending_transactions')).filter(is_refused)) {
      const { _id, created_at, error } = transaction;
      if (this.told.has(_id + created_at)) continue;
      this.told.add(_id + created_at);
      const [copy] = await this.store.copies(pending.copies_of([_id]));
      const name = copy?.rec_name || copy?.name;
      lines.push(typeof name === 'string' ? `${name}: ${error}` : error);
    }
    if (!lines.length) return;
    const intro = translated(connection.locale, 'The server refused what you saved offline. Correct it:');
    const message = [intro, ...new Set(lines)].join('\n');
    connection.notifications.addSnack({ message, level: 'error', timeout: shown_for });
  }
}

/** Later values over earlier ones. The rows of a list carry only what was changed in them. */
function joined(earlier: Json, later: Json): Json {
  if (!Array.isArray(earlier) || !Array.isArray(later)) return later;
  return later.map(row => {
    const former = isRecord(row) && earlier.find(each => isRecord(each) && each.id === row.id);
    return former ? { ...former, ...row } : row;
  });
}

function joined_records(all: readonly RecordValues[]): RecordValues {
  const result: RecordValues = {};
  for (const record of all)
    for (const [name, value] of Object.entries(record)) result[name] = joined(result[name], value);
  return result;
}

/**
 * A save of a record whose former save was refused corrects that one: alone it would lack what was refused, or wait
 * for ever for a record that is never made. Answers nothing where there is nothing to correct.
 */
export async function correct_refused(
  store: Database,
  { args, path, type }: OfflineRequest,
): Promise<{ written: Written; former: Document } | undefined> {
  const [record, ...others]: RecordValues[] = Object.values(args.values);
  if (!record || others.length) return undefined;
  const copy = store.get_record_id(args.model, record.id);
  const names = store.pending.transactions_of(copy);
  const all = (await documents_of(store.structure, 'pending_transactions'))
    .filter(({ _id }) => names.includes(_id))
    .sort((one, other) => Date.parse(one.created_at) - Date.parse(other.created_at));
  const former = all.find(each => is_refused(each) && each.type === type && each.path === path);
  if (!former) return undefined;

  const sent = (transaction: Document): RecordValues => transaction.args.values[record.id] ?? {};
  // What else was typed for a record that was never made waits for it, and must not bring older values back.
  const waiting = all.filter(each => each !== former && each.status !== 'done');
  const wanted = new Set([former, ...waiting].flatMap(each => Object.keys(sent(each))));
  const latest = joined_records([...all.map(sent), record]);
  const values = Object.fromEntries(
    Object.entries(latest).filter(([name]) => wanted.has(name) || name in record),
  );
  const { error: _error, ...kept } = former;
  const made: number[] = [];
  const dependencies = { ...former.dependencies };
  for (const id of lasting_ids_in(values)) {
    const origin = store.pending.origin_of(id);
    if (!origin) made.push(id);
    else if (!names.includes(origin)) dependencies[id] = origin;
  }
  // They go out before the one that they wait for, which sets them off.
  for (const each of waiting) {
    const own = Object.keys(sent(each)).map(name => [name, latest[name]]);
    const changed = { ...each.args.values, [record.id]: Object.fromEntries(own) };
    const { error: _, ...rest } = each;
    if (is_lasting(record.id) || is_refused(each))
      await store.structure.put({ ...rest, status: 'new', args: { ...each.args, values: changed } });
  }
  const written = await store.structure.put({
    ...kept,
    status: 'new',
    created_at: store.pending.next_time(),
    args: JSON.parse(
      JSON.stringify({ ...former.args, ...args, values: { ...former.args.values, [record.id]: values } }),
    ),
    dependencies,
  });
  store.pending.made_by(former._id, made);
  store.views.forget('pending_transactions');
  await store.updatePendingTransactionQty();
  return { written, former };
}
