import { when } from 'mobx';
import type { RecordValues, StoredRow } from '../records/types';
import type { SentRecords } from '../session/connection/requests';
import { is_object, same_id, succeeded } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import type { OfflineArgs, OfflineRequest } from '../session/services';
import { parts_of, stored_in } from './answered-saves';
import { day_defaults } from './copies/day-defaults';
import { with_files } from './copies/files';
import type { Database } from './database';
import { is_row } from './documents';
import { discard } from './saves/ask/discarding';
import { follow_plan, send_refused } from './saves/carry-out/follow-plan';
import { picked, typed_values, without_twins } from './saves/carry-out/matching';
import { files_aside } from './saves/decide/files-aside';
import { is_lasting, lasting_ids_in } from './saves/lasting-ids';
import { without_outdated } from './saves/outdated';
import type { RecordOfFile } from './unsent-files';

/** Milliseconds that a command waits for the next of the earlier saves to reach the server. */
const longest_wait = 15_000;

const still_waiting = 'Earlier changes are still on their way to the server. Try again in a moment.';

/** An answer of the server, and its request. */
export interface Mirrored {
  type: string;
  path: string;
  original_args: OfflineArgs | null | undefined;
  res: unknown;
  /** The value of `Pool.writes` when the request was sent. */
  asked_at?: number;
}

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
export async function answers_itself(
  store: Database,
  { type, path: address, args, doubt }: OfflineRequest,
): Promise<boolean> {
  const path = store.getPath(address);
  if (!args) return false;
  const model = path === '/app/v1/data/delete' ? store.model_of_route(args.view) : args.model;
  if (!model || !(model in store.pool.models)) return false;
  if (type === 'GET')
    return path === '/app/v1/data/get' && store.pending.is_unmade(Number(searched_id(args)));
  if (path === '/app/v1/data/delete') {
    const { outbox, pending } = store;
    const ids = args.ids?.filter(id => pending.is_unmade(id)) ?? [];
    // Once the save that creates a line has left the device, only the server can delete the line.
    const saves = ids.flatMap(id =>
      pending.is_line(id) ? pending.origin_of(id) : pending.transactions_of(store.get_record_id(model, id)),
    );
    return (await outbox.all()).some(each => saves.includes(each._id) && outbox.is_here(each));
  }
  if (path !== '/app/v1/data/save') return false;
  const ids = Object.values(args.values ?? {}).map(({ id }) => id);
  const { own, others } = await saves_before(store, { model, ids });
  const names_unmade = () => [...lasting_ids_in(args.values)].some(id => store.pending.is_unmade(id));
  if (doubt || ids.some(is_lasting) || own.length + others.length > 0 || names_unmade()) return true;
  // Two forms can change the same row, two levels apart, so an earlier change of a row may be on its way.
  const waiting = new Set(store.pending.copies_of([...store.plan.moving]));
  const { values = {} }: OfflineArgs = waiting.size ? store.with_server_ids(args) : {};
  const parts = await Promise.all(Object.values(values).map(record => parts_of(store, model, record)));
  return parts.flat().some(({ model, values }) => waiting.has(store.get_record_id(model, values.id)));
}

/**
 * The waiting saves of these records, and those of others that must arrive before, such as of stops before their trip. Files
 * that were put aside are among the others.
 */
async function saves_before(store: Database, { model, ids }: SentRecords) {
  const { get_record_id, pending, plan } = store;
  // An open form may still have the id that a record had on this device.
  const copies = ids.map(id => get_record_id(model, pending.created.get(Number(id)) ?? id));
  const referring = copies.flatMap(copy => pending.referring_to(copy));
  const own = [...new Set(copies.flatMap(copy => pending.transactions_of(copy)))];
  const others = referring.filter(id => plan.moving.has(id) || plan.undecided.has(id));
  for (const { id, record, links } of await files_aside(store))
    if ([record, ...links].some(copy => copies.includes(copy))) others.push(id);
  return { own, others };
}

