import { small_save } from './values';

/*
 * Decides what becomes of the saves that wait on this device, by their states alone. It reads and writes nothing: the
 * outbox tells it what there is, and does what it says.
 *
 * Related saves reach the server one after the other, in the order in which the user made them. Some are late: their photo
 * doesn't get over the line, or the server has refused them. Then these rules hold:
 *
 * - Text goes ahead of late saves.
 * - What the user ticks or chooses, such as "Finished", may close a record, which takes no other changes after that. So it
 *   never goes ahead of anything that it may close, however long that takes. Other values of the same save leave without it.
 * - If the server refuses a text that went ahead of its own choice, it is sent again together with that.
 * - A refused save is joined with the later ones of its record, and sent once more. If something later would help, such as
 *   a row of the same record, it waits for that. Then the choices and photos that it may lack are tried with it, one by
 *   one. Only then the user is asked.
 *
 * Otherwise, a save leaves as a whole. If the line or the server doesn't take so much, it is taken apart. The smallest part
 * is one photo.
 */

/**
 * - held: it has not left the device, so it can still be changed
 * - sent: the server has it, or may have it
 * - done: the server has carried it out, and the device is reading the result
 * - broken: its request was cut off, which only happens to photos
 * - refused: the server has refused it
 * - too large: the server doesn't take it, perhaps because of a photo
 * - in doubt: the server may have the record already, and the user has been asked whether it is the same
 */
export type State = 'held' | 'sent' | 'done' | 'broken' | 'refused' | 'too large' | 'in doubt';

export interface Save {
  id: string;
  state: State;
  /** When the user made it. No two saves have the same time. */
  at: number;
  /** The same for all parts of a save that was taken apart. */
  saved_at: unknown;
  /** The record, as the id of its copy. */
  record: string;
  /** The copies that it changes: its record, and lines of that. */
  copies: readonly string[];
  /** The lengths of the values that it writes, by copy and field. */
  values: ReadonlyMap<string, number>;
  /** Those of its values that are ticked or chosen, such as "Finished", which may close a record. With their copies. */
  choices: ReadonlyMap<string, string>;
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
  /** If it was refused and is sent with a later one, to see whether it lacks that: the time and values of that one. */
  tried?: { at: number; values: ReadonlySet<string> };
  /** True for such a later one, after it was taken out again. */
  was_tried?: boolean;
}

export interface Plan {
  /** The saves that the server gets next. */
  send: string[];
  /** A save to be sent in parts. Make a new plan after this and each of the following. */
  apart?: string;
  /** A save from which some values are split off, as a later one. */
  split?: { save: string; values: string[] };
  /** Saves of one record to be sent as a single one, at the time of the first. */
  join?: string[];
  /** A refused save to be sent with a later one, to see whether it lacks that. */
  tried?: string[];
  /** A refused save from which the later one is taken out again. */
  out?: string;
  /** Values of a late save that a later one has replaced. */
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
const is_waiting = is_one_of('held', 'broken');
const is_underway = is_one_of('sent', 'done');
const is_late = is_one_of('broken', 'refused');
/** The server may have these. */
const is_out = is_one_of('sent', 'in doubt');

/** Whether a save changes a record or row, or its record refers to that. */
const concerns = ({ copies, links }: Save, copy: string) => copies.includes(copy) || links.includes(copy);

/** The choices of a save that may close one of the others. */
const closing = (save: Save, others: readonly Save[]) =>
  [...save.choices].flatMap(([value, copy]) => (others.some(each => concerns(each, copy)) ? value : []));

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
  /** The saves that get on without the user. */
  moving: ReadonlySet<Save>;
  /** The saves about which the user has yet to decide, and those that wait for them. */
  undecided: ReadonlySet<Save>;
  /** The saves ahead of which text goes. */
  late: ReadonlySet<Save>;
  /** A refused save, and those that wait for no other decision of the user. */
  held_up_by(refused: Save): ReadonlySet<Save>;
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

  /** Adds the saves on the device that wait for one of these, or for one that does. */
  function with_waiting(given: readonly Save[], waits_for: (save: Save) => readonly Save[]) {
    const found = new Set(given);
    for (let size = -1; size < found.size; ) {
      size = found.size;
      for (const save of all)
        if (is_waiting(save) && waits_for(save).some(each => found.has(each))) found.add(save);
    }
    return found;
  }
  const kept = with_waiting(
    all.filter(({ is_kept }) => is_kept),
    needs,
  );

  const closed = new Map<Save, Save[]>();
  for (const save of all) {
    const open = before(save).filter(each => each.state !== 'done' && !kept.has(each));
    closed.set(
      save,
      open.filter(each => closing(save, [each]).length),
    );
  }
  const may_close = (save: Save) => closed.get(save)!;
  const waits_for = (save: Save) => [...needs(save), ...may_close(save)];

