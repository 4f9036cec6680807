import { is_data } from '../../expr/common/data';
import { is_set } from '../../expr/common/is-set';
import type { RecordValues, StoredRow } from '../../records/types';
import { is_row } from '../documents';
import { is_lasting } from './lasting-ids';

/* The values of saves: each maps the ids of its records to what it writes there. Lists have the rows that it changes. */

export interface SavedRecords {
  [id: string]: StoredRow;
}

/** The record of a save. */
export const record_in = ({ args }: { args: { values?: SavedRecords } }): StoredRow | undefined =>
  Object.values(args.values ?? {})[0];

/** Characters. Weak lines and gateways take as much at once. */
export const small_save = 500_000;
/** Characters. Servers refuse larger documents. */
export const largest_save = 7_000_000;
/** Characters. Longer texts, such as photos, don't stay in memory. */
export const longest_text = 10_000;

/** Stands for a long text, such as a photo, in saves that stay in memory. It is left out of JSON. */
export class LongText {
  constructor(readonly length: number) {}
  toJSON() {}
}

/** About the length of the JSON. Making the JSON of a photo only to measure it would take too long. */
export function length_of(value: unknown): number {
  if (typeof value === 'string' || value instanceof LongText) return value.length + 3;
  if (typeof value !== 'object' || !value) return 6;
  return Object.entries(value).reduce((sum, [name, member]) => sum + name.length + 4 + length_of(member), 2);
}

export const is_empty = (value: unknown) => !is_set(value) || (Array.isArray(value) && !value.length);

export const is_row_list = (value: unknown): value is StoredRow[] =>
  Array.isArray(value) && value.some(is_row);

/** The rows that a record sends in its lists, by field. */
export const rows_of = (record: RecordValues): [string, StoredRow[]][] =>
  Object.entries(record).flatMap(([name, value]) =>
    is_row_list(value) ? [[name, value.filter(is_row)]] : [],
  );

/** Where a save has a record: by itself, or as a row in the list of another one, its `owner`. */
export interface Place {
  id: number;
  list?: string;
  owner?: Place;
}

/** The own values of a record, and of all rows in its lists. Each row comes after its owner. */
export function places_in(record: StoredRow, list?: string, owner?: Place): [Place, RecordValues][] {
  const place = { id: record.id, list, owner };
  const own = Object.entries(record).filter(([name, value]) => name !== 'id' && !is_row_list(value));
  const rows = rows_of(record).flatMap(([name, rows]) => rows.flatMap(row => places_in(row, name, place)));
  return [[place, Object.fromEntries(own)], ...rows];
}
/** The record of a save, and the rows in its lists, by the ids of their copies. */
export type SavedRows = ReadonlyMap<string, { place: Place; values: RecordValues }>;

export const ids_in = (record: StoredRow): number[] => places_in(record).map(([{ id }]) => id);

/** Tells the places in a record apart. */
const key_of = ({ id, list, owner }: Place): string => (owner ? `${key_of(owner)} ${list} ${id}` : '');

/** Whether a save has nothing but photos, or other long texts. */
export const is_photo = (record: StoredRow): boolean =>
  length_of(record) > longest_text &&
  places_in(record).every(([, values]) =>
    Object.values(values).every(value => length_of(value) > longest_text),
  );

/** Puts values at their places in one record. */
export function nested(all: readonly (readonly [Place, RecordValues])[]): StoredRow {
  const made = new Map<string, StoredRow>();
  const row_at = (place: Place): StoredRow => {
    const { id, list = '', owner } = place;
    const known = made.get(key_of(place));
    if (known) return known;
    const row = { id };
    made.set(key_of(place), row);
    if (owner) {
      const record = row_at(owner);
      record[list] ??= [];
      (record[list] as StoredRow[]).push(row);
    }
    return row;
  };
  for (const [place, values] of all) Object.assign(row_at(place), values);
  return made.get('')!;
}

