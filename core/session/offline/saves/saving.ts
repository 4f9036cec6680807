import { made_once } from '../../../expr/common/made-once';
import { new_uuid } from '../../../expr/common/uuid';
import type { RecordValues, StoredRow } from '../../../records/types';
import type { OfflineRequest } from '../../services';
import type { Model } from '../copies/models';
import { as_row } from '../copies/rows';
import { NotOffline } from '../copies/selectors';
import type { Database } from '../database';
import type { PendingTransaction, RecordCopy, Written } from '../documents';
import { amend } from './amending';
import { stored_since } from './deletions';
import { may_exist, noted, type Part, rows_of, split, with_lists } from './lines';
import { join_stuck } from './one-by-one';
import { deletion_of } from './outbox';
import { is_lasting, with_lasting_ids } from './pending';
import { name_of } from './waiting-work';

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
  const follows = parts.some(
    ({ model, values }) => store.pending.transactions_of(`${model}:${values.id}`).length,
  );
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
    ...((awaits.length || follows) && { awaits }),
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
  const save = () =>
    store.exclusively(async () => {
      if (store.records !== records) throw new Error('People work for another company by now');
      // The server may have created the record meanwhile. Sent as a new record, it would exist twice.
      const answer = await save_now(store, { ...request, args: store.with_server_ids(request.args) });
      await join_stuck(store);
      return answer;
    });
  return save().catch(async error => {
    if (error.source !== may_exist) throw error;
    // With a network, the server is about to say what became of the new line. Then it can be changed.
    const { model = '', values = {} } = request.args ?? {};
    await store.has_sent({ model, ids: Object.values(values).map(({ id }) => id) });
    return save();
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

async function save_at_once(store: Database, request: OfflineRequest, is_repeated = false) {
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
  const is_refused = ({ id }: StoredRow) =>
    store.pending.saves_of(`${model.name}:${id}`).some(each => store.refusals.has(each));
  if (Object.values(values).some(is_refused)) changed.add(fresh);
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
  // A line may be refused in both places. Each correction is only saved once more.
  if (!is_repeated) await correct_elsewhere(store, request, parts);
  const rows: StoredRow[] = [];
  for (const copy of saved)
    if (copy.model_ === model.name && sent_as.has(String(copy.id)))
      rows.push(await with_lists(store, model.name, as_row(copy) as StoredRow));
  return Object.fromEntries(
    (await model.shown_in(undefined, rows)).map(row => [sent_as.get(String(row.id)) ?? row.id, row]),
  );
}

/**
 * A line can be refused within its record and corrected in a list of its own, or the other way round. Saves the correction
 * in both places, so that it is joined with what was refused.
 */
export async function correct_elsewhere(store: Database, request: OfflineRequest, parts: readonly Part[]) {
  const { outbox, pending, refusals } = store;
  for (const { model, values, links } of parts) {
    const copy = store.get_record_id(model, values.id);
    const is_elsewhere = (id: string) => !!pending.note_of(id)!.lines?.[copy] === !links;
    const [refused] = pending.transactions_of(copy).filter(id => refusals.has(id) && is_elsewhere(id));
    if (!refused) continue;
    const { args } = (await outbox.all()).find(({ _id }) => _id === refused)!;
    const [owner] = Object.values(args.values!);
    const [list] = rows_of(owner!).find(([, rows]) => rows.some(({ id }) => id === values.id)) ?? [];
    const own = Object.fromEntries(Object.entries(values).filter(([name]) => !links?.includes(name)));
    const record = (links ? own : { id: owner!.id, [list!]: [own] }) as StoredRow;
    const again = { ...request.args, model: args.model, values: { [record.id]: record } };
    await save_at_once(store, { ...request, args: again }, true);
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
