import { small_save } from './values';

/*
 * Decides what becomes of the saves that wait on this device, by their states alone. It reads and writes nothing: the
 * outbox tells it what there is, and does what it says.
 *
 * The server carries out related saves one after the other, in the order in which the user made them. If it refuses one,
 * the user has often corrected the mistake already, so the refused save is joined with the later ones of its record and
 * sent once more. Only then the user is asked.
 *
 * A save leaves as a whole, because the server may close its record at once. If the line or the server doesn't take so
 * much, it is taken apart. The smallest part is one photo. Later saves pass it after three attempts.
 */

/**
 * - held: it has not left the device, so it can still be changed
 * - sent: the server has it, or may have it
 * - done: the server has carried it out, and the device is reading the result
 * - slow: its request was cut off again and again, so later saves of its record pass it
 * - refused: the server has refused it
 * - too large: the server doesn't take it, perhaps because of a photo
 * - in doubt: the server may have the record already, and the user has been asked whether it is the same
 */
export type State = 'held' | 'sent' | 'done' | 'slow' | 'refused' | 'too large' | 'in doubt';

export interface Save {
  id: string;
  state: State;
  /** When the user made it. No two saves have the same time. */
  at: number;
  /** The record, as the id of its copy. */
  record: string;
  /** The copies that it changes: its record, and lines of that. */
  copies: readonly string[];
  /** The lengths of the values that it writes, by copy and field. */
  values: ReadonlyMap<string, number>;
  /** The copies of the records and lines that it creates, as long as the device doesn't know their ids on the server. */
  makes: readonly string[];
  /** The records and lines that its values name, of those that the server has not created yet. */
  names: readonly string[];
  /** What its record refers to, such as the trip of a stop, whether the save changes that or not. */
  links: readonly string[];
  /** True for a save that the user has just made although a former one of its record is refused. */
  corrects?: boolean;
  /** True for a refused save that the user knows of and keeps as it is. */
  is_kept?: boolean;
  /** True for a save that ticks something, such as "Complete". The server may take no other changes after it. */
  may_close?: boolean;
  /** True for a save that only takes ticks away. */
  may_reopen?: boolean;
  /** True for a large save that didn't get over the line. */
  is_cut_off?: boolean;
  /** Whether it can be taken apart. What the server has refused in parts stays whole. */
  has_parts?: boolean;
}

export interface Plan {
  /** The saves that the server gets next. */
  send: string[];
  /** A save to be sent in parts. Make a new plan after that. */
  apart?: string;
  /** Saves of one record to be sent as a single one, the oldest first, and its time. Make a new plan after that. */
  join?: { saves: string[]; at: number };
  /**
   * Values that other records have saved since, such as a line in a list of its own. Make a new plan without them. A
   * correction takes a time before the refused save, because the rest of that one may close the record.
   */
  replaced?: { save: string; values: string[]; correction?: { save: string; at: number } };
  /** Refused saves about which only the user can decide. */
  ask: string[];
  /** The saves that get on without the user. */
  moving: ReadonlySet<string>;
  /** The refused saves about which the user has yet to decide, and those that wait for them. */
  undecided: ReadonlySet<string>;
}

const nothing: Plan = { send: [], ask: [], moving: new Set(), undecided: new Set() };

/** Characters. Servers refuse larger documents. */
export const largest_save = 7_000_000;

const write_same_value = ({ values }: Save, other: Save) =>
  [...values.keys()].some(value => other.values.has(value));

/** The length of these saves as a single one. Later values replace earlier ones. */
const length_of = (...saves: readonly Save[]) =>
  [...new Map(saves.flatMap(({ values }) => [...values])).values()].reduce((sum, length) => sum + length, 0);

const is_waiting = ({ state }: Save) => state === 'held' || state === 'slow';
/** Later saves pass these. */
const is_passed = ({ state }: Save) => state === 'slow' || state === 'too large';

