import { made_once } from '../../expr/common/made-once';
import type { RecordId, RecordValues, StoredRow } from '../../records/types';
import { is_object } from '../answers';
import type { OfflineArgs, OfflineRequest } from '../services';
import { new_uuid } from '../uuid';
import { amend } from './amending';
import type { Database } from './database';
import { delete_withdrawn, stored_since } from './deletions';
import type { Document, PendingTransaction, RecordCopy, Written } from './documents';
import { may_exist, noted, type Part, split, with_lists } from './lines';
import type { Model } from './models';
import { join_stuck, next_saves } from './one-by-one';
import { deletion_of } from './outbox';
import { is_lasting, members_with_ids, with_lasting_ids } from './pending';
import { as_row } from './rows';
import { NotOffline } from './selectors';
import { id_given, typed_values, with_args, with_ids_of_lines } from './sent';
import { name_of } from './waiting-work';

/** A transaction that the server has carried out. Some servers keep only its id and revision. */
export interface DoneTransaction extends Document {
  args?: OfflineArgs;
  update_records?: PendingTransaction['update_records'];
}

type SentTransaction = DoneTransaction & Pick<PendingTransaction, 'args'>;

export const new_transaction = () => `pending_transactions:${new_uuid()}`;

const secret = /^(authorization|x-auth-.*|cookie)$/i;

export async function register(
  store: Database,
  { type, path, args, headers = {}, doubt }: OfflineRequest,
  parts: readonly Part[] = Object.values(args?.values ?? {}).map(values => ({
    model: args?.model ?? '',
    values,
  })),
  _id = new_transaction(),
  created_at = store.pending.next_time(),
): Promise<Written> {
  const { dependencies, awaits, note } = await noted(store, parts, args?.values);
  const follows = parts.some(({ model, values }) => store.pending.saves_of(`${model}:${values.id}`).length);
  await store.pending.note(_id, { ...note, created_at });
  const transaction: PendingTransaction = {
    _id,
    status: 'new',
    user: store.user,
    created_at,
    doc_type: 'pending_transaction',
    // The server knows who synchronises. A token would be stored here in clear text.
    headers: Object.fromEntries(Object.entries(headers).filter(([name]) => !secret.test(name))),
    type,
    path,
    // The same JSON as in the body of a request.
    args: JSON.parse(JSON.stringify(args ?? {})),
    dependencies,
    ...((awaits || follows) && { awaits: awaits ?? [] }),
    ...(doubt && { doubt }),
  };
  const answer = await store.structure.put(transaction).catch(error => {
    store.pending.forget(_id);
    throw error;
  });
  // The server may already have a save that is in doubt.
  if (!doubt) await store.outbox.note_open(_id);
  await store.updatePendingTransactionQty();
  return answer;
}

/** Saves records on the device. As in the server's answer, they are keyed by the ids in the request. */
export function save_offline(
  store: Database,
  request: OfflineRequest,
): Promise<{ [id: string]: RecordValues }> {
  const { records } = store;
  return store.exclusively(async () => {
    if (store.records !== records) throw new Error('People work for another company by now');
    // The server may have created the record meanwhile. Sent as a new record, it would exist twice.
    const answer = await save_now(store, { ...request, args: store.with_server_ids(request.args) });
    await join_stuck(store);
    return answer;
  });
}

/** The save that creates the line which a field names. Undefined for all other fields. */
const creator_of_line = ({ pending }: Database, [name, value]: [string, unknown]) =>
  name !== 'id' && is_lasting(value) && pending.is_line(value) ? pending.origin_of(value) : undefined;

/** Fields that name a new line of the record itself go into a save of their own, which awaits the line's id. */
async function save_now(store: Database, request: OfflineRequest) {
  const { args } = request;
  const [[key, record] = [], ...others] = Object.entries(args?.values ?? {});
  const own = store.pending.saves_of(store.get_record_id(args?.model ?? '', record?.id));
  const names_own_line = (member: [string, unknown]) => own.includes(creator_of_line(store, member) ?? '');
  const members = Object.entries(record ?? {});
  if (others.length || !members.some(names_own_line)) return save_at_once(store, request);
  const save_those = (is_wanted: (member: [string, unknown]) => boolean) => {
    const values = { [key!]: { ...Object.fromEntries(members.filter(is_wanted)), id: record!.id } };
    return save_at_once(store, { ...request, args: { ...args, values } });
  };
  await save_those(member => !names_own_line(member));
  return save_those(names_own_line);
}

