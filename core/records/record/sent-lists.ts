import { runInAction } from 'mobx';
import { made_once } from '../../expr/common/made-once';
import type { Clause } from '../../expr/types';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Screen } from '../../screens/screen/screen';
import { pair_alike } from '../../session/requests/alike';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { read_rows_apart } from '../group/apart';
import type { RecordGroup } from '../record-group';
import { known_to_server, saved_somewhere } from '../record-ids';
import type { RecordId, RecordValues, StoredRow } from '../types';
import { opened_after_press } from './before-save';
import { last_moment } from './edits';
import { is_one2many } from './field-index';
import { comparison, newest_known } from './lost-creation';
import { type Identity, identities, identity_of, note_deleted_row, type Sent } from './new-rows';
import { keeps_on_device } from './on-device';
import type { Record } from './record';
import { read_row } from './reload';
import { latest_record, name_record, note_saved, typed_since } from './replacing';
import { embedded_list } from './values';
import { local_rows } from './waiting-rows';

/** An embedded list whose rows are sent together with their record, or with a row whose form is open. */
export interface SentList {
  /** Empty for a list in the form of a row: the answer doesn't name its rows. */
  name: string;
  list: RecordGroup;
  /** `list.changes` at the time of the request. */
  changes: number;
  rows: readonly Record[];
}

export function sent_lists(record: Record): SentList[] {
  return Object.entries(record.get_changed_childs_records()).flatMap(([name, rows]) => {
    for (const row of rows) row.note_sent();
    const field = record.get_field(name);
    const list = field && is_one2many(field) && embedded_list(field);
    if (!list) return [];
    const forms = opened_after_press(field, record) ? [] : field.open_screens.slice(1);
    const in_forms = forms.flatMap(({ active_record: row }) => (row ? sent_lists(row) : []));
    return [{ name, list, changes: list.changes, rows }, ...in_forms.map(each => ({ ...each, name: '' }))];
  });
}

/** The ids of the rows in an answer. Some servers write them as text, or send the rows themselves. */
const ids_in = (rows: unknown): RecordId[] =>
  Array.isArray(rows) ? rows.map(row => Number(is_object(row) ? row.id : row)).filter(saved_somewhere) : [];

/** Call this after a successful save. New rows get their ids, and what was edited during the request stays unsaved. */
export function lists_saved(sent: readonly SentList[], saved: RecordValues | undefined) {
  runInAction(() => {
    for (const { name, list, changes, rows } of sent) {
      rows.forEach(note_saved);
      const created = rows.flatMap(row => identity_of(row) ?? []);
      if (created.length) name_in_order(created, ids_in(saved?.[name]));
      if (list.changes === changes) list.setChanged(false);
    }
  });
}

interface SentRow {
  row: Identity;
  values: RecordValues;
  /** All rows of the list in the same request. */
  beside: readonly RecordValues[];
}

/** The new rows in the lists of a record, and in the lists of these rows. */
const rows_in = (screen: Screen, values: RecordValues): SentRow[] =>
  Object.values(values)
    .map(local_rows)
    .flatMap(beside =>
      beside.flatMap(of_row => {
        const row = identities(screen).get(of_row.id);
        return [...(row ? [{ row, values: of_row, beside }] : []), ...rows_in(screen, of_row)];
      }),
    );

/** The ids that the app knows of the rows in this list. */
function known_ids({ row: { field, holder }, beside }: SentRow): Set<unknown> {
  const value = holder && holder.get_value(field.name);
  const rows = [...beside, ...field.getRecords()];
  return new Set([...(Array.isArray(value) ? value : []), ...rows.map(({ id }) => id)]);
}

/**
 * Call this when a save has ended, with whether it has succeeded. If its answer got lost, call it with nothing, and again
 * once the app knows.
 */
export type RowsSaved = (is_stored?: boolean) => void;

/** Call this with the values that a save sends. */
export function note_sent_rows(screen: Screen, sent: RecordValues): RowsSaved {
  const rows = rows_in(screen, sent);
  const lists = new Map<unknown, { known: Set<unknown>; newest: number }>();
  let end = () => {};
  const saving = new Promise<void>(resolve => {
    end = resolve;
  });
  for (const [place, each] of rows.entries()) {
    const list = each.row.field.list_screen;
    const before = made_once(lists, each.beside, () => ({
      known: known_ids(each),
      newest: list ? newest_known(list) : 0,
    }));
    each.row.sent = { ...before, values: each.values, at: last_moment(), place, saving, is_stored: false };
  }
  const rows_saved = saved_by(rows);
  return is_stored => {
    rows_saved(is_stored);
    end();
  };
}

