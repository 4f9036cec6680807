import { made_once } from '../../expr/common/made-once';
import type { RecordValues, StoredRow } from '../../records/types';
import { NotOffline } from '../../session/connection/answer-offline';
import type { Doubt } from '../../session/connection/requests';
import { in_background } from '../../session/requests/background';
import type { OfflineRequest } from '../../session/services';
import { as_row } from '../copies/rows';
import type { Database } from '../database';
import type { PendingTransaction, RecordCopy, Written } from '../documents';
import { name_of } from './ask/waiting-work';
import { follow_plan } from './carry-out/follow-plan';
import { values_to_note } from './carry-out/matching';
import { stored_since } from './deletions';
import { is_lasting, with_lasting_ids } from './lasting-ids';
import { noted, type Part, type SentPart, split, with_lists } from './lines';
import { deletion_of, new_transaction } from './outbox';
import { nested } from './values';
import { by_transaction, type Entry } from './ways';

const secret = /^(authorization|x-auth-.*|cookie)$/i;

/** Stores a save on this device until the server can get it. */
export async function register(
  store: Database,
  { type, path, args, headers = {}, doubt }: OfflineRequest,
  parts: readonly Part[] = Object.values(args?.values ?? {}).map(values => ({
    model: args?.model ?? '',
    values,
  })),
  _id = new_transaction(),
): Promise<Written> {
  const created_at = store.pending.next_time();
  const { dependencies, awaits, note } = await noted(store, parts, args?.values);
  // The device may have read the new rows since the first attempt.
  Object.assign(note.highest, doubt?.newest);
  await store.pending.note(_id, { ...note, created_at, sent: doubt?.sent });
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
    awaits,
    ...(doubt && { doubt: doubt.search, is_answered: doubt.is_answered }),
  };
  const answer = await store.structure.put(transaction);
  await store.updatePendingTransactionQty();
  return answer;
}

/** Saves records on the device. As in the server's answer, they are keyed by the ids in the request. */
export async function save_offline(
  store: Database,
  request: OfflineRequest,
): Promise<{ [id: string]: RecordValues }> {
  const { records } = store;
  const saved = await store.exclusively(() => {
    if (store.records !== records) throw new Error('People work for another company by now');
    // The server may have created the record meanwhile. Sent as a new record, it would exist twice.
    return save_now(store, { ...request, args: store.with_server_ids(request.args) });
  });
  // The network may have returned before the server could be searched for this record.
  if (request.doubt && !store.connection.offline_mode) in_background(store.getDoneTransactions());
  return saved;
}

/** Names the rows of the first attempt by the ids that they have on this device. */
function with_ids_of_device(doubt: Doubt, sent_as: ReadonlyMap<string, string>): Doubt {
  const { sent } = doubt;
  if (!sent) return doubt;
  const rows = [...sent_as].filter(([, key]) => key in sent);
  return { ...doubt, sent: Object.fromEntries(rows.map(([id, key]) => [id, values_to_note(sent[key])])) };
}

async function save_now(store: Database, request: OfflineRequest) {
  // Checked before anything is written, because a save that fails must not be sent later.
  const model = store.pool.get(request.args?.model);
  for (const { id } of Object.values(request.args?.values ?? {}))
    if (is_lasting(id) && !store.pending.origin_of(id)) throw new NotOffline(stored_since);
  const { values, sent_as } = with_lasting_ids(request.args?.values ?? {});
  const doubt = request.doubt && with_ids_of_device(request.doubt, sent_as);
  const parts: SentPart[] = [];
  for (const record of Object.values(values)) parts.push(...(await split(store, model.name, record)));
  const entries = await by_transaction(store, parts);
  const shown = await with_links(store, parts);
  let saved: RecordCopy[];
  try {
    for (const entry of entries) await store_entry(store, { ...request, doubt }, entry);
    saved = await store.pool.save(shown);
  } catch (error) {
    await take_back(store, entries);
    throw error;
  }
  await follow_plan(store);
  const rows: StoredRow[] = [];
  for (const copy of saved)
    if (copy.model_ === model.name && copy.id in values)
      rows.push(await with_lists(store, model.name, as_row(copy) as StoredRow));
  return Object.fromEntries(
    (await model.shown_in(undefined, rows)).map(row => [sent_as.get(String(row.id)) ?? row.id, row]),
  );
}

async function store_entry(store: Database, request: OfflineRequest, { id, former, parts }: Entry) {
  const row = nested(parts.map(({ place, sent }) => [place, sent] as const));
  const is_changed = parts.some(({ place }) => !place.owner);
  const { args } = former ? (await store.outbox.read(former._id))! : request;
  await register(
    store,
    { ...request, args: { ...args, values: { [row.id]: row } }, doubt: former ? undefined : request.doubt },
    is_changed ? parts : [{ model: args?.model ?? '', values: { id: row.id } }, ...parts],
    id,
  );
}

/** The save has failed, so nothing of it may be sent. */
async function take_back(store: Database, entries: readonly Entry[]) {
  const ids = entries.map(({ id }) => id);
  const made = (await store.outbox.all()).filter(({ _id }) => ids.includes(_id));
  await store.structure.bulkDocs(made.map(deletion_of));
  for (const id of ids) store.pending.forget(id);
  await store.updatePendingTransactionQty();
}

/** Adds the data of linked records. A save sends only their ids, but lists show their names. */
export async function with_links(store: Database, parts: readonly Part[]): Promise<Part[]> {
  const result: Part[] = [];
  // Many rows have the same fields.
  const fields = new Map<string, ReturnType<typeof store.fields_handler.getFieldByName>>();
  for (const { values, ...part } of parts) {
    const { model } = part;
    const known = store.pool.get(model);
    const { master_view } = known;
    const links: RecordValues = {};
    for (const [name, value] of Object.entries(values)) {
      if (name === 'id' || name.endsWith('.') || `${name}.` in values) continue;
      const read = () => store.fields_handler.getFieldByName(name, master_view);
      const field = await made_once(fields, `${model}.${name}`, read);
      if (!field.target_model) continue;
      const rows = await store.linked_records(field.target_model, [value].flat());
      if (!Array.isArray(value)) links[`${name}.`] = rows[0] ?? null;
      else if (rows.length === value.length) links[`${name}.`] = rows;
    }
    const shown: StoredRow = { ...values, ...links };
    result.push({ ...part, values: shown });
    if (!is_lasting(values.id)) continue;
    // The server names its records. Pickers need a name before it has this one.
    const [copy] = await store.copies([store.get_record_id(model, values.id)]);
    const { rec_name: _, ...all }: RecordValues = { ...copy, ...shown };
    const list = { view_id: master_view };
    known.list ??= (await store.answers.get('/app/v1/view/definition', list)) as typeof known.list;
    shown.rec_name = name_of(store, model, all);
  }
  return result;
}
