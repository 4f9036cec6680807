import type { StoredRow } from '../../../records/types';
import { ask_about_twin } from '../../../session/notices/questions';
import { is_same_value } from '../../../session/requests/alike';
import { Failure } from '../../../session/requests/failures';
import { ask, is_text, list_of } from '../../../session/requests/reading';
import { is_session_over } from '../../../session/session-owner';
import type { Database } from '../../database';
import { is_row, type PendingTransaction } from '../../documents';
import { is_lasting, members_with_ids, with_ids } from '../lasting-ids';
import { rows_in } from '../lines';
import { with_known_ids } from '../outbox';
import { nested, record_in } from '../values';
import { take_over_ids } from './finishing';
import { follow_plan, hold, keep_only } from './follow-plan';
import { nearly_same, type Rows, untaken, with_ids_of_lines } from './matching';

/**
 * A new record whose first save got no answer may be on the server. It waits on the device until the server was
 * searched for it. If a similar record was found, the user says whether it is the same.
 */
export async function settle_doubts(store: Database): Promise<void> {
  const { asked } = store;
  for (const transaction of await store.outbox.all()) {
    const { _id, doubt, args } = transaction;
    if (!doubt || asked.has(_id) || !store.pending.has(_id)) continue;
    const model = store.pool.models[args.model ?? ''];
    // The user has no such records offline now. This one waits until they do.
    if (!model) continue;
    if (!doubt.length) {
      await release(store, _id, await read_newest(store, _id));
      continue;
    }
    const { master_view: view_id } = model;
    const context = is_text(args._user_context) ? args._user_context : undefined;
    const search = { model: args.model, view_id, search: doubt, order: [['id', 'DESC']], limit: 1 };
    const options = { server_only: true, context };
    const found = await ask(store.connection, '/data/get', search, list_of(is_row), options);
    // If another user has signed in since, the search has only seen what that user may see.
    if (is_session_over(store) || (found instanceof Failure && found.kind !== 'refused'))
      throw new Error('The server could not be asked');
    // The user may have switched to another company. The question is asked when they return.
    await store.following_company;
    if (!store.pending.has(_id)) continue;
    const twin = found instanceof Failure ? undefined : found[0];
    if (!twin && !(found instanceof Failure)) await release(store, _id);
    else {
      const rows: Rows = twin ? await read_newest(store, _id) : new Map();
      asked.add(_id);
      ask_about(store, _id, twin, rows);
    }
  }
}

/** The server's newest rows. A save whose answer got lost may have created some of them. */
async function read_newest(store: Database, transaction: string): Promise<Rows> {
  const rows = new Map<string, StoredRow[]>();
  for (const [name, highest] of Object.entries(store.pending.note_of(transaction)?.highest ?? {})) {
    const model = store.pool.models[name];
    if (model) rows.set(name, await model.fetch_newer(highest));
  }
  return rows;
}

/** Removes the doubt. The server has these new lines already, and nothing else of the save. */
async function release(store: Database, id: string, rows: Rows = new Map()) {
  await store.exclusively(async () => {
    const transaction = await store.outbox.read(id);
    if (!transaction) return;
    // Rows that the device knows from an answer can't come from a save without one.
    const free = transaction.is_answered ? rows : untaken(store, rows);
    await take_over_ids(store, id, await with_ids_of_lines(store, transaction, [], free, nearly_same));
    await hold(store, transaction);
    await follow_plan(store);
  });
}

function ask_about(store: Database, id: string, twin: StoredRow | undefined, rows: Rows) {
  const take_twin = async () => {
    await store.following_company;
    if (store.pending.has(id)) return twin && take_as(store, id, twin, rows);
    store.asked.delete(id);
  };
  ask_about_twin(store.connection, twin, () => release(store, id), take_twin);
}

/** The share of values that may have changed in a line since the server has stored it with its record. */
const half = 0.5;

/** What was added to the waiting record, or changed, since the save whose answer got lost. */
function changed_since(
  store: Database,
  save: PendingTransaction,
  twin: StoredRow,
  rows: Rows,
  ids: ReadonlyMap<number, number>,
): StoredRow {
  // The search for the record has the values that were sent, and the list from which the twin comes may lack some.
  const sent = Object.fromEntries((save.doubt ?? []).map(([name, , value]) => [name, value]));
  const changed = [...rows_in(store, save)].flatMap(([copy, { place, values }]) => {
    const all = rows.get(copy.split(':')[0]!) ?? [];
    const stored = place.owner ? all.find(({ id }) => id === ids.get(place.id)) : { ...sent, ...twin };
    const left = Object.entries(values).filter(
      ([name, value]) => !is_same_value(with_ids(value, ids), stored?.[name], 0),
    );
    return left.length || !place.owner || !stored ? [[place, Object.fromEntries(left)] as const] : [];
  });
  return members_with_ids(nested(changed), ids) as StoredRow;
}

/**
 * Treats the waiting record as a record of the server, its `twin`. Later changes to it are sent there, and so is what
 * the lost save didn't contain yet. `rows` are the server's newest.
 */
async function take_as(store: Database, origin: string, twin: StoredRow, rows: Rows) {
  const model = await store.exclusively(async () => {
    const save = await store.outbox.read(origin);
    const record = save && record_in(save);
    if (!record || !is_lasting(record.id)) return;
    const pairs = await with_ids_of_lines(store, save, [[record.id, twin.id]], untaken(store, rows), half);
    const left = changed_since(store, save, twin, rows, new Map(pairs));
    await take_over_ids(store, origin, pairs);
    await keep_only(store, with_known_ids(store, save), Object.keys(left).length > 1 ? left : undefined);
    await follow_plan(store);
    return save.args.model;
  });
  if (!model) return;
  await store.updatePendingTransactionQty();
  for (const [name, found] of rows) await store.pool.models[name]?.bulk_write(found);
  await store.pool.models[model]?.getUpdatedRecords([twin.id]);
  store.on_sent();
}