  const moving = new Set<Save>();
  /** A refused text waits for a choice that was saved with it, if that waits for something else. */
  const waits_for_choice = (refused: Save) => {
    const is_its = (save: Save) =>
      save.record === refused.record && save.saved_at === refused.saved_at && save.choices.size > 0;
    const choice = all.find(save => save !== refused && is_its(save));
    const others = choice ? may_close(choice).filter(each => each !== refused) : [];
    return refused.state === 'refused' && others.length > 0 && others.every(each => moving.has(each));
  };
  const gets_on = (save: Save) =>
    is_underway(save) ||
    (is_waiting(save) && waits_for(save).every(each => moving.has(each))) ||
    waits_for_choice(save);
  for (let size = -1; size < moving.size; ) {
    size = moving.size;
    for (const save of all) if (!kept.has(save) && gets_on(save)) moving.add(save);
  }

  const undecided = new Set(all.filter(save => !moving.has(save) && !kept.has(save)));
  const late = with_waiting(
    all.filter(save => !moving.has(save) || is_late(save)),
    waits_for,
  );
  const held_up_by = (refused: Save) => {
    const others = [...undecided].filter(save => !is_waiting(save) && save !== refused);
    const waiting = with_waiting(others, waits_for);
    return new Set([...undecided].filter(each => !waiting.has(each)));
  };
  return { all, needs, before, may_close, moving, undecided, late, held_up_by };
}

type Step = (known: Known) => Partial<Plan> | undefined;

/** Takes a save apart that is too much for the line or the server. */
const take_apart: Step = ({ all }) => {
  const is_too_much = (save: Save) =>
    save.state === 'broken' ||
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
  // A save that was tried with a refused one replaces older values once the server has taken it.
  const is_later = ({ at, state, tried }: Save, value: string) =>
    at > former.at || (state === 'done' && !!tried && tried.at > former.at && tried.values.has(value));
  const others = all.filter(save => !needs(save).includes(former));
  const values = [...former.values.keys()].filter(value =>
    others.some(save => save.values.has(value) && is_later(save, value) && replaces(save, value)),
  );
  return values.length ? { replaced: { save: former.id, values } } : undefined;
}
const replace_late: Step = known => {
  for (const save of known.all.filter(is_one_of('held', 'broken', 'too large'))) {
    const is_passed = known.late.has(save);
    const replaced = replace(
      save,
      known,
      (later, value) => is_underway(later) || (is_passed && !later.choices.has(value)),
    );
    if (replaced) return replaced;
  }
  return undefined;
};
/** Two saves can wait for each other if the user has corrected one of them in the form of the other. */
const replace_refused: Step = known => {
  // A choice must not close the record before the correction arrives.
  for (const save of known.all.filter(({ state, choices }) => state === 'refused' && !choices.size)) {
    const is_correction = (later: Save, value: string) =>
      later.record !== save.record && known.undecided.has(later) && !later.choices.has(value);
    const replaced = replace(save, known, is_correction);
    if (replaced) return replaced;
  }
  return undefined;
};

/** Joins saves at the time of the first one. Those that the others pass lose their older values before that. */
function join_all(join: readonly Save[], known: Known): Partial<Plan> {
  for (const save of known.all) {
    const is_passed = save.at > join[0]!.at && !join.includes(save) && save.state !== 'done';
    const replaced = is_passed && replace(save, known, later => join.includes(later));
    if (replaced) return replaced;
  }
  return { join: join.map(({ id }) => id) };
}

/** The next photo takes the place of one that the server doesn't take. */
const replace_large: Step = known => {
  for (const large of known.all.filter(({ state }) => state === 'too large')) {
    const has_its = ({ record, values }: Save) =>
      record === large.record && [...large.values.keys()].every(value => values.has(value));
    const next = known.all.find(save => save.state === 'held' && save.at > large.at && has_its(save));
    if (!next) continue;
    const others = [...next.values.keys()].filter(value => !large.values.has(value));
    return others.length ? { split: { save: next.id, values: others } } : join_all([large, next], known);
  }
  return undefined;
};

/** Whether something gets on without the user after which the server may take a refused save. */
const may_get_help = (refused: Save, { all, moving }: Known): boolean =>
  all.some(save => {
    if (!moving.has(save)) return false;
    // A choice may need a photo of its record. Otherwise, the user needn't wait for photos.
    if (save.is_photo)
      return save.record === refused.record && !has_more(refused, [...refused.choices.keys()]);
    const is_step =
      save.at < refused.at && [...save.choices.values()].some(copy => refused.links.includes(copy));
    return is_step || [...save.copies, ...save.owners].some(copy => refused.copies.includes(copy));
  });

/** Takes a save out again that was tried with a refused one and didn't help. */
const take_out: Step = ({ all }) => {
  const refused = all.find(save => save.tried && is_late(save));
  return refused && { out: refused.id };
};