async function save_at_once(store: Database, request: OfflineRequest) {
  // Checked before anything is written, because a save that fails must not be sent later.
  const model = store.pool.get(request.args?.model);
  for (const { id } of Object.values(request.args?.values ?? {})) {
    if (is_lasting(id) && !store.pending.origin_of(id)) throw new NotOffline(stored_since);
    // Only its record can send a new line.
    if (is_lasting(id) && store.pending.is_line(id)) throw new NotOffline(may_exist);
  }
  const { values, sent_as } = with_lasting_ids(request.args?.values ?? {});
  const fresh = new_transaction();
  const sent = new Map<string, { [id: string]: StoredRow }>();
  const parts: Part[] = [];
  for (const [id, record] of Object.entries(values)) {
    const apart = await split(store, model.name, record, fresh);
    for (const [transaction, part] of apart.sent)
      sent.set(transaction, { ...sent.get(transaction), [id]: part });
    parts.push(...apart.parts);
  }
  // Actions save their records first, also if nothing was changed.
  const is_changed = ({ values: { id, ...others }, links = [] }: Part) =>
    Object.keys(others).length > links.length || !(id > 0 || store.pending.origin_of(id));
  const changed = new Set(parts.filter(is_changed).map(({ transaction }) => transaction!));
  // A refused save is sent again together with this one. The server may accept it now.
  if (Object.values(values).some(({ id }) => is_refused_itself(store, model.name, id))) changed.add(fresh);
  if (!changed.size) return unchanged_copies(store, model, values);
  for (const part of parts) if (!changed.has(part.transaction!)) part.transaction = undefined;
  const shown = await with_links(store, parts);
  const replaced: PendingTransaction[] = [];
  let saved: RecordCopy[];
  try {
    for (const id of changed) {
      const changes = sent.get(id)!;
      const own = parts.filter(({ transaction }) => transaction === id);
      if (id === fresh)
        await register(store, { ...request, args: { ...request.args, values: changes } }, own, id);
      else replaced.push(await amend(store, id, changes, own));
    }
    saved = await store.pool.save(shown);
  } catch (error) {
    await take_back(store, fresh, replaced);
    throw error;
  }
  await correct_rows(store, request, parts);
  const rows: StoredRow[] = [];
  for (const copy of saved)
    if (copy.model_ === model.name && sent_as.has(String(copy.id)))
      rows.push(await with_lists(store, model.name, as_row(copy) as StoredRow));
  return Object.fromEntries(
    (await model.shown_in(undefined, rows)).map(row => [sent_as.get(String(row.id)) ?? row.id, row]),
  );
}

const is_refused_itself = ({ pending, refusals }: Database, model: string, id: RecordId) =>
  pending.saves_of(`${model}:${id}`).some(each => refusals.has(each));

/** Rows that were refused in a list of their own may be corrected within their record. Saves them there, too. */
export async function correct_rows(store: Database, request: OfflineRequest, parts: readonly Part[]) {
  for (const { model, values, links } of parts) {
    if (!links || !is_refused_itself(store, model, values.id)) continue;
    const own = Object.fromEntries(Object.entries(values).filter(([name]) => !links.includes(name)));
    const args = { ...request.args, model, values: { [values.id]: own as StoredRow } };
    await save_now(store, { ...request, args });
  }
}

async function unchanged_copies(store: Database, model: Model, values: { [id: string]: StoredRow }) {
  const copies = await store.copies(Object.keys(values).map(id => store.get_record_id(model.name, id)));
  const rows = await model.shown_in(undefined, copies.map(as_row) as StoredRow[]);
  return { ...values, ...Object.fromEntries(rows.map(row => [row.id, row])) };
}

/** The save has failed, so nothing of it may be sent. */
async function take_back(store: Database, id: string, replaced: readonly PendingTransaction[]) {
  const current = new Map((await store.outbox.all()).map(each => [each._id, each]));
  const made = current.get(id);
  await store.structure.bulkDocs([
    ...replaced.map(each => ({ ...each, _rev: current.get(each._id)?._rev })),
    ...(made ? [deletion_of(made)] : []),
  ]);
  store.pending.forget(id);
  await store.updatePendingTransactionQty();
}

