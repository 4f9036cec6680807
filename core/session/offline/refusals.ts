import type { RecordValues } from '../../records/types';
import { isRecord } from '../answers';
import type { OfflineRequest } from '../services';
import { translated } from '../translated';
import type { Database } from './database';
import { documents_of, type PendingTransaction, type Written } from './documents';
import { is_lasting, lasting_ids_in } from './pending';
import { shown } from './selectors';

const is_refused = ({ status, error }: PendingTransaction) =>
  status !== 'done' && !!error && typeof error === 'string';

/**
 * Writes that the server has refused stay on the device until a person decides. They are told once in a session, with
 * what was typed: without network nobody sees what the server holds, and with it nobody sees what the device holds.
 */
export class Refusals {
  private readonly told = new Set<string>();
  private refused = new Set<string>();

  constructor(private readonly store: Database) {}

  /** Says everything again that still is refused. */
  repeat() {
    this.told.clear();
  }
  has(transaction: string): boolean {
    return this.refused.has(transaction);
  }

  async tell(): Promise<void> {
    const { locale, notifications } = this.store.connection;
    const refused = (
      await documents_of<PendingTransaction>(this.store.structure, 'pending_transactions')
    ).filter(is_refused);
    this.refused = new Set(refused.map(({ _id }) => _id));
    const news = refused.filter(({ _id, created_at }) => !this.told.has(_id + created_at));
    if (!news.length) return;
    for (const { _id, created_at } of news) this.told.add(_id + created_at);
    const t = (text: string) => translated(locale, text);
    const parts = await Promise.all(news.map(transaction => this.describe(transaction)));
    const discard = async () => {
      await this.give_up(news.map(({ _id }) => _id));
      return true;
    };
    notifications.addDialog({
      message: [t('The server refused what you saved offline.'), ...parts].join('\n\n'),
      actions: [
        { name: t('Keep'), color: 'primary', callback: () => true },
        { name: t('Discard'), color: 'warning_border', callback: discard },
      ],
    });
  }

  /** Whose save it was, what the server says, and what was typed. */
  private async describe({ _id, error, args }: PendingTransaction): Promise<string> {
    const { store } = this;
    const [copy] = await store.copies(store.pending.copies_of([_id]));
    const model = store.pool.models[args.model ?? ''];
    const lines: string[] = [];
    for (const name of Object.keys(Object.values(args.values ?? {})[0] ?? {})) {
      const value = copy && shown(copy, name);
      if (name === 'id' || value === '' || !['string', 'number'].includes(typeof value)) continue;
      const field = await store.fields_handler.getFieldByName(name, model?.master_view);
      if (field.description) lines.push(`${field.description}: ${value}`);
    }
    const title = copy?.rec_name || copy?.name;
    return [typeof title === 'string' ? `${title}: ${error}` : error, ...lines].join('\n');
  }

  /** Those that can only follow them go as well, and the records that were never made. */
  async give_up(given: readonly string[]): Promise<void> {
    const { store } = this;
    const changed = await store.exclusively(async () => {
      const all = await documents_of<PendingTransaction>(store.structure, 'pending_transactions');
      // One that was corrected meanwhile is on its way again.
      const gone = new Set(all.filter(is_refused).flatMap(({ _id }) => (given.includes(_id) ? _id : [])));
      for (let size = -1; size < gone.size; ) {
        size = gone.size;
        for (const { _id, dependencies } of all)
          if (Object.values(dependencies ?? {}).some(origin => gone.has(origin))) gone.add(_id);
      }
      const ids = [...gone];
      const copies = await store.copies(store.pending.copies_of(ids));
      const notes = await store.copies(ids);
      for (const copy of copies) {
        const model = store.pool.get(copy.model_);
        const related_transactions = copy.related_transactions?.filter(id => !gone.has(id));
        const never_made = is_lasting(copy.id) && gone.has(copy.origin_transaction ?? '');
        if (never_made) await model.delete([copy]);
        else await model.write([{ ...copy, related_transactions }]);
      }
      await store.records.bulkDocs(notes.map(note => ({ ...note, _deleted: true })));
      await store.structure.bulkDocs(
        all.filter(({ _id }) => gone.has(_id)).map(document => ({ ...document, _deleted: true })),
      );
      for (const id of ids) store.pending.forget(id);
      store.views.forget('pending_transactions');
      return copies.filter(({ id }) => id > 0);
    });
    await store.updatePendingTransactionQty();
    for (const { model_, id } of changed) await store.pool.get(model_).getUpdatedRecords([id]);
    // What was done already may have waited for these.
    await store.getDoneTransactions();
  }
}

/** Later values over earlier ones. The rows of a list carry only what was changed in them. */
function joined(earlier: unknown, later: unknown): unknown {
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
): Promise<{ written: Written; former: PendingTransaction } | undefined> {
  const [record, ...others] = Object.values(args?.values ?? {});
  if (!record || others.length) return undefined;
  // With a network people see, and correct, what the server holds.
  if (!store.connection.offline_mode && !is_lasting(record.id)) return undefined;
  const copy = store.get_record_id(args?.model ?? '', record.id);
  const names = store.pending.transactions_of(copy);
  const all = (await documents_of<PendingTransaction>(store.structure, 'pending_transactions'))
    .filter(({ _id }) => names.includes(_id))
    .sort((one, other) => Date.parse(one.created_at) - Date.parse(other.created_at));
  const former = all.find(each => is_refused(each) && each.type === type && each.path === path);
  if (!former) return undefined;

  const sent = (transaction: PendingTransaction): RecordValues => transaction.args.values?.[record.id] ?? {};
  // What else was typed for a record that was never made waits for it, and must not bring older values back.
  const waiting = all.filter(each => each !== former && each.status !== 'done');
  // What a later save has brought to the server is there, and may have been changed again.
  const last = new Map(all.flatMap(each => Object.keys(sent(each)).map(name => [name, each] as const)));
  const latest = joined_records([...all.map(sent), record]);
  const values = Object.fromEntries(
    Object.entries(latest).filter(([name]) => name in record || last.get(name)?.status !== 'done'),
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