/** To be called when a file is put aside, and when it doesn't wait any more. The server may then take refused saves. */
export async function note_file(store: Database, { model, id, owners = [] }: RecordOfFile): Promise<void> {
  await store.exclusively(async () => {
    const copy = store.get_record_id(model, id);
    await send_refused(store, [{ copy, names: [], owners, at: Number.POSITIVE_INFINITY }]);
    await follow_plan(store);
  });
}

/** Waits until earlier saves of these records have reached the server. False if they don't. */
export async function has_sent(store: Database, records: SentRecords): Promise<boolean> {
  if (!(records.model in store.pool.models)) return true;
  const before = await saves_before(store, records);
  const all = [...before.own, ...before.others];
  // Saves lose their notes once they are done. Files have none.
  const saves = new Set(all.filter(id => store.pending.has(id)));
  const is_left = (id: string) => store.plan.moving.has(id) && (store.pending.has(id) || !saves.has(id));
  const count_left = () => all.filter(is_left).length;
  const is_over = () => store.connection.offline_mode || !count_left();
  // The saves of a record go one by one, which can take longer than all of them at once.
  for (let left = Number.POSITIVE_INFINITY; !is_over() && count_left() < left; ) {
    left = count_left();
    await when(() => is_over() || count_left() < left, { timeout: longest_wait }).catch(() => {});
  }
  const { own, others } = await saves_before(store, records);
  // Other work, such as a deletion, doesn't need the saves that wait for the user.
  const is_stuck = others.length > 0 || (records.is_whole && own.length > 0);
  return !count_left() && !is_stuck && !records.ids.some(id => store.pending.is_unmade(id));
}

/**
 * Whether the server may begin work on these records. If not, the user knows why. Refused saves are sent again first,
 * because the server may take them now. If it doesn't, the user decides whether the work begins without them.
 */
export async function may_begin(store: Database, records: SentRecords): Promise<boolean> {
  const { connection, refusals } = store;
  if (records.is_whole) await refusals.send_again(records);
  if (await has_sent(store, records)) return true;
  const { own, others } = await saves_before(store, records);
  const is_coming = others.length > 0 || own.some(id => store.plan.moving.has(id));
  const is_unknown = connection.offline_mode || records.ids.some(id => store.pending.is_unmade(id));
  if (own.length && !is_coming && !is_unknown) return refusals.may_leave_out(own);
  store.say(refusals.reason_to_wait(records) ?? still_waiting, 'error');
  return false;
}

/**
 * Puts waiting changes over the server's rows, so that the user doesn't think them lost and type them again. Also those
 * that have reached the server since `asked_at`, the value of `Pool.writes` at the request: the rows may be older.
 */
export async function with_typed(
  store: Database,
  { path, args }: OfflineRequest,
  answer: unknown,
  asked_at: number,
): Promise<unknown> {
  const asked = store.getPath(path);
  const model = (asked === '/app/v1/data/get' && args?.model) || '';
  // Read once, because outside of an observer this value is computed anew each time.
  const { waiting } = store.pending;
  const has_changed = waiting.size > 0 || store.pool.writes > asked_at;
  if (!has_changed || !Array.isArray(answer)) return answer;
  if (asked === '/app/v1/field/field_options') return [...(await new_options(store, args!)), ...answer];
  const rows = await Promise.all(
    answer.map(async row => {
      const key = is_row(row) && store.get_record_id(model, row.id);
      const is_newer = key && store.pool.models[model]?.is_newer(key, asked_at);
      if (!key || !(is_newer || waiting.has(key))) return row;
      const [copy] = await store.copies([key]);
      if (!copy) return row;
      const since = is_newer ? picked(copy, Object.keys(row)) : {};
      const typed = { ...row, ...since, ...typed_values(store.pending, copy) };
      return (await with_files(store, model, [typed], args?.view_id))[0];
    }),
  );
  if (args?.group_by?.length) return rows;
  const made = await new_rows(store, model, args!);
  const is_line = ({ id }: StoredRow) => store.pending.is_line(id);
  const records = args?.offset ? [] : made.filter(row => !is_line(row));
  const all = await without_twins(store, model, [...records, ...rows, ...made.filter(is_line)]);
  // Since these rows were read, the device may have learned which ids the server has given to new ones.
  const twins = new Set(all.flatMap(({ id }) => store.pending.created.get(id) ?? []));
  const distinct = all.filter(({ id }) => !twins.has(id));
  return without_outdated(store, model, distinct);
}

