import { is_data } from '../../expr/common/data';
import type { StoredRow } from '../../records/types';
import type { RequestArgs } from '../../session/types';
import { is_row } from '../documents';

/** Lasting ids lie far below the small negative ids of new records, which every screen uses again. */
const lasting_from = -1e12;
let last_id = Number.MIN_SAFE_INTEGER;

/** True for the id of a record made offline, as long as the server has not given it another one. */
export const is_lasting = (id: unknown): id is number => typeof id === 'number' && id < lasting_from;

/** An id for a record made offline that no other record on any device has. Later ids are greater, as on the server. */
function lasting_id(): number {
  last_id = Math.max(last_id + 1, -9e15 + Date.now() * 1000 + Math.floor(Math.random() * 1000));
  return last_id;
}

/** A copy of the value in which all numbers and keys found in `ids` are replaced. */
export function with_ids(value: unknown, ids: ReadonlyMap<number, number>): unknown {
  if (typeof value === 'number') return ids.get(value) ?? value;
  if (Array.isArray(value)) return value.map(item => with_ids(item, ids));
  return is_data(value) ? members_with_ids(value, ids) : value;
}

export function members_with_ids(members: RequestArgs, ids: ReadonlyMap<number, number>): RequestArgs {
  return Object.fromEntries(
    Object.entries(members).map(([name, member]) => {
      const key = is_lasting(Number(name)) ? (ids.get(Number(name)) ?? name) : name;
      return [key, with_ids(member, ids)];
    }),
  );
}

export function lasting_ids_in(value: unknown, found = new Set<number>()): Set<number> {
  if (is_lasting(value)) found.add(value);
  else if (value && typeof value === 'object')
    for (const member of Object.values(value)) lasting_ids_in(member, found);
  return found;
}

/** Gives lasting ids to the new records of a save, and to new rows in their lists. */
export function with_lasting_ids(values: { [key: string]: StoredRow }) {
  /** The ids in the request of all records and rows, by those that they have now. */
  const sent_as = new Map<string, string>();
  const named = (record: StoredRow): StoredRow => {
    const is_known = record.id > 0 || is_lasting(record.id);
    const id = is_known ? record.id : lasting_id();
    sent_as.set(String(id), String(record.id));
    // As in JSON, undefined values are left out.
    const given = Object.entries(record).filter(([, value]) => value !== undefined);
    const members = given.map(([name, value]) => [
      name,
      Array.isArray(value) ? value.map(item => (is_row(item) ? named(item) : item)) : value,
    ]);
    return { ...Object.fromEntries(members), id };
  };
  const records = Object.entries(values).map(([key, record]) => {
    const kept = named(record);
    sent_as.set(String(kept.id), key);
    return [kept.id, kept];
  });
  return { values: Object.fromEntries(records) as { [id: string]: StoredRow }, sent_as };
}
