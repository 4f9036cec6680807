import { domain_to_object } from '../../expr/common/domains';
import { filled_domain } from '../../expr/domain/text';
import type { Clause } from '../../expr/types';
import type { FieldDefinition } from '../../fields/types';
import type { RecordValues, StoredRow } from '../../records/types';
import { NotOffline } from '../../session/connection/answer-offline';
import { is_object } from '../../session/requests/answers';
import { is_list, model_of } from '../copies/fields';
import type { Found } from '../copies/models';
import type { Database } from '../database';
import { is_row } from '../documents';
import { without_twins } from './carry-out/matching';
import { lasting_ids_in, with_lasting_ids } from './lasting-ids';
import type { LightTransaction } from './outbox';
import type { Note } from './pending';
import { type Place, places_in, record_in, type SavedRows } from './values';

/*
 * The rows in the lists of a record, such as the lines of an order. On the device, as on the server, they are records of
 * their own model, and the search of the list finds them. A save sends them inside their record. The server tells only
 * the id of that record, so no later save can name a row that this one creates.
 */

/** The copy of a row, or of the record itself, with the values that a save writes into it. */
export interface Part {
  model: string;
  values: StoredRow;
  /** For a row: the fields that link it to its record. */
  links?: readonly string[];
  /** For a row in the list of another row: the copy of that one, which the save may not change. */
  row?: string;
  /** The transaction that sends these values, unless they come from the server. */
  transaction?: string;
  /** For values of the server: the value of `Pool.writes` when it answered the save. */
  answered_at?: number;
  /** Where the save has it. */
  place?: Place;
  /** What the save sends. The copy also gets the values that link a row to its record. */
  sent?: StoredRow;
}
export type SentPart = Part & Required<Pick<Part, 'place' | 'sent'>>;

/** The fields that a save writes. Those that only link a row to its record aren't among them. */
export const written_names = ({ values, links = [], sent = values }: Part): string[] =>
  Object.keys(sent).filter(name => name !== 'id' && !links.includes(name));

/** The lists in the forms of a model, by the name of their field. */
async function lists_of({ fields_handler }: Database, model: string) {
  const lists = (await fields_handler.fields_of(model)).filter(is_list);
  return new Map(lists.map(list => [list.name, list]));
}

/** The values by which the search of a list finds the rows of this record. */
const links_to = (record: RecordValues, model: string, { domain }: Partial<FieldDefinition>): RecordValues =>
  typeof domain === 'string' ? domain_to_object(filled_domain({ ...record, _model: model }, domain)) : {};

/** Whether a list in some form searches for its rows by just these fields, as the lines of a sale are found by `sale`. */
export async function is_search_of_list(
  store: Database,
  model: string,
  names: readonly string[],
): Promise<boolean> {
  const owners = new Set(store.connection.offline_routes.flatMap(route => route.model || []));
  for (const owner of owners)
    for (const list of (await lists_of(store, owner)).values()) {
      const links = model_of(list) === model ? Object.keys(links_to({ id: 0 }, owner, list)) : [];
      if (links.length && [...links, ...names].every(name => links.includes(name) && names.includes(name)))
        return true;
    }
  return false;
}

const needs_network =
  'You are offline: "{name}" can only be changed with a network. Your changes are still here.';