/** The records and lines that the server has not created yet, of those that a request asks for. */
async function new_rows(store: Database, model: string, args: OfflineArgs): Promise<StoredRow[]> {
  const made = store.pending.new_copies(model);
  if (!made.size) return [];
  const asked = { ...args, limit: undefined, offset: 0 };
  // Some searches only work on the server.
  const found = await store.pool
    .get(model)
    .get_data(asked)
    .catch(() => []);
  return (found as StoredRow[]).filter(({ id }) => made.has(store.get_record_id(model, id)));
}

/** The records that the server has not created yet, of those that a field can link to. */
async function new_options(store: Database, args: OfflineArgs): Promise<RecordValues[]> {
  const { target_model } = await store.fields_handler.getFieldById(args.id);
  const made = store.pending.new_copies(String(target_model));
  if (!made.size) return [];
  const options = await store.fields_handler.getFieldOptions(args);
  return options.filter(({ id }) => made.has(`${target_model}:${id}`));
}

/** Updates the copies and the stored answers with a successful answer of the server. */
export async function mirror(
  store: Database,
  { type, path: address, original_args: args, res, asked_at }: Mirrored,
): Promise<void> {
  const path = store.getPath(address);
  if (type === 'GET') {
    if (path === '/app/v1/data/get') await keep_read(store, args, res, asked_at);
    if (path === '/app/v1/view/extended_fields') return store.extra_fields.keep(args ?? {}, res);
    const is_default = path === '/app/v1/view/default_values';
    return store.answers.keep(path, args, is_default ? day_defaults(res) : res);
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
    // A step may change the record at once, and the form reads it again before the device has stored this answer.
    const answered_at = ++store.pool.writes;
    const model = store.pool.models[args?.model ?? ''];
    if (!model || !is_object(res)) return;
    const answers = Object.entries(res);
    // The answer may also contain rows of the record's lists, which belong to other models.
    const asked = answers.filter(([id]) => Object.hasOwn(args?.values ?? {}, id));
    const rows = (asked.length ? asked : answers).map(([, row]) => row).filter(is_row);
    const sent = Object.values(args?.values ?? {});
    await store.answered.keep({ model, sent, rows, answered_at });
  } else if (path === '/app/v1/data/delete') {
    const model = store.pool.models[store.model_of_route(args?.view) ?? ''];
    // A text in place of null says why nothing was deleted.
    if (!model || !args?.ids || (is_object(res) && res.result)) return;
    const ids = args.ids.map(id => model.get_record_id(id));
    const { pending } = store;
    await store.exclusively(async () => {
      // A line can be deleted because it was refused within its record.
      const copies = await store.copies(ids);
      const parts = copies.map(values => ({ model: model.name, values }));
      await send_refused(store, await stored_in(store, parts));
      await model.delete(ids);
    });
    const own = ids.flatMap(id =>
      pending.transactions_of(id).filter(each => !pending.note_of(each)!.lines?.[id]),
    );
    await discard(store, own, true);
  }
}

/** Keeps what the user sees: the rows of the list from which the copies are made, of forms, and what others show anew. */
async function keep_read(
  store: Database,
  args: Mirrored['original_args'],
  res: unknown,
  asked_at = store.pool.writes,
) {
  const model = store.pool.models[args?.model ?? ''];
  if (!model || !Array.isArray(res)) return;
  const view = args!.view_id;
  const rows = res.filter(is_row).filter(row => !row._childs_domain);
  const read_missing = () => in_background(model.seen.read_missing(args!, rows, asked_at));
  if (same_id(view, model.master_view)) {
    await model.bulk_write(rows, asked_at);
    return read_missing();
  }
  const differing = await model.seen.differing(rows, view, asked_at);
  // A form may show more of a record than that list.
  const is_opened = res.length === 1 && searched_id(args!) !== undefined;
  if (is_opened && store.connection.offlineAvailable(view!)) await model.bulk_write(rows, asked_at);
  in_background(model.seen.read_again(differing, view));
  read_missing();
}