const names_new_line =
  '"{name}" names a new line that the server doesn\'t have yet. Choose something else or nothing for now, and the line once everything is sent.';

/** Adds the data of linked records. A save sends only their ids, but lists show their names. */
export async function with_links(store: Database, parts: readonly Part[]): Promise<Part[]> {
  const result: Part[] = [];
  // Many rows have the same fields.
  const fields = new Map<string, ReturnType<typeof store.fields_handler.getFieldByName>>();
  for (const { model, values, links: own, transaction } of parts) {
    const { master_view } = store.pool.get(model);
    const links: RecordValues = {};
    for (const [name, value] of Object.entries(values)) {
      if (name === 'id' || name.endsWith('.') || `${name}.` in values) continue;
      const read = () => store.fields_handler.getFieldByName(name, master_view);
      const field = await made_once(fields, `${model}.${name}`, read);
      if (!field.target_model) continue;
      // The save that creates a line sends it without an id, so no other of its rows can name it.
      const is_sibling = (id: unknown) => {
        const creator = creator_of_line(store, [name, id]);
        return !!creator && (creator === transaction || store.refusals.has(creator));
      };
      if (own && !own.includes(name) && transaction && [value].flat().some(is_sibling))
        throw new NotOffline(names_new_line, String(field.description || name));
      const rows = await store.linked_records(field.target_model, [value].flat());
      if (!Array.isArray(value)) links[`${name}.`] = rows[0] ?? null;
      else if (rows.length === value.length) links[`${name}.`] = rows;
    }
    const shown: StoredRow = { ...values, ...links };
    result.push({ model, values: shown, transaction });
    if (!is_lasting(values.id)) continue;
    // The server names its records. Pickers need a name before it has this one.
    const [copy] = await store.copies([store.get_record_id(model, values.id)]);
    const { rec_name: _, ...all }: RecordValues = { ...copy, ...shown };
    shown.rec_name = name_of(store, model, all);
  }
  return result;
}

/** The copies that wait for none but these transactions. */
export async function free_copies(store: Database, transactions: readonly string[]): Promise<RecordCopy[]> {
  const copies = await store.copies(store.pending.copies_of(transactions));
  return copies.filter(copy => store.pending.left_of(copy).every(id => transactions.includes(id)));
}

/**
 * Finds transactions that have a note but no document, because the app ended while it cleared up. Call this within
 * `exclusively`, or it also finds a save that is being stored.
 */
async function find_cleared({ pending, outbox }: Database): Promise<DoneTransaction[]> {
  const known = new Set((await outbox.all()).map(({ _id }) => _id));
  return pending.own.filter(id => !known.has(id) && !pending.is_withdrawn(id)).map(_id => ({ _id }));
}

/**
 * Clears up after the transactions that the server has carried out, and updates their copies. The records are read
 * from the server first. If that fails, everything stays as it is until the next synchronisation.
 */
export async function finish_done(store: Database): Promise<void> {
  const rows = await store.views.query('pending_transactions/done_ids');
  const all = rows.map(({ id, value }): DoneTransaction => ({ ...(is_object(value) && value), _id: id }));
  await delete_withdrawn(
    store,
    all.filter(({ _id }) => store.pending.is_withdrawn(_id)),
  );
  // Transactions of other devices stay, because only those devices know which copies they have changed.
  const done = all.filter(({ _id }) => store.pending.has(_id) && !store.pending.is_withdrawn(_id));
  done.push(...(await store.exclusively(() => find_cleared(store))));
  // Without the menu, no model seems to have copies, and all of these would be deleted.
  if (done.length && !store.connection.routes_loaded) throw new Error('The menu has not been read');
  const sent = await Promise.all(done.map(each => with_args(store, each)));
  // A model whose records can't be read, perhaps for lack of access, must not hold up the others.
  const models = [...new Set(sent.map(({ args }) => args.model))];
  const ends = await Promise.allSettled(
    models.map(model =>
      finish(
        store,
        sent.filter(({ args }) => args.model === model),
      ),
    ),
  );
  // Whatever became of the others, the next saves of their records must go on, also those for other companies.
  const ids = all.map(({ _id }) => _id);
  await store.exclusively(async () => store.structure.bulkDocs(await next_saves(store, ids)));
  for (const end of ends) if (end.status === 'rejected') throw end.reason;
}