export function make_plan(saves: readonly Save[]): Plan {
  const all = [...saves].sort((one, other) => one.at - other.at);
  const apart = all.find(
    save =>
      save.has_parts &&
      (is_passed(save) || (save.state === 'held' && (save.is_cut_off || length_of(save) >= largest_save))),
  );
  if (apart) return { ...nothing, apart: apart.id };

  const creators = new Map(all.flatMap(save => save.makes.map(copy => [copy, save])));
  /** The saves that create what a save names or changes. Until these are done, it can't leave. */
  const needed = new Map<Save, Save[]>();
  /** Earlier saves that change the same copies, or whose records refer to these. */
  const before = new Map<Save, Save[]>();
  /** All saves by the copies that they change, or to which their records refer. */
  const concerning = new Map<string, Save[]>();
  for (const save of all) {
    const { copies, names, links, may_reopen } = save;
    const creating = [...names, ...copies].map(copy => creators.get(copy));
    const former = copies
      .flatMap(copy => concerning.get(copy) ?? [])
      // The server may have refused a row because its record was closed.
      .filter(each => !may_reopen || each.state !== 'refused' || each.record === save.record);
    needed.set(save, creating.filter(each => each && each !== save) as Save[]);
    before.set(save, former);
    for (const copy of new Set([...copies, ...links]))
      if (!concerning.get(copy)?.push(save)) concerning.set(copy, [save]);
  }

  /** Adds all saves on the device that fit, until no other one does. */
  function with_held(given: readonly Save[], fits: (save: Save, found: Set<Save>) => boolean) {
    const found = new Set(given);
    for (let size = -1; size < found.size; ) {
      size = found.size;
      for (const save of all) if (is_waiting(save) && fits(save, found)) found.add(save);
    }
    return found;
  }

  /** The last save of each value. */
  const latest = new Map(all.flatMap(save => [...save.values.keys()].map(value => [value, save])));

  const underway = all.filter(({ state }) => state === 'sent' || state === 'done');
  const in_doubt = all.filter(({ state }) => state === 'in doubt');
  /** The saves that can leave sooner or later. */
  const coming = with_held([...underway, ...in_doubt], (save, found) =>
    needed.get(save)!.every(each => found.has(each)),
  );
  const undecided = with_held(
    all.filter(({ state, is_kept }) => ['refused', 'too large'].includes(state) && !is_kept),
    (save, found) => [...needed.get(save)!, ...before.get(save)!].some(each => found.has(each)),
  );
  /**
   * Later saves pass one that never leaves, or that the line may never take, unless they write the same values. A refused
   * one has to be corrected first.
   */
  const holds_up = (former: Save, save: Save) =>
    former.state !== 'done' &&
    (write_same_value(former, save) ||
      (former.record === save.record
        ? !is_passed(former) && (coming.has(former) || undecided.has(former) || former.state === 'refused')
        : undecided.has(former)));
  const awaited_by = (save: Save) => [
    ...needed.get(save)!,
    ...before.get(save)!.filter(each => holds_up(each, save)),
  ];
  const moving = with_held(underway, (save, found) => awaited_by(save).every(each => found.has(each)));

  // A row that is corrected before it leaves arrives as it was corrected, because the server may act on it at once.
  for (const save of all) {
    const [first, ...others] = new Set([...needed.get(save)!, ...before.get(save)!]);
    const joins =
      !others.length &&
      first?.record === save.record &&
      [first, save].every(({ state }) => state === 'held') &&
      first.makes.some(copy => copy !== save.record && save.copies.includes(copy)) &&
      !save.names.length &&
      // Together, they must not be taken apart again.
      length_of(first, save) <= small_save / 2;
    if (joins) return { ...nothing, join: { saves: [first.id, save.id], at: first.at } };
  }

  const ask: string[] = [];
  for (const first of all) {
    const is_coming = coming.has(first);
    if (is_coming && !is_waiting(first)) continue;
    const later = all.filter(({ record, at }) => record === first.record && at > first.at);
    // Later saves that have passed this one can't be joined until the server has answered.
    if (later.some(each => underway.includes(each) || in_doubt.includes(each))) continue;
    for (const other of is_coming && !is_passed(first) ? [] : all) {
      if (other.at <= first.at || !coming.has(other)) continue;
      // Later saves of a record pass a photo that doesn't get through. With others, they are joined.
      if (!is_passed(first) && other.record === first.record) continue;
      const values = [...first.values.keys()].filter(value => other.values.has(value));
      if (values.length)
        return { ...nothing, replaced: { save: first.id, values, correction: moved_before(first, other) } };
    }
    // The server may take a later save only together with this one, which it has passed.
    const is_needed =
      first.state === 'refused' ||
      later.some(
        each =>
          (is_waiting(first) && each.state === 'refused') || (!is_coming && write_same_value(first, each)),
      );
    const join = is_needed && (joined_in_order(first, later) ?? joined_with_correction(first, later));
    if (join) return { ...nothing, join };
    if (['refused', 'too large'].includes(first.state)) ask.push(first.id);
  }

  /** Gives a correction a time before the refused save, unless an older value would win then. */
  function moved_before(refused: Save, correction: Save) {
    const at = all.indexOf(refused);
    const between = all.slice(at + 1, all.indexOf(correction));
    if (!correction.corrects || between.some(save => write_same_value(save, correction))) return undefined;
    return { save: correction.id, at: (refused.at + (all[at - 1]?.at ?? refused.at - 1)) / 2 };
  }

  /** Whether a later save can be added to joined ones. */
  function can_join(save: Save, join: readonly Save[]): boolean {
    return (
      save.record === join[0]!.record &&
      save.state !== 'too large' &&
      needed.get(save)!.every(each => join.includes(each) || moving.has(each)) &&
      // A line gets its id when the server has created it, so the save that creates it can't name it elsewhere.
      !save.names.some(copy => join.includes(creators.get(copy)!)) &&
      // Later saves replace the other values.
      [...join, save]
        .flatMap(each => [...each.values].filter(([value]) => latest.get(value) === each))
        .reduce((sum, [, length]) => sum + length, 0) < largest_save
    );
  }

  /** Later saves of a record or its lines, and of records that refer to these. */
  function related_after(first: Save, later: readonly Save[]): Save[] {
    const copies = new Set([first, ...later].flatMap(save => save.copies));
    const related = new Set([...copies].flatMap(copy => concerning.get(copy)!));
    return all.filter(save => save.at > first.at && related.has(save));
  }

  /** Joins a save with later ones so that none overtakes a related one. */
  function joined_in_order(first: Save, later: readonly Save[]): Plan['join'] {
    const join = [first];
    let { at } = first;
    let left: Save[] = [];
    /** Whether the server can carry out what is left before the joined saves. It may close what they change. */
    const can_follow = (save: Save) => {
      const joins = [...join, save];
      const dependents = with_held(joins, (each, found) => needed.get(each)!.some(one => found.has(one)));
      const concerned = new Set(joins.flatMap(({ copies, links }) => [...copies, ...links]));
      return all
        .filter(each => each.at > at && each.at < save.at && !join.includes(each))
        .every(each => !dependents.has(each) && !each.copies.some(copy => concerned.has(copy)));
    };
    for (const save of related_after(first, later))
      if (!can_join(save, join) || (left.length && !can_follow(save))) left.push(save);
      else {
        join.push(save);
        if (left.length) at = save.at;
        left = [];
      }
    return join.length > 1 && length_of(...join) < largest_save
      ? { saves: join.map(({ id }) => id), at }
      : undefined;
  }

  /** Joins a save with a later one that may correct it. That one overtakes only saves of other values. */
  function joined_with_correction(first: Save, later: readonly Save[]): Plan['join'] {
    const related = related_after(first, later).reverse();
    const closes_early = ({ may_close, record, at }: Save) =>
      may_close &&
      related.some(each => each.at < at && each.record !== record && each.links.includes(record));
    for (const correction of later.filter(each => each.corrects || write_same_value(first, each))) {
      if (closes_early(correction)) continue;
      const values = new Set(correction.values.keys());
      const with_former = [correction];
      for (const save of related) {
        if (save.at >= correction.at || ![...save.values.keys()].some(value => values.has(value))) continue;
        with_former.unshift(save);
        for (const value of save.values.keys()) values.add(value);
      }
      const join = [first];
      for (const save of with_former) if (can_join(save, join)) join.push(save);
      if (join.length > with_former.length) return { saves: join.map(({ id }) => id), at: first.at };
    }
    return undefined;
  }

  // A later save can be at the server when this one returns, such as one without its photo.
  const overtaken = new Set(all.flatMap(save => (save.state === 'sent' ? before.get(save)! : [])));
  const free = all.filter(save => is_waiting(save) && !awaited_by(save).length && !overtaken.has(save));
  // Stops reach the server before their trip.
  const has_to_wait = (save: Save) =>
    before.get(save)!.some(each => each.record !== save.record && each.state !== 'done' && moving.has(each));
  const ready = free.filter(save => !has_to_wait(save));
  const next = ready.filter(save => !is_passed(save));
  // The server may need a photo for what has passed it, so they don't leave together.
  for (const save of ready.filter(is_passed).sort((one, other) => length_of(one) - length_of(other)))
    if (!next.some(each => before.get(each)!.includes(save) || before.get(save)!.includes(each)))
      next.push(save);
  // A stop can also wait for its trip to be created. Then the two would wait for each other.
  const creating = [...free.filter(({ makes }) => makes.length), ...free];
  const send = next.length || underway.length ? next : creating.slice(0, 1);
  const ids_of = (saves: Iterable<Save>) => [...saves].map(({ id }) => id);
  return { send: ids_of(send), ask, moving: new Set(ids_of(moving)), undecided: new Set(ids_of(undecided)) };
}