/** Splits the record of a save into itself and the rows of its lists, without those that don't change. */
export async function split(
  store: Database,
  model: string,
  record: StoredRow,
  place: Place = { id: record.id },
): Promise<[SentPart, ...SentPart[]]> {
  const arrays = Object.entries(record).filter(([, value]) => Array.isArray(value));
  const known_lists = arrays.length ? await lists_of(store, model) : undefined;
  const lists = arrays.filter(([name]) => known_lists!.has(name));
  // An outdated value is undefined. Its copy keeps it, in case the user discards the save.
  const is_sent = ([name, value]: [string, unknown]) =>
    value !== undefined && !lists.some(([list]) => list === name);
  const own = Object.fromEntries(Object.entries(record).filter(is_sent)) as StoredRow;
  const parts: SentPart[] = [];
  for (const [name, value] of lists) {
    const list = known_lists!.get(name)!;
    const rows = (value as unknown[]).filter(is_object).flatMap(row => {
      return is_row(row) ? row : Object.values(with_lasting_ids({ new: { ...row, id: -1 } }).values);
    });
    const is_changed = (row: StoredRow) =>
      Object.keys(row).length > 1 || !(row.id > 0 || store.pending.origin_of(row.id));
    if (!(model_of(list) in store.pool.models)) {
      if (!rows.some(is_changed)) continue;
      throw new NotOffline(needs_network, String(list.description || name));
    }
    const copies = await store.copies(rows.map(({ id }) => store.get_record_id(model_of(list), id)));
    for (const row of rows) {
      // The device keeps what the form shows of rows that it has not read yet. It doesn't send them: a colleague may have
      // deleted them.
      if (!is_changed(row) && copies.some(({ id }) => id === row.id)) continue;
      const links = links_to(record, model, list);
      const known = Object.keys(links).filter(link => Object.hasOwn(row, link));
      // A new record has another id in its form, which its rows may contain.
      const linked = { ...row, ...Object.fromEntries(known.map(link => [link, links[link]])) };
      const below = { id: row.id, list: name, owner: place };
      const [part, ...others] = await split(store, model_of(list), linked, below);
      parts.push({ ...part, values: { ...part.sent, ...links }, links: Object.keys(links) }, ...others);
    }
  }
  return [{ model, values: own, sent: own, place }, ...parts];
}

/**
 * Gives the new rows of a record the ids that the server's answer names, if these are as many. Otherwise, some may belong to
 * rows of a colleague.
 */
export async function take_ids(store: Database, parts: readonly Part[], answer: RecordValues = {}) {
  for (const [list, ids] of Object.entries(answer)) {
    const made = parts.filter(
      ({ place, values }) => place?.list === list && !place.owner?.owner && !(values.id > 0),
    );
    if (!made.length || !Array.isArray(ids)) continue;
    const copies = await store.copies(ids.map(id => store.get_record_id(made[0]!.model, id)));
    const known = new Set([...copies, ...parts.map(({ values }) => values)].map(({ id }) => id));
    const given = ids.filter(id => !known.has(id)).sort((one, other) => one - other);
    if (given.length === made.length) for (const [at, row] of made.entries()) row.values.id = given[at];
  }
}

/** The record that a save changes, as the id of its copy. */
export const record_of = (store: Database, save: LightTransaction): string =>
  store.get_record_id(save.args.model ?? '', record_in(save)?.id);

/** The rows of a save by their copies. Two models can have the same id, so the list tells which row is meant. */
export function rows_in(store: Database, save: LightTransaction, record = record_in(save)): SavedRows {
  const { lines = {} } = store.pending.note_of(save._id)!;
  const copies = new Map(
    Object.entries(lines).map(([copy, { list = '' }]) => [`${list} ${copy.split(':')[1]}`, copy]),
  );
  const rows = (record ? places_in(record) : []).flatMap(([place, values]) => {
    const { id, list, owner } = place;
    const copy = owner ? (copies.get(`${list} ${id}`) ?? copies.get(` ${id}`)) : record_of(store, save);
    return copy ? [[copy, { place, values }] as const] : [];
  });
  return new Map(rows);
}

/** What the device notes of a save. The records that it creates itself, such as those in `own`, are no dependencies. */
export async function noted(store: Database, parts: readonly Part[], sent: unknown, own: number[] = []) {
  const dependencies: { [record_id: string]: string } = {};
  const made: number[] = [];
  const awaits: number[] = [];
  for (const id of lasting_ids_in(sent)) {
    const origin = !own.includes(id) && store.pending.origin_of(id);
    if (!origin) made.push(id);
    else if (store.pending.is_line(id)) awaits.push(id);
    else dependencies[id] = origin;
  }
  const copies: string[] = [];
  const names: string[] = [];
  let lines: Note['lines'];
  const links_to: string[] = [];
  const owners: string[] = [];
  const choices: string[] = [];
  const highest: { [model: string]: number } = {};
  for (const part of parts) {
    const { model, values, links = [], place, row } = part;
    const copy = store.get_record_id(model, values.id);
    copies.push(copy);
    if (row) {
      links_to.push(row);
      owners.push(row);
    }
    choices.push(...(await choices_in(store, part)));
    if (place?.owner) lines = { ...lines, [copy]: { names: written_names(part), links, list: place.list } };
    else {
      names.push(...written_names(part));
      links_to.push(...(await links_of(store, model, values)).keys());
      owners.push(...(await owners_of(store, model, values)));
    }
    if (made.includes(values.id)) highest[model] ??= (await store.pool.models[model]?.newest()) ?? 0;
  }
  return {
    dependencies,
    awaits,
    note: { copies, made, names, lines, links: links_to, owners, choices, highest },
  };
}