/** The record made offline by `origin` is on the server. Its `later` saves, which have not left, and the copies go on there. */
export async function go_on_there(
  store: Database,
  model: Model,
  origin: string,
  [made, id]: readonly [number, number],
  later: readonly string[],
): Promise<void> {
  const { pending } = store;
  const ids = new Map([[made, id]]);
  const [former, copy] = [made, id].map(each => model.get_record_id(each)) as [string, string];
  const renamed = pending.rename(former, copy);
  const notes = await store.copies([...renamed.keys()]);
  await store.records.bulkDocs([
    pending.created_document(origin, [[made, id]]),
    ...notes.map(note => ({ ...note, ...renamed.get(note._id) })),
  ]);
  const stored = await model.stored([former, copy]);
  const typed = stored.get(former);
  const transactions = pending.transactions_of(copy);
  // The rows of its lists, and other records that name it.
  const others = await store.copies(pending.copies_of([origin, ...later]).filter(each => each !== copy));
  const copies = others.map(each => members_with_ids(each, ids) as RecordCopy);
  if (typed) copies.push({ ...typed, _deleted: true });
  if (typed && transactions.length) {
    const { origin_transaction: _, _rev, ...values } = typed;
    copies.push({
      ...model.compose({ ...values, id }, stored.get(copy)),
      related_transactions: transactions,
    });
  }
  await store.pool.write(copies);
}

async function finish(store: Database, given: readonly SentTransaction[]): Promise<void> {
  const { pending, records } = store;
  if (!given.length) return;
  const asked_at = store.pool.writes;
  const known = await store.copies(pending.copies_of(given.map(({ _id }) => _id)));
  const fresh = await read_again(store, given, known);

  await store.exclusively(async () => {
    // The user has switched to another company.
    if (store.records !== records) return;
    // One of these records was deleted offline meanwhile. The next attempt deletes it on the server first.
    if (given.some(({ _id }) => pending.is_withdrawn(_id))) return;
    const done = await go_on_with_created(store, given, fresh);
    const ids = done.map(({ _id }) => _id);
    // Saves may have changed a copy meanwhile.
    const copies = await store.copies(pending.copies_of(ids));
    const waiting = new Set(copies.map(({ _id }) => _id));
    for (const [name, rows] of fresh) {
      const model = store.pool.get(name);
      const stored = await model.stored(rows.map(({ id }) => model.get_record_id(id)));
      const documents: RecordCopy[] = [];
      for (const row of rows) {
        const id = model.get_record_id(row.id);
        const copy = stored.get(id);
        const is_done = waiting.delete(id);
        // The record was saved or deleted while it was being read, so the device knows better.
        if (!is_done && model.is_newer(id, asked_at)) continue;
        const left = pending.transactions_of(id).filter(each => !ids.includes(each));
        // The user sees and corrects what was typed.
        const typed = copy && left.length ? await typed_values(store, copy, left) : {};
        documents.push({
          ...model.compose({ ...row, ...typed }, copy && unmarked(copy)),
          ...(left.length && { related_transactions: left }),
        });
      }
      await model.write(documents);
    }
    // These records were made on the device, or deleted on the server. Other saves may still need their copies.
    const is_free = ({ _id }: RecordCopy) => pending.transactions_of(_id).every(each => ids.includes(each));
    const gone = copies.filter(copy => waiting.has(copy._id) && is_free(copy));
    await store.pool.write(gone.map(copy => ({ ...copy, _deleted: true })));
    await delete_done(store, done, fresh, copies);
  });
  store.on_sent(known);
}

/**
 * The later saves of new records go on with the server's ids. Returns the transactions to clear away: if the id can't be
 * found, the server needs the first save until it has carried out the next one, which names it in its `dependencies`.
 */
