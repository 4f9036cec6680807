import { when } from 'mobx';
import type { RecordId, RecordValues } from '../../records/types';
import { is_object, succeeded } from '../answers';
import type { SentRecords } from '../connection/requests';
import type { OfflineArgs, OfflineRequest } from '../services';
import type { Database } from './database';
import { is_row, type PendingTransaction } from './documents';
import { is_lasting } from './pending';

/** Milliseconds that a command waits for earlier saves to reach the server. */
const longest_wait = 15_000;

/** An answer of the server, and its request. */
export interface Mirrored {
  type: string;
  path: string;
  original_args: OfflineArgs | null | undefined;
  res: unknown;
  /** The value of `Pool.writes` when the request was sent. */
  asked_at?: number;
}

/** True for a record made on this device to which the server has given no id yet. */
const is_unmade = (store: Database, id: unknown): id is RecordId =>
  is_lasting(id) && !store.pending.created.has(id);

/** The id in a search for one record. */
function searched_id({ search }: OfflineArgs): unknown {
  const [clause, ...others] = search ?? [];
  return !others.length && Array.isArray(clause) && clause[0] === 'id' && clause[1] === '='
    ? clause[2]
    : undefined;
}

/**
 * Tells whether the device answers a request although there is a network. The server doesn't know records that were
 * made here, and a save must not overtake an earlier one that waits.
 */
export function answers_itself(
  store: Database,
  { type, path: address, args, doubt }: OfflineRequest,
): boolean {
  const path = store.getPath(address);
  if (!args) return false;
  const model = path === '/app/v1/data/delete' ? store.model_of_route(args.view) : args.model;
  if (!model || !(model in store.pool.models)) return false;
  const transactions = (id: unknown) => store.pending.transactions_of(store.get_record_id(model, id));
  if (type === 'GET') return path === '/app/v1/data/get' && is_unmade(store, Number(searched_id(args)));
  if (path === '/app/v1/data/delete')
    return !!args.ids?.some(
      id => is_unmade(store, id) && transactions(id).some(each => store.refusals.has(each)),
    );
  if (path !== '/app/v1/data/save') return false;
  return (
    !!doubt ||
    Object.values(args.values ?? {}).some(
      ({ id }) => is_lasting(id) || transactions(id).some(each => !store.refusals.has(each)),
    )
  );
}

/** Waits until earlier saves of these records have reached the server. False if they don't. */
export async function has_sent(store: Database, { model, ids }: SentRecords): Promise<boolean> {
  if (!(model in store.pool.models)) return true;
  const { pending, refusals } = store;
  const transactions = ids.flatMap(id => pending.transactions_of(store.get_record_id(model, id)));
  const is_done = (id: string) => !pending.has(id) || refusals.has(id);
  const has_all = () => transactions.every(is_done) && !ids.some(id => is_unmade(store, id));
  const is_hopeless = () => store.connection.offline_mode || transactions.every(is_done);
  if (has_all()) return true;
  await when(() => has_all() || is_hopeless(), { timeout: longest_wait }).catch(() => {});
  return has_all();
}

/** Puts waiting changes over the server's rows, so that the user doesn't think them lost and type them again. */
export async function with_typed(
  store: Database,
  { path, args }: OfflineRequest,
  answer: unknown,
): Promise<unknown> {
  const model = (store.getPath(path) === '/app/v1/data/get' && args?.model) || '';
  // Read once, because outside of an observer this value is computed anew each time.
  const { waiting } = store.pending;
  const is_typed = (row: unknown) =>
    is_row(row) &&
    waiting.has(store.get_record_id(model, row.id)) &&
    store.waiting_state(model, row.id) === 'waiting';
  if (!waiting.size || !Array.isArray(answer) || !answer.some(is_typed)) return answer;
  return Promise.all(
    answer.map(async row => (is_typed(row) ? { ...row, ...(await typed_into(store, model, row.id)) } : row)),
  );
}

async function typed_into(store: Database, model: string, id: RecordId): Promise<RecordValues> {
  const key = store.get_record_id(model, id);
  const [copy] = await store.copies([key]);
  const typed: RecordValues = {};
  for (const transaction of store.pending.transactions_of(key)) {
    const { args } = await store.getDocument<PendingTransaction>(transaction);
    // Lists of rows are left out, because the copy holds only what was changed in each row.
    for (const name of Object.keys(args?.values?.[id] ?? {}))
      for (const each of [name, `${name}.`])
        if (copy && each in copy && !lists_rows(copy[each])) typed[each] = copy[each];
  }
  return typed;
}
const lists_rows = (value: unknown) => Array.isArray(value) && value.some(is_object);

/** Updates the copies and the stored answers with a successful answer of the server. */
export async function mirror(
  store: Database,
  { type, path: address, original_args: args, res, asked_at }: Mirrored,
): Promise<void> {
  const path = store.getPath(address);
  if (type === 'GET') {
    if (path === '/app/v1/data/get') await keep_whole(store, args, res, asked_at);
    return store.answers.keep(path, args, res);
  }
  if (!succeeded(res)) return;
  if (path === '/app/v1/user/context/update') {
    const context = '/app/v1/user/context';
    // Some servers answer only what has changed.
    const former = await store.answers.get(context, {});
    return store.answers.keep(
      context,
      {},
      is_object(res) ? { ...(is_object(former) && former), ...res } : res,
    );
  }
  if (path === '/app/v1/data/save') {
    const model = store.pool.models[args?.model ?? ''];
    if (!model || !is_object(res)) return;
    const answers = Object.entries(res);
    // The answer may also contain rows of the record's lists, which belong to other models.
    const asked = answers.filter(([id]) => Object.hasOwn(args?.values ?? {}, id));
    const rows = (asked.length ? asked : answers).map(([, row]) => row).filter(is_row);
    const values = Object.fromEntries(rows.map(row => [row.id, row]));
    const sent = Object.values(args?.values ?? {});
    const is_refused = sent.some(({ id }) => store.waiting_state(model.name, id) === 'refused');
    await store.exclusively(async () => {
      for (const record of is_refused ? sent : [])
        await store.refusals.note_saved(model.get_record_id(record.id), Object.keys(record));
      await model.save({ values });
    });
    if (!is_refused) return;
    await store.updatePendingTransactionQty();
    // Clears away the refused transactions that this save has corrected completely.
    await store.getDoneTransactions();
  } else if (path === '/app/v1/data/delete') {
    const model = store.pool.models[store.model_of_route(args?.view) ?? ''];
    // A text in place of null says why nothing was deleted.
    if (!model || !args?.ids || (is_object(res) && res.result)) return;
    const ids = args.ids.map(id => model.get_record_id(id));
    await store.exclusively(() => model.delete(ids));
    await store.refusals.give_up(ids.flatMap(id => store.pending.transactions_of(id)));
  }
}

/** Stores a record that was opened in a form. The form shows more of it than the list from which the copy was made. */
async function keep_whole(store: Database, args: Mirrored['original_args'], res: unknown, asked_at?: number) {
  const model = store.pool.models[args?.model ?? ''];
  const [row, ...others] = Array.isArray(res) ? res : [];
  if (!model || !is_row(row) || others.length || searched_id(args ?? {}) === undefined) return;
  if (store.connection.offlineAvailable(args!.view_id!)) await model.bulk_write([row], asked_at);
}