/** The fields that a save ticks, or in which it chooses something, such as a state. */
export async function choices_in({ fields_handler, pool }: Database, part: Part): Promise<string[]> {
  const { master_view = '' } = pool.models[part.model] ?? {};
  const choices: string[] = [];
  for (const name of written_names(part)) {
    const value = part.values[name];
    const is_chosen = async () =>
      (await fields_handler.getFieldByName(name, master_view)).type === 'selection';
    if (value === true || (value && typeof value === 'string' && (await is_chosen()))) choices.push(name);
  }
  return choices;
}

/** The copies of the records in whose lists a record is a row, such as the trip of a stop. */
export async function owners_of(store: Database, model: string, values: StoredRow): Promise<string[]> {
  const owners: string[] = [];
  for (const [owner, link] of await links_of(store, model, values)) {
    const [owner_model = '', id] = owner.split(':');
    const lists = [...(await lists_of(store, owner_model)).values()];
    const has_row = lists.some(
      list => model_of(list) === model && link in links_to({ id: Number(id) }, owner_model, list),
    );
    if (has_row) owners.push(owner);
  }
  return owners;
}

/** The copies of the records to which a record refers, before this change and after it, with the names of the links. */
async function links_of(store: Database, model: string, values: StoredRow): Promise<Map<string, string>> {
  const known = store.pool.models[model];
  if (!known) return new Map();
  const [copy] = await store.copies([store.get_record_id(model, values.id)]);
  const links = new Map<string, string>();
  for (const [name, id] of [...Object.entries(copy ?? {}), ...Object.entries(values)]) {
    if (typeof id !== 'number' || name === 'id') continue;
    const { target_model } = await store.fields_handler.getFieldByName(name, known.master_view);
    if (target_model) links.set(store.get_record_id(target_model, id), name);
  }
  return links;
}

/** Adds the ids of the rows that the device has for the lists of a record. */
export async function with_lists(store: Database, model: string, row: StoredRow): Promise<StoredRow> {
  const found: RecordValues = {};
  for (const [name, list] of await lists_of(store, model)) {
    if (!(model_of(list) in store.pool.models)) continue;
    const links = Object.entries(links_to(row, model, list));
    const domain = { expr: links.map(([field, value]): Clause => [field, '=', value]) };
    // Without the link in the copies, only the server knows the rows.
    const rows =
      links.length &&
      (await store.pool
        .get(model_of(list))
        .search({ domain })
        .catch(() => false));
    if (!is_object(rows)) continue;
    const known = await without_twins(store, model_of(list), (rows as Found).docs.filter(is_row));
    found[name] = known.map(({ id }) => id);
  }
  return Object.assign(row, found);
}

/** The records of a save that the server no longer has, by the ids of their copies, with the rows in their lists. */
export async function deleted_meanwhile({ pool }: Database, rows: SavedRows): Promise<string[]> {
  const gone = new Set<Place | undefined>();
  for (const model of new Set([...rows.keys()].map(copy => copy.split(':')[0]!))) {
    const stored = [...rows].filter(([copy, { place }]) => copy.startsWith(`${model}:`) && place.id > 0);
    const found = await pool.models[model]?.fetch(stored.map(([, { place }]) => place.id));
    for (const [, { place }] of found ? stored : [])
      if (!found!.some(({ id }) => id === place.id)) gone.add(place);
  }
  for (const { place } of rows.values()) if (gone.has(place.owner)) gone.add(place);
  return [...rows].flatMap(([copy, { place }]) => (gone.has(place) ? copy : []));
}