/**
 * Takes the rows of a save apart, into small records, or with one longer text such as a photo. Each row travels with one of
 * its photos, unless that is all there is to take apart. What is new comes first, then the photos, and then what the server
 * has, because that may close its record.
 */
export function parts_of(record: StoredRow, made: readonly number[]): StoredRow[] {
  const packed = (photos: number) => {
    type Unit = readonly [Place, RecordValues];
    const [created, long_texts, known]: [Unit[], Unit[], Unit[]] = [[], [], []];
    for (const [place, values] of places_in(record)) {
      const written = Object.entries(values);
      const long = written.filter(([, value]) => length_of(value) > longest_text);
      const short = written.filter(each => !long.includes(each));
      const is_made = made.includes(place.id);
      if (short.length || is_made) {
        const own = Object.fromEntries([...short, ...long.splice(0, photos)]);
        if (is_made) created.push([place, own]);
        // Rows come before their record.
        else known.unshift([place, own]);
      }
      for (const each of long) long_texts.push([place, Object.fromEntries([each])]);
    }
    const parts: Unit[][] = [];
    let left = 0;
    for (const unit of [...created, ...long_texts, ...known]) {
      const size = length_of(unit[1]);
      if (size > left) {
        parts.push([]);
        left = small_save;
      }
      parts.at(-1)!.push(unit);
      left -= size;
    }
    return parts.map(nested);
  };
  const parts = packed(1);
  return parts.length > 1 ? parts : packed(0);
}

/** Several saves of a record as a single one, the oldest first. Later values replace earlier ones. */
export const joined = (all: readonly StoredRow[]): StoredRow =>
  nested(all.flatMap(record => places_in(record)));

/** Which fields a record writes, also in its rows. */
export const outline_of = (record: StoredRow): StoredRow => ({
  ...Object.fromEntries(
    Object.entries(record).map(([name, value]) => [name, is_row_list(value) ? value.map(outline_of) : true]),
  ),
  id: record.id,
});

/** The record without the fields of an outline. Undefined if nothing is left of it. */
export function without(record: StoredRow, outline: StoredRow): StoredRow | undefined {
  const gone = new Map(places_in(outline).map(([place, row]) => [key_of(place), row]));
  const left = places_in(record).flatMap(([place, values]) => {
    const same = gone.get(key_of(place));
    const kept = Object.entries(values).filter(([name]) => !same || !(name in same));
    return kept.length || !same ? [[place, Object.fromEntries(kept)] as const] : [];
  });
  return left.length ? nested(left) : undefined;
}

/** What a record has of the fields of an outline. */
export function within(record: StoredRow, outline: StoredRow): StoredRow | undefined {
  const others = without(record, outline);
  return others ? without(record, outline_of(others)) : record;
}

/**
 * The record without the records in `gone`, which are never created. Undefined if it can't do without them: it is one of
 * them, or a new record that names one.
 */
export function without_records(
  record: StoredRow,
  gone: ReadonlySet<unknown>,
  is_new: (id: number) => boolean,
): StoredRow | undefined {
  if (gone.has(record.id)) return undefined;
  const left: [string, unknown][] = [];
  for (const [name, value] of Object.entries(record)) {
    if (gone.has(value)) {
      if (is_new(record.id)) return undefined;
    } else if (is_row_list(value)) {
      const rows = value.flatMap(row => without_records(row, gone, is_new) ?? []);
      if (rows.length) left.push([name, rows]);
    } else if (Array.isArray(value)) left.push([name, value.filter(each => !gone.has(each))]);
    else left.push([name, value]);
  }
  return Object.fromEntries(left) as StoredRow;
}

/** The records made offline to which the values of a record refer. Its own id and those of its rows aren't among them. */
export function named_in(value: unknown, found = new Set<number>()): Set<number> {
  if (is_lasting(value)) found.add(value);
  else if (Array.isArray(value)) for (const each of value) named_in(each, found);
  else if (is_data(value))
    for (const [name, member] of Object.entries(value)) if (name !== 'id') named_in(member, found);
  return found;
}