async function go_on_with_created(
  store: Database,
  done: readonly SentTransaction[],
  fresh: ReadonlyMap<string, StoredRow[]>,
): Promise<SentTransaction[]> {
  const { outbox, pending } = store;
  const given = new Map(done.flatMap(each => id_given(each, fresh.get(each.args.model ?? '') ?? [])));
  const held = new Set((await outbox.all()).flatMap(({ _id, awaits }) => (awaits ? _id : [])));
  const ready: SentTransaction[] = [];
  for (const each of done) {
    const model = store.pool.models[each.args.model ?? ''];
    const [made] = Object.values(each.args.values ?? {}).flatMap(({ id }) => (is_lasting(id) ? id : []));
    const copy = store.get_record_id(each.args.model ?? '', made);
    const later = pending.transactions_of(copy).filter(id => !done.some(({ _id }) => _id === id));
    const id = given.get(made!);
    if (later.length) {
      if (!model || !id || !later.every(each => held.has(each))) continue;
      await go_on_there(store, model, each._id, [made!, id], later);
    }
    ready.push(each);
  }
  return ready;
}

function unmarked({
  origin_transaction: _origin,
  related_transactions: _related,
  ...copy
}: RecordCopy): RecordCopy {
  return copy;
}

/** The records that the transactions changed, by model, as the server has them now. */
async function read_again(store: Database, done: readonly SentTransaction[], copies: readonly RecordCopy[]) {
  const wanted = new Map<string, Set<RecordId>>();
  const want = (name: string | undefined, ids: readonly RecordId[]) => {
    if (!name || !(name in store.pool.models)) return;
    wanted.set(name, new Set([...(wanted.get(name) ?? []), ...ids]));
  };
  for (const { update_records: updated } of done) {
    if (updated) want(store.model_of_route(updated.view), updated.ids ?? []);
  }
  for (const { model_, id } of copies) if (!is_lasting(id)) want(model_, [id]);
  const fresh = new Map<string, StoredRow[]>();
  for (const [name, ids] of wanted) fresh.set(name, await store.pool.get(name).fetch([...ids]));
  // The server doesn't say which rows of lists it has created, and perhaps not which records. They are among its newest.
  // The device may have loaded them with their list since, so the search starts at the id noted before.
  const highest = new Map<string, number>();
  for (const { _id, args, update_records } of done) {
    const note = store.pending.note_of(_id);
    const is_unnamed =
      !update_records?.ids?.length && Object.values(args.values ?? {}).some(({ id }) => is_lasting(id));
    const known = { ...(is_unnamed && { [args.model ?? '']: Number.POSITIVE_INFINITY }), ...note?.highest };
    for (const [name, id] of Object.entries(known))
      if (name !== args.model || is_unnamed) highest.set(name, Math.min(id, highest.get(name) ?? id));
  }
  for (const [name, id] of highest) {
    const model = store.pool.models[name];
    if (!model) continue;
    const rows = await model.fetch_newer(Number.isFinite(id) ? id : await model.newest());
    fresh.set(name, [...(fresh.get(name) ?? []), ...rows]);
  }
  return fresh;
}

/** The ids that the server has given to the records and lines of a transaction. */
function ids_made(
  store: Database,
  transaction: SentTransaction,
  fresh: ReadonlyMap<string, StoredRow[]>,
  copies: readonly RecordCopy[],
) {
  const given = id_given(transaction, fresh.get(transaction.args.model ?? '') ?? []);
  return with_ids_of_lines(given, store.pending.note_of(transaction._id) ?? {}, copies, fresh);
}

async function delete_done(
  store: Database,
  done: readonly SentTransaction[],
  fresh: ReadonlyMap<string, StoredRow[]>,
  copies: readonly RecordCopy[],
) {
  const created: Document[] = [];
  for (const transaction of done) {
    const ids = ids_made(store, transaction, fresh, copies);
    if (ids.length) created.push(store.pending.created_document(transaction._id, ids));
  }
  const known = new Map((await store.copies(created.map(({ _id }) => _id))).map(each => [each._id, each]));
  await store.records.bulkDocs(created.map(each => ({ ...known.get(each._id), ...each })));
  const ids = done.map(({ _id }) => _id);
  const left = done.filter(({ _rev }) => _rev);
  await store.structure.bulkDocs([...left.map(deletion_of), ...(await next_saves(store, ids))]);
  await store.pending.clear(ids);
  await store.updatePendingTransactionQty();
}
