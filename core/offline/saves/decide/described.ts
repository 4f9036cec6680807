import type { Database } from '../../database';
import { record_of, rows_in } from '../lines';
import type { LightTransaction } from '../outbox';
import { ids_in, is_photo, length_of, named_in, parts_of, record_in, small_save } from '../values';
import type { Save } from './plan';

export type Made = Pick<LightTransaction, '_id' | 'created_at'>;

/** When the user made a save. Its parts come one after the other. */
export const time_of = ({ pending }: Database, { _id, created_at }: Made): number =>
  Date.parse(created_at) + (pending.note_of(_id)?.order ?? 0);

/** What the plan has to know of the saves that are not over. `files` were put aside. */
export function described(store: Database, all: readonly LightTransaction[], files: readonly Save[]): Save[] {
  const { pending } = store;
  const left = all.filter(({ _id }) => !pending.is_withdrawn(_id));
  const own = left.filter(({ _id }) => pending.has(_id));
  /** The copies of new records and lines, by their ids. */
  const made = new Map<number, string>();
  for (const { _id } of own) {
    const { made: ids, copies } = pending.note_of(_id)!;
    for (const id of pending.unnamed.has(_id) ? [] : ids)
      made.set(id, copies.find(copy => copy.endsWith(`:${id}`))!);
  }
  return [...files, ...own.map(each => describe(store, each, made)), ...elsewhere(store, left)];
}

function describe(store: Database, transaction: LightTransaction, made: ReadonlyMap<number, string>): Save {
  const { closing, outbox, pending, refusals, uploads } = store;
  const { _id: id, created_at } = transaction;
  const note = pending.note_of(id)!;
  const record = record_in(transaction) ?? { id: 0 };
  const key = record_of(store, transaction);
  const rows = rows_in(store, transaction);
  const state = outbox.state_of(transaction);
  const is_whole = note.refusal !== undefined;
  // If the app has ended while it took the save apart, the note still has all rows. Of a save that is done, the server may
  // keep no values.
  const changed = Object.entries({ [key]: { names: note.names ?? [] }, ...note.lines }).filter(
    ([copy]) => state === 'done' || rows.has(copy),
  );
  const written = changed.flatMap(([copy, { names }]) =>
    names.map(name => ({ key: `${copy} ${name}`, copy, name, value: rows.get(copy)?.values[name] })),
  );
  const chosen = written.filter(
    ({ name, value }) => value === true || (value && note.choices?.includes(name)),
  );
  return {
    id,
    state,
    at: time_of(store, transaction),
    saved_at: created_at,
    record: key,
    // A new row can lie in the list of another one that an earlier save creates.
    copies: [
      ...new Set([...changed.map(([copy]) => copy), ...ids_in(record).flatMap(id => made.get(id) ?? [])]),
    ],
    values: new Map(written.map(({ key, value }) => [key, length_of(value)])),
    makes: note.made.flatMap(id => made.get(id) ?? []),
    names: new Map(
      written.flatMap(({ key, value }) =>
        [...named_in(value)].flatMap(id => {
          const copy = id === record.id ? undefined : made.get(id);
          return copy ? [[copy, key] as const] : [];
        }),
      ),
    ),
    links: note.links ?? [],
    owners: note.owners ?? [],
    closing: new Map(
      chosen.flatMap(({ key, copy, name, value }) => {
        const closes = closing.closes(copy.split(':')[0]!, name, value);
        return closes === false ? [] : [[key, { copy, is_sure: !!closes }] as const];
      }),
    ),
    only_chooses: chosen.length === written.length,
    is_photo: uploads.photos.has(id) || is_photo(record),
    is_kept: outbox.needs_user(transaction) && refusals.is_kept(id),
    asked_at: refusals.time_of_question(id),
    is_whole,
    has_parts: !is_whole && length_of(record) > small_save && parts_of(record, note.made).length > 1,
  };
}

/** Saves for other companies in which the user works. They go on, but only in their company they can be joined. */
function elsewhere(store: Database, all: readonly LightTransaction[]): Save[] {
  const { outbox, pending } = store;
  const others = all.filter(({ _id }) => !pending.has(_id));
  // Only that company knows which ids the server has given to lines.
  const is_stuck = (each: LightTransaction) =>
    each.awaits?.length || !['held', 'sent', 'done', 'broken'].includes(outbox.state_of(each));
  const stuck = others.filter(is_stuck).map(each => record_of(store, each));
  return others.flatMap(each => {
    const record = record_of(store, each);
    if (stuck.includes(record)) return [];
    const { _id: id, created_at } = each;
    const [at, state, copy] = [Date.parse(created_at), outbox.state_of(each), `elsewhere ${record}`];
    const is_ticked = Object.values(record_in(each) ?? {}).includes(true);
    const closing = new Map(is_ticked ? [[copy, { copy, is_sure: false }]] : []);
    const none = { values: new Map(), owners: [], makes: [], names: new Map(), links: [] };
    return { id, at, saved_at: at, state, record: copy, copies: [copy], closing, ...none };
  });
}