const saved_by =
  (rows: readonly Pick<SentRow, 'row' | 'values'>[]): RowsSaved =>
  is_stored => {
    for (const { row, values } of rows) {
      // Another request may have sent the row since.
      if (row.sent?.values !== values) continue;
      row.sent = is_stored === false ? undefined : { ...row.sent, saving: undefined, is_stored: !!is_stored };
    }
  };

/** Call this for new rows that another run of the app has sent. */
export function note_sent_before(sent: ReadonlyMap<Record, Sent>): RowsSaved {
  const rows = [...sent].flatMap(([record, before]) => {
    const row = identity_of(record);
    if (!row) return [];
    row.sent = before;
    return { row, values: before.values };
  });
  return saved_by(rows);
}

/** Call this while the server can't have the record yet. Then no method that got its values has stored one of its rows. */
export function forget_sent_rows(record: Record) {
  const is_below = (row: Identity): boolean => {
    const holder = holder_of(row);
    const around = holder && identity_of(holder);
    return holder === record || (!!around && is_below(around));
  };
  for (const row of identities(record.screen).values()) if (row.sent && is_below(row)) row.sent = undefined;
}

/** Check this right before a request: while it waited, another one may have sent the same row. */
export const is_on_its_way = ({ sent }: Identity): boolean => !!sent?.saving;

/**
 * The new rows that an earlier request may have created, if they are in `values` or must be deleted. By default, looks at
 * the record itself and all its rows.
 */
export function rows_in_doubt(
  record: Record,
  values = (): RecordValues => ({ rows: [record.get_all_values()] }),
): Identity[] {
  const { screen } = record;
  const sent = [...identities(screen).values()].filter(row => row.sent);
  if (!sent.length) return [];
  const sent_again = new Set(rows_in(screen, values()).map(({ row }) => row));
  return sent.filter(row => row.delete_stored || sent_again.has(row));
}

/** The highest ids that the app knew before these rows were sent, by their model. */
export const newest_before = (rows: readonly Identity[]): { [model: string]: number } =>
  Object.fromEntries(
    rows.flatMap(({ field, sent }) =>
      field.list_screen && sent ? [[field.list_screen.model, sent.newest]] : [],
    ),
  );

/** The values with which these rows were sent, by their provisional ids. */
export const values_before = (rows: readonly Identity[]): { [id: string]: RecordValues } =>
  Object.fromEntries(
    rows.flatMap(({ provisional_id, sent }) => (sent ? [[provisional_id, sent.values]] : [])),
  );

/** Gives rows the ids under which the server has created them. False if the server can't tell now. */
export const find_sent_rows = (rows: readonly Record[]): Promise<boolean> =>
  find_rows(rows.flatMap(row => identity_of(row) ?? []));

export async function find_rows(rows: readonly Identity[]): Promise<boolean> {
  for (const row of rows) {
    await row.sent?.saving;
    if (row.sent && !(await find_row(row))) return false;
  }
  return true;
}

const holder_of = ({ holder }: Identity) => holder && latest_record(holder);
const id_of_holder = (holder: Record) => identity_of(holder)?.id ?? holder.id;

async function find_row(row: Identity): Promise<boolean> {
  const { field } = row;
  const { list_screen: list } = field;
  const holder = holder_of(row);
  if (!holder || !list) return true;
  // The record around the list may be a new row itself.
  if (!(await find_sent_rows([holder]))) return false;
  const id = id_of_holder(holder);
  if (!known_to_server(id)) return true;
  if (holder.id !== id) name_record(holder, id);
  if (list.data_origin === 'none') return find_in_record(field, holder);
  const search = (field.get_domain(holder).current_search ?? []) as Clause[];
  // The device knows only the rows that were saved on it. After a lost answer, the server has to be asked.
  const server_only = !row.sent?.is_stored || !keeps_on_device(list);
  // Rows that are sent during this read may be missing from its answer.
  const sent_before = new Set(
    [...identities(list).values()].map(({ sent }) => !sent?.saving && sent?.values),
  );
  const stored = await read_rows_apart(list.data, search, { server_only, behind: true });
  if (stored instanceof Failure) return false;
  // Each form of a row has a list object of its own.
  const beside = [...identities(list).values()].filter(other => {
    const around = holder_of(other);
    const is_alike = other.field.name === field.name && other.field.list_screen?.model === list.model;
    return is_alike && !!around && id_of_holder(around) === id;
  });
  const named = new Set(beside.map(each => each.id));
  const free = stored.filter(each => !named.has(each.id));
  const rows = beside
    .filter(({ sent }) => sent && sent_before.has(sent.values))
    .sort((one, other) => one.sent!.place - other.sent!.place);
  runInAction(() => forget_rows(name_alike(rows, free, list), list));
  return true;
}

