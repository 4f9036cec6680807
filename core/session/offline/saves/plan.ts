import { small_save } from './values';

/*
 * Decides what becomes of the saves that wait on this device, by their states alone. It reads and writes nothing: the
 * outbox tells it what there is, and does what it says.
 *
 * The server carries out related saves one after the other, in the order in which the user made them. Some saves are
 * late: the server has refused them, or they have a photo that didn't get over the line, or they wait for such saves.
 *
 * - Later saves pass the late ones, so corrections always leave, and text never waits for a photo.
 * - What a save ticks or chooses, such as "Complete", may close its record. The server takes no other changes after it, so
 *   choices never pass what they may close. If a save could leave but for its choices, these are split off.
 * - A refused save is joined with the later ones of its record, and sent once more. It also goes once more when the server
 *   has other changes of the record or its rows. Only then the user is asked.
 *
 * Otherwise, a save leaves as a whole. If the line or the server doesn't take so much, it is taken apart. The smallest part
 * is one photo.
 */

/**
 * - held: it has not left the device, so it can still be changed
 * - sent: the server has it, or may have it
 * - done: the server has carried it out, and the device is reading the result
 * - broken: its request was cut off, which only happens to photos
 * - slow: its request was cut off again and again, so that the end of its record doesn't wait for it any longer
 * - refused: the server has refused it
 * - too large: the server doesn't take it, perhaps because of a photo
 * - in doubt: the server may have the record already, and the user has been asked whether it is the same
 */
export type State = 'held' | 'sent' | 'done' | 'broken' | 'slow' | 'refused' | 'too large' | 'in doubt';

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
  /** Those of its values that are ticked or chosen, such as "Complete", which may close a record. With their copies. */
  choices: ReadonlyMap<string, string>;
  /** Those that are ticked. */
  ticks: ReadonlySet<string>;
  /** True for a save that has nothing but photos. */
  is_photo?: boolean;
  /** The copies of the records and lines that it creates, as long as the device doesn't know their ids on the server. */
  makes: readonly string[];
  /** The records and lines that its values name, of those that the server has not created yet. */
  names: readonly string[];
  /** What its record refers to, such as the trip of a stop, whether the save changes that or not. */
  links: readonly string[];
  /** The copies of the records in whose lists it adds or changes rows. */
  owners: readonly string[];
  /** True for a refused save that the user knows of and keeps as it is. */
  is_kept?: boolean;
  /** Whether it can be taken apart. What the server has refused in parts stays whole. */
  has_parts?: boolean;
}

