import type { RecordValues, StoredRow } from '../../../records/types';
import { ask_about_twin } from '../../notices/questions';
import { bare_id } from '../../requests/answers';
import { Failure } from '../../requests/failures';
import { ask, is_text, list_of } from '../../requests/reading';
import { is_session_over } from '../../session-owner';
import type { Database } from '../database';
import { is_row, type PendingTransaction } from '../documents';
import { go_on_there } from './finishing';
import { rows_of, split } from './lines';
import { next_saves, with_known_ids } from './one-by-one';
import { deletion_of, type LightTransaction } from './outbox';
import { is_lasting, members_with_ids, with_ids } from './pending';
import { new_transaction, register, with_links } from './saving';
import { nearly_same, with_ids_of_lines } from './sent';

/**
 * A new record whose first save got no answer may be on the server. It waits on the device until the server was
 * searched for it. If a similar record was found, the user says whether it is the same.
 */
export async function settle_doubts(store: Database, asked: Set<string>): Promise<void> {
  for (const transaction of await store.outbox.all()) {
    const { _id, doubt, args } = transaction;
    if (!doubt || asked.has(_id) || !store.pending.has(_id)) continue;
    const model = store.pool.models[args.model ?? ''];
    // The user has no such records offline now. This one waits until they do.
    if (!model) continue;
    if (!doubt.length) {
      const ids = await find_ids(store, _id, await read_newest(store, _id), [], nearly_same);
      await release(store, _id, new Map(ids));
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
      ask_about(store, transaction, asked, twin, rows);
    }
  }
}

/** Rows of the server by model. */
type Rows = ReadonlyMap<string, readonly StoredRow[]>;

/** The server's newest rows. A save whose answer got lost may have created some of them. */
async function read_newest(store: Database, transaction: string): Promise<Rows> {
  const rows = new Map<string, StoredRow[]>();
  for (const [name, highest] of Object.entries(store.pending.note_of(transaction)?.highest ?? {})) {
    const model = store.pool.models[name];
    if (model) rows.set(name, await model.fetch_newer(highest));
  }
  return rows;
}

/** Adds the ids of new lines that the server has already to those in `given`. */
async function find_ids(
  store: Database,
  transaction: string,
  rows: Rows,
  given: [number, number][],
  change: number,
): Promise<[number, number][]> {
  const note = store.pending.note_of(transaction)!;
  const copies = await store.copies(Object.keys(note.lines ?? {}));
  return with_ids_of_lines(given, note, copies, rows, change);
}

/** Removes the doubt. The change starts a synchronisation, which sends the record. */
async function release(store: Database, id: string, found: ReadonlyMap<number, number> = new Map()) {
  await store.exclusively(async () => {
    const transaction = await store.outbox.read(id);
    if (!transaction) return;
    const { doubt: _, ...settled } = transaction;
    await store.structure.put({ ...settled, args: members_with_ids(transaction.args, found) });
  });
}

function ask_about(
  store: Database,
  { _id, args }: LightTransaction,
  asked: Set<string>,
  twin: StoredRow | undefined,
  rows: Rows,
) {
  const made = Object.values(args.values ?? {})[0].id;
  const take_twin = async () => {
    await store.following_company;
    if (store.pending.has(_id)) return twin && take_as(store, _id, args.model!, made, twin, rows);
    asked.delete(_id);
  };
  ask_about_twin(store.connection, twin, () => release(store, _id), take_twin);
}

/** The share of values that may have changed in a line since the server has stored it with its record. */
const half = 0.5;

/** What was added to the waiting record, or changed, since the save whose answer got lost. */
async function changed_since(
  store: Database,
  { _id, args, doubt = [] }: PendingTransaction,
  twin: StoredRow,
  rows: Rows,
): Promise<StoredRow> {
  const [record] = Object.values(args.values!);
  const ids = new Map(await find_ids(store, _id, rows, [[record.id, twin.id]], half));
  // The search for the record has the values that were sent, and the list from which the twin comes may lack some.
  const sent = Object.fromEntries(doubt.map(([name, , value]) => [name, value]));
  const stored = new Map<number, RecordValues>([[record.id, { ...sent, ...twin }]]);
  for (const copy of Object.keys(store.pending.note_of(_id)?.lines ?? {})) {
    const [model, id] = copy.split(':');
    const line = rows.get(model)?.find(row => row.id === ids.get(Number(id)));
    if (line) stored.set(Number(id), line);
  }
  const is_same = (value: unknown, other: unknown) =>
    String(with_ids(value, ids) ?? '') === String(bare_id(other) ?? '');
  const left_of = (sent: StoredRow): StoredRow => {
    const row = stored.get(sent.id);
    if (!row) return sent;
    const lists = new Map(rows_of(sent));
    const left = Object.entries(sent).flatMap(([name, value]): [string, unknown][] => {
      const lines = lists.get(name)?.map(each => left_of(each as StoredRow));
      const changed = lines?.filter(each => Object.keys(each).length > 1);
      return (changed ? changed.length : !is_same(value, row[name])) ? [[name, changed ?? value]] : [];
    });
    return { ...Object.fromEntries(left), id: sent.id };
  };
  return members_with_ids(left_of(record), ids) as StoredRow;
}

/**
 * Treats the waiting record as a record of the server, its `twin`. Later changes to it are sent there, and so is what
 * the lost save didn't contain yet. `rows` are the server's newest.
 */
async function take_as(
  store: Database,
  origin: string,
  name: string,
  made: number,
  twin: StoredRow,
  rows: Rows,
) {
  const { pending } = store;
  const model = store.pool.get(name);
  const { id } = twin;
  let highest: { [model: string]: number } = {};
  await store.exclusively(async () => {
    const all = await store.outbox.all();
    const first = await store.outbox.read(origin);
    if (!first || !is_lasting(made)) return;
    const later = all.filter(each => each._id !== origin && each.dependencies?.[made]).map(({ _id }) => _id);
    const changed = await changed_since(store, first, twin, rows);
    const { lines = {}, highest: newest = {} } = pending.note_of(origin) ?? {};
    highest = newest;
    pending.forget(origin);
    const rest = new_transaction();
    const { sent, parts } = await split(store, name, changed, rest);
    const has_more = Object.keys(sent.get(rest)!).length > 1;
    const { doubt: _, ...request } = {
      ...first,
      args: { ...first.args, values: { [id]: sent.get(rest)! } },
    };
    if (has_more) await register(store, request, parts, rest, first.created_at);
    await go_on_there(store, model, origin, [made, id], later);
    const waiting = (await store.outbox.read_all(later)).filter(({ awaits }) => !awaits);
    const others = waiting.map(each => with_known_ids(store, each));
    await store.structure.bulkDocs([deletion_of(first), ...others, ...(await next_saves(store, [origin]))]);
    await pending.clear([origin]);
    // The server has the rows of its lists, too.
    const lines_sent = await store.copies(Object.keys(lines));
    await store.pool.write(lines_sent.map(row => ({ ...row, _deleted: true })));
    if (has_more) await store.pool.save(await with_links(store, parts.slice(1)));
  });
  await store.updatePendingTransactionQty();
  await model.getUpdatedRecords([id]);
  for (const [line, last] of Object.entries(highest)) {
    const rows = store.pool.models[line];
    if (rows && rows !== model) await rows.bulk_write(await rows.fetch_newer(last));
  }
  store.on_sent();
}