/** Gives rows the ids of those that their list shows beside them. The others may be on the server all the same. */
export function find_listed_rows(rows: readonly Record[], list: Screen) {
  const sent = rows.flatMap(row => identity_of(row) ?? []).filter(row => row.sent);
  const stored = rows.filter(({ id }) => saved_somewhere(id)).map(({ id, _values }) => ({ ..._values, id }));
  if (sent.length) runInAction(() => name_alike(sent, stored, list));
}

/** A list without a server can't be searched, but the record around it names its rows. */
async function find_in_record(field: One2ManyField, holder: Record): Promise<boolean> {
  const rows = [...identities(holder.screen).values()]
    .filter(row => row.sent && !row.sent.saving && row.field === field && holder_of(row) === holder)
    .sort((one, other) => one.sent!.place - other.sent!.place);
  const stored = await read_row(holder, { server_only: true, behind: true });
  if (stored instanceof Failure) return false;
  runInAction(() => name_in_order(rows, ids_in(stored?.[field.name])));
  for (const row of rows) row.sent = undefined;
  return true;
}

/**
 * The server creates rows in the order of their list. If it names as many as were sent, this order tells their ids. The
 * device may have read rows of a colleague since, but its own new rows have ids that no server gives.
 */
function name_in_order(rows: readonly Identity[], stored: readonly RecordId[]) {
  const unknown = stored.filter(id => !rows[0].sent?.known.has(id)).sort((one, other) => one - other);
  const made_here = unknown.filter(id => !known_to_server(id));
  const free = made_here.length ? made_here : unknown;
  if (free.length !== rows.length || !rows.every(({ sent }) => sent)) return;
  for (const [at, row] of rows.entries()) name_row(row, free[at]);
}

/** Finds the rows by their values, and returns those that are missing. */
function name_alike(rows: readonly Identity[], stored: readonly StoredRow[], screen: Screen): Identity[] {
  const sent = rows.map(row => ({ row, is_like: comparison(screen, row.sent!) }));
  const pairs = pair_alike(
    sent,
    stored,
    screen.fields.length,
    ({ row, is_like }, each, differences) => !row.sent!.known.has(each.id) && is_like(each, differences),
  );
  for (const [{ row }, id] of pairs) name_row(row, id);
  return sent.flatMap(each => (pairs.has(each) ? [] : each.row));
}

function forget_rows(missing: readonly Identity[], screen: Screen) {
  const { data } = screen;
  for (const row of missing) {
    // The server has merged the row with another one, or nothing of it is left. The next save would create it again, so it
    // leaves the list until the list is read again.
    if (row.sent!.is_stored) {
      note_deleted_row({ screen, id: row.provisional_id });
      data.removeRecords(data.records.filter(({ id }) => id === row.provisional_id));
    }
    row.sent = undefined;
  }
}

function name_row(row: Identity, id: RecordId) {
  const { provisional_id, field, sent, delete_stored } = row;
  row.id = id;
  row.sent = undefined;
  let is_shown = false;
  for (const { data } of field.open_screens) {
    const record = data.get_record_by_id(provisional_id);
    if (!record) continue;
    is_shown = true;
    // The list may have read the stored row already.
    const twin = data.get_record_by_id(id);
    if (twin) data.records = data.records.filter(each => each !== twin);
    name_record(record, id);
    // The server may have changed what was sent, so only later edits are unsaved. A form may have been opened since.
    if (data === field.list_screen?.data) record.work.sent_at = sent?.at;
    record._changed = Object.fromEntries(typed_since(record).map(name => [name, true as const]));
    if (twin) record.adopt_edits(twin);
  }
  delete_stored?.();
  // The user has discarded the row during its save, but the server has it.
  const holder = holder_of(row);
  if (!is_shown && !delete_stored && holder && field.is_bound_to(holder))
    in_background(field.reload(holder, true));
}