export interface Plan {
  /** The saves that the server gets next. */
  send: string[];
  /** A save to be sent in parts. Make a new plan after that. */
  apart?: string;
  /** A save from which some values are split off, as a later one. Make a new plan after that. */
  split?: { save: string; values: string[] };
  /** Saves of one record to be sent as a single one, at the time of the first. Make a new plan after that. */
  join?: string[];
  /** Values of a late save that a later one has replaced. Make a new plan without them. */
  replaced?: { save: string; values: string[] };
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

/** The length of these saves as a single one. Later values replace earlier ones. */
const length_of = (...saves: readonly Save[]) =>
  [...new Map(saves.flatMap(({ values }) => [...values])).values()].reduce((sum, length) => sum + length, 0);

/** Whether something is left of a save without these values. */
const has_more = (save: Save, values: readonly string[]) =>
  save.values.size > values.length || save.makes.length > 0;

const is_one_of =
  (...states: readonly State[]) =>
  ({ state }: Save) =>
    states.includes(state);
const is_broken = is_one_of('broken', 'slow');
const is_waiting = is_one_of('held', 'broken', 'slow');
/** The server may have these. */
const is_out = is_one_of('sent', 'in doubt');
const is_underway = is_one_of('sent', 'done');
const is_sent = is_one_of('sent', 'done', 'in doubt');
const needs_user = is_one_of('refused', 'too large', 'in doubt');

/** Whether a save changes a record or row, or its record refers to that. */
const concerns = ({ copies, links }: Save, copy: string) => copies.includes(copy) || links.includes(copy);

/** What the steps of a plan have to know. */
interface Known {
  /** In the order in which the user made them. */
  all: readonly Save[];
  /** The saves that create what a save names or changes. Until these are done, it can't leave. */
  needs(save: Save): readonly Save[];
  /** Earlier saves that change the same copies, or whose records refer to these. */
  before(save: Save): readonly Save[];
  /** The earlier saves that have to be done first, because the server may not take them after this one. */
  may_close(save: Save): readonly Save[];
  /** Adds all saves on the device that need one of these, or one that does. */
  with_needing(saves: readonly Save[]): ReadonlySet<Save>;
  /** The saves that wait for the user, and all that has to wait with them. */
  undecided: ReadonlySet<Save>;
  /** The refused saves that the user keeps as they are, and all that needs them. Nothing else waits for these. */
  kept: ReadonlySet<Save>;
  /** All saves that others pass. */
  late: ReadonlySet<Save>;
}

function look_at(saves: readonly Save[]): Known {
  const all = [...saves].sort((one, other) => one.at - other.at);
  const creators = new Map(all.flatMap(save => save.makes.map(copy => [copy, save])));
  const needed = new Map<Save, Save[]>();
  const former = new Map<Save, Save[]>();
  /** All saves by the copies that they change, or to which their records refer. */
  const concerning = new Map<string, Save[]>();
  for (const save of all) {
    const { copies, names, links } = save;
    const creating = [...names, ...copies].map(copy => creators.get(copy));
    needed.set(save, creating.filter(each => each && each !== save) as Save[]);
    former.set(save, [...new Set(copies.flatMap(copy => concerning.get(copy) ?? []))]);
    for (const copy of new Set([...copies, ...links]))
      if (!concerning.get(copy)?.push(save)) concerning.set(copy, [save]);
  }
  const needs = (save: Save) => needed.get(save)!;
  const before = (save: Save) => former.get(save)!;

  function with_waiting(given: readonly Save[], waits_for: (save: Save) => readonly Save[]) {
    const found = new Set(given);
    for (let size = -1; size < found.size; ) {
      size = found.size;
      for (const save of all)
        if (is_waiting(save) && waits_for(save).some(each => found.has(each))) found.add(save);
    }
    return found;
  }
  const with_needing = (given: readonly Save[]) => with_waiting(given, needs);

  /** The user keeps a refused save only until the next one of its record. */
  const is_kept = ({ is_kept, record, at }: Save) =>
    !!is_kept && !all.some(each => each.record === record && each.at > at && is_waiting(each));
  const kept = with_needing(all.filter(is_kept));

  const closing = new Map<Save, Save[]>();
  for (const save of all) {
    const chosen = [...save.choices];
    const may_close = (former: Save) =>
      // A choice that was refused can be corrected like all else.
      chosen.some(
        ([value, copy]) =>
          concerns(former, copy) && !(former.state === 'refused' && former.values.has(value)),
      ) &&
      former.state !== 'done' &&
      !((former.state === 'slow' || former.state === 'too large') && former.record === save.record);
    closing.set(save, chosen.length ? before(save).filter(each => may_close(each) && !kept.has(each)) : []);
  }
  const may_close = (save: Save) => closing.get(save)!;
  const waits_for = (save: Save) => [...needs(save), ...may_close(save)];
  const asking = all.filter(save => needs_user(save) && !is_kept(save));
  const undecided = with_waiting(asking, waits_for);
  const late = with_waiting([...undecided, ...kept, ...all.filter(is_broken)], waits_for);
  return { all, needs, before, may_close, with_needing, undecided, kept, late };
}

type Step = (known: Known) => Partial<Plan> | undefined;

/** Takes a save apart that is too much for the line or the server. */
const take_apart: Step = ({ all }) => {
  const is_too_much = (save: Save) =>
    is_broken(save) ||
    save.state === 'too large' ||
    (save.state === 'held' && length_of(save) >= largest_save);
  const apart = all.find(save => save.has_parts && is_too_much(save));
  return apart && { apart: apart.id };
};

/** A row that is corrected before it leaves arrives as it was corrected, because the server may act on it at once. */
const correct_new_row: Step = ({ all, needs, before }) => {
  for (const save of all) {
    const [first, ...others] = new Set([...needs(save), ...before(save)]);
    const joins =
      !others.length &&
      first?.record === save.record &&
      [first, save].every(({ state }) => state === 'held') &&
      first.makes.some(copy => copy !== save.record && save.copies.includes(copy)) &&
      !save.names.length &&
      // Together, they must not be taken apart again.
      length_of(first, save) <= small_save / 2;
    if (joins) return { join: [first.id, save.id] };
  }
  return undefined;
};

/** Leaves out the values of a save that later ones replace, although they reach the server before it. */
function replace(
  former: Save,
  { all, needs }: Known,
  replaces: (save: Save, value: string) => boolean,
): Partial<Plan> | undefined {
  const later = all.filter(save => save.at > former.at && !needs(save).includes(former));
  const values = [...former.values.keys()].filter(value =>
    later.some(save => save.values.has(value) && replaces(save, value)),
  );
  return values.length ? { replaced: { save: former.id, values } } : undefined;
}
const replace_late: Step = known => {
  for (const save of known.all) {
    if (!is_waiting(save) && save.state !== 'too large') continue;
    const is_late = known.late.has(save);
    const passes = (later: Save, value: string) =>
      is_underway(later) || (is_late && !later.choices.has(value));
    const replaced = replace(save, known, passes);
    if (replaced) return replaced;
  }
  return undefined;
};

/** Whether something is on its way after which the server may take a refused save. */
function may_get_help(refused: Save, { all, needs, late, with_needing }: Known): boolean {
  const related = new Set([...with_needing([refused]), ...needs(refused)]);
  return all.some(save => {
    if (related.has(save)) return false;
    const is_same = save.record === refused.record;
    const is_coming = is_waiting(save) || is_underway(save);
    if (is_same && save.at > refused.at && is_sent(save)) return true;
    // A choice may need a photo of its record. Otherwise, the user needn't wait for photos.
    if (save.is_photo) return is_same && is_coming && !has_more(refused, [...refused.choices.keys()]);
    if (is_same) return false;
    const corrects = [...save.copies, ...save.owners].some(copy => refused.copies.includes(copy));
    return corrects && is_coming && !late.has(save);
  });
}

/** Joins a refused save with the later ones of its record. What these tick stays behind if it may close something else. */
const join_refused: Step = known => {
  const { all, needs, may_close, late } = known;
  for (const first of all) {
    if (first.state !== 'refused' || may_get_help(first, known)) continue;
    const join = [first];
    const can_join = (save: Save) =>
      save.record === first.record &&
      save.at > first.at &&
      (save.state === 'held' || save.state === 'refused') &&
      needs(save).every(each => join.includes(each) || !late.has(each)) &&
      // What has left since must not count as newer than this one.
      !all.some(
        each => is_sent(each) && each.at > first.at && each.copies.some(copy => save.copies.includes(copy)),
      ) &&
      // A line gets its id when the server has created it, so the save that creates it can't name it elsewhere.
      !save.names.some(copy => join.some(({ makes }) => makes.includes(copy)));
    for (const save of all) {
      if (!can_join(save)) continue;
      if (length_of(...join, save) >= largest_save) {
        if (save.has_parts) return { apart: save.id };
        continue;
      }
      const others = may_close(save).filter(each => !join.includes(each));
      // What is chosen may pass later saves, because the refused one may need it. It never passes earlier ones.
      const left = [...save.choices].flatMap(([value, copy]) => {
        const stays = (each: Save) => (save.ticks.has(value) || each.at < first.at) && concerns(each, copy);
        return !first.values.has(value) && others.some(stays) ? value : [];
      });
      if (!left.length) join.push(save);
      else if (has_more(save, left)) return { split: { save: save.id, values: left } };
    }
    if (join.length === 1) continue;
    for (const save of all) {
      const is_passed = save.at > first.at && !join.includes(save) && save.state !== 'done';
      const replaced = is_passed && replace(save, known, later => join.includes(later));
      if (replaced) return replaced;
    }
    return { join: join.map(({ id }) => id) };
  }
  return undefined;
};

/** Splits off the choices of a save that could leave without them. */
const split_choices: Step = ({ all, needs, may_close, late }) => {
  for (const save of all) {
    if (!is_waiting(save) || needs(save).some(each => late.has(each))) continue;
    const closed = may_close(save).filter(each => late.has(each) && !is_out(each));
    const values = [...save.choices].flatMap(([value, copy]) =>
      closed.some(each => concerns(each, copy)) ? value : [],
    );
    if (values.length && has_more(save, values)) return { split: { save: save.id, values } };
  }
  return undefined;
};

/** The saves that leave now. */
function next_of({ all, needs, before, may_close, late }: Known): readonly Save[] {
  const has_to_wait = (save: Save) =>
    before(save).some(
      each => each.state !== 'done' && (is_out(each) || !late.has(each) || may_close(save).includes(each)),
    );
  const free = all.filter(save => is_waiting(save) && !needs(save).length);
  // A later save can be at the server when this one returns, such as one without its photo.
  const passed = new Set(all.filter(({ state }) => state === 'sent').flatMap(before));
  const ready = free.filter(save => !has_to_wait(save) && !passed.has(save));
  const next = ready.filter(save => !is_broken(save));
  // The server may need a photo for what has passed it, so they don't leave together.
  for (const save of ready.filter(is_broken).sort((one, other) => length_of(one) - length_of(other)))
    if (!next.some(each => before(each).includes(save) || before(save).includes(each))) next.push(save);
  // A stop can also wait for its trip to be created. Then the two would wait for each other.
  const creating = free.filter(save => save.makes.length && !late.has(save));
  return next.length || all.some(is_sent) ? next : creating.slice(0, 1);
}

export function make_plan(saves: readonly Save[]): Plan {
  const known = look_at(saves);
  for (const step of [take_apart, correct_new_row, replace_late, join_refused, split_choices]) {
    const change = step(known);
    if (change) return { ...nothing, ...change };
  }
  const { all, undecided, kept, late } = known;
  const ids_of = (some: Iterable<Save>) => [...some].map(({ id }) => id);
  /** A later save of the record leaves by itself. The refused one is sent again after that. */
  const is_corrected = (refused: Save) =>
    all.some(
      save => save.record === refused.record && save.at > refused.at && is_waiting(save) && !late.has(save),
    );
  const ask = all.filter(
    save =>
      save.state === 'too large' ||
      (save.state === 'refused' && !may_get_help(save, known) && !is_corrected(save)),
  );
  const moving = all.filter(save => !undecided.has(save) && !kept.has(save));
  return {
    send: ids_of(next_of(known)),
    ask: ids_of(ask),
    moving: new Set(ids_of(moving)),
    undecided: new Set(ids_of(undecided)),
  };
}
