import type { Database } from '../database';
import { is_lasting } from './lasting-ids';
import { choices_in, record_of, rows_in, type SentPart, written_names } from './lines';
import { type LightTransaction, new_transaction } from './outbox';
import type { Place } from './values';

/** How a record or row reaches the server. */
interface Way {
  /** The id of its copy. */
  copy: string;
  /** The held transaction that takes in its changes, or else the record with which it is sent, as the id of its copy. */
  key: string;
  place: Place;
  /** The copy of the row around it. */
  row?: string;
  /** The latest transaction that has it, or the row around it. */
  former?: LightTransaction;
}

/** A new transaction, which gets a part of the user's save. */
export interface Entry {
  id: string;
  /** An earlier transaction of the same record, unless the user has saved this record itself. */
  former?: LightTransaction;
  parts: SentPart[];
}

/**
 * Sorts the changed parts of a save by the transactions that send them. The server can't find a row that it has not created
 * yet. Until then, the changes of a row travel the way in which it was created, whatever form they are typed in: inside the
 * same record, or by themselves. So does what is chosen in a row while earlier changes of it wait. It may close the row, and
 * if these changes are refused, they may lack it. Then the two can be joined.
 */
export async function by_transaction(store: Database, parts: readonly SentPart[]): Promise<Entry[]> {
  const { outbox, pending, refusals } = store;
  /** The ways of the rows and records that wait, by their copies. */
  const waiting_ways = new Map<string, Way>();
  const waiting = (await outbox.all()).filter(({ _id }) => pending.has(_id));
  waiting.sort((one, other) => Date.parse(one.created_at) - Date.parse(other.created_at));
  for (const former of waiting) {
    const rows = [...rows_in(store, former)];
    for (const [copy, { place, values }] of rows) {
      // Other work passes the refused saves that the user keeps, but their corrections don't.
      const corrects = (part: SentPart) =>
        store.get_record_id(part.model, part.place.id) === copy &&
        written_names(part).some(name => name in values);
      const is_kept = refusals.is_kept(former._id) && !parts.some(corrects);
      // A save also has the places around the rows that it changes.
      const is_passed = is_kept || !Object.keys(values).length;
      if (is_passed && !is_lasting(place.id)) continue;
      // The transaction that creates a row takes in its changes, but not those of the record around it: they may be a step.
      const joins = is_lasting(place.id) && place.owner && outbox.state_of(former) === 'held';
      // Later saves have only the places around the row, which they don't change.
      const [row = waiting_ways.get(copy)?.row] = rows.find(([, each]) => each.place === place.owner) ?? [];
      waiting_ways.set(copy, {
        copy,
        key: joins ? former._id : record_of(store, former),
        place,
        row,
        former,
      });
    }
  }

  const own = parts.flatMap(({ model, place }) => (place.owner ? [] : store.get_record_id(model, place.id)));
  const ways = new Map<Place, Way>();
  const entries = new Map<string, Entry>();
  for (const part of parts) {
    const { model, place: typed } = part;
    const copy = store.get_record_id(model, typed.id);
    const owner = typed.owner && ways.get(typed.owner);
    const known = waiting_ways.get(copy);
    const links = part.links ?? (known && pending.note_of(known.former!._id)!.lines?.[copy]?.links);
    // The server puts a row into the record with which it is sent, so a row can't be given to another record on that way.
    const is_moved = !typed.owner && links?.some(name => name in part.sent);
    const follows =
      !!known && !is_moved && (is_lasting(typed.id) || (await choices_in(store, part)).length > 0);
    const way: Way = follows
      ? known
      : {
          key: copy,
          ...owner,
          copy,
          row: owner?.copy,
          place: { ...typed, owner: owner?.place },
        };
    ways.set(typed, way);
    const { key, place, former } = way;
    const is_refused = !!refusals.words_about(model, typed.id);
    const is_new = typed.id < 0 && !pending.origin_of(typed.id);
    // Actions save their records first, also if nothing was changed. A refused record is then sent again.
    if (!written_names(part).length && !is_new && !(is_refused && parts.length === 1)) continue;
    const entry = entries.get(key) ?? {
      id: new_transaction(),
      former: own.includes(key) ? undefined : former,
      parts: [],
    };
    entries.set(key, entry);
    const row = place.owner?.owner && way.row;
    Object.assign(part, { place, row, links: follows ? links : part.links, transaction: entry.id });
    entry.parts.push(part);
  }
  // The record of the form comes last, because its save may close it.
  return [...entries.values()].sort((one, other) => Number(!one.former) - Number(!other.former));
}