/** Joins a refused save with the later ones of its record. If there are none, it is tried with a choice or photo. */
const join_refused: Step = known => {
  const { all, needs, may_close, moving, late } = known;
  for (const first of all) {
    if (first.state !== 'refused' || moving.has(first)) continue;
    const join = [first];
    const rest: Save[] = [];
    const can_join = (save: Save) =>
      save.record === first.record &&
      save.at > first.at &&
      (save.state === 'held' || save.state === 'refused') &&
      needs(save).every(each => join.includes(each) || !late.has(each)) &&
      // What has left since must not count as newer than this one.
      !all.some(
        each =>
          (is_out(each) || is_underway(each)) &&
          each.at > first.at &&
          each.copies.some(copy => save.copies.includes(copy)),
      ) &&
      // A line gets its id when the server has created it, so the save that creates it can't name it elsewhere.
      !save.names.some(copy => join.some(({ makes }) => makes.includes(copy)));
    for (const save of all) {
      if (!can_join(save)) continue;
      if (length_of(...join, save) >= largest_save) {
        if (save.has_parts) return { apart: save.id };
        continue;
      }
      const choices = [...save.choices.keys()];
      const stay =
        may_close(save).some(each => !join.includes(each)) ||
        // A later state may be the next step.
        choices.some(value => join.some(each => each.choices.has(value)));
      const is_new_photo = save.is_photo && ![...save.values.keys()].some(value => first.values.has(value));
      if (is_new_photo || (stay && !has_more(save, choices))) rest.push(save);
      else if (stay) return { split: { save: save.id, values: choices } };
      else join.push(save);
    }
    if (join.length > 1) return join_all(join, known);
    if (may_get_help(first, known)) continue;
    const held_up = known.held_up_by(first);
    const may_help = (save: Save) => {
      const waits_for = [...needs(save), ...may_close(save)];
      return (
        !save.was_tried &&
        waits_for.length > 0 &&
        waits_for.every(each => each.at >= first.at && held_up.has(each))
      );
    };
    // A photo takes long, so it comes last.
    const [next] = rest.filter(may_help).sort((one, other) => Number(one.is_photo) - Number(other.is_photo));
    if (next) return { tried: [first.id, next.id] };
  }
  return undefined;
};

/** Splits off the choices of a save that could leave without them. */
const split_choices: Step = ({ all, needs, may_close, late }) => {
  for (const save of all) {
    if (!is_waiting(save) || needs(save).some(each => late.has(each))) continue;
    const values = closing(
      save,
      may_close(save).filter(each => late.has(each)),
    );
    if (values.length && has_more(save, values)) return { split: { save: save.id, values } };
  }
  return undefined;
};

/** The saves that leave now. */
function next_of({ all, needs, before, may_close, late }: Known): readonly Save[] {
  const has_to_wait = (save: Save) =>
    may_close(save).length > 0 ||
    before(save).some(each => each.state !== 'done' && (is_out(each) || !late.has(each)));
  const free = all.filter(save => is_waiting(save) && !needs(save).length);
  // A later save can be at the server when this one returns, such as one without its photo.
  const passed = new Set(all.filter(({ state }) => state === 'sent').flatMap(before));
  const ready = free.filter(save => !has_to_wait(save) && !passed.has(save));
  const next = ready.filter(({ state }) => state === 'held');
  const broken = ready.filter(({ state }) => state === 'broken');
  // The server may need a photo for what has passed it, so they don't leave together.
  for (const save of broken.sort((one, other) => length_of(one) - length_of(other)))
    if (!next.some(each => before(each).includes(save) || before(save).includes(each))) next.push(save);
  // A stop can also wait for its trip to be created. Then the two would wait for each other.
  const creating = free.filter(save => save.makes.length && !late.has(save));
  return next.length || all.some(save => is_out(save) || is_underway(save)) ? next : creating.slice(0, 1);
}

const steps = [
  take_out,
  take_apart,
  correct_new_row,
  replace_large,
  replace_late,
  join_refused,
  split_choices,
  replace_refused,
];

export function make_plan(saves: readonly Save[]): Plan {
  const known = look_at(saves);
  for (const step of steps) {
    const change = step(known);
    if (change) return { ...nothing, ...change };
  }
  const { all, moving, undecided } = known;
  const ids_of = (some: Iterable<Save>) => [...some].map(({ id }) => id);
  const is_asked = (save: Save) =>
    save.state === 'too large' ||
    (save.state === 'refused' && !moving.has(save) && !may_get_help(save, known));
  return {
    send: ids_of(next_of(known)),
    ask: ids_of(all.filter(is_asked)),
    moving: new Set(ids_of(moving)),
    undecided: new Set(ids_of(undecided)),
  };
}
