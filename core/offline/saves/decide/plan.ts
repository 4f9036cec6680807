import { largest_save, small_save } from '../values';
import { is_one_of, is_waiting, only_closes, type Relations, relations_of } from './relations';

/*
 * Decides what becomes of the saves that wait on this device, by their states alone. It reads and writes nothing:
 * `follow-plan.ts` tells it what there is, and does what it says. To change a rule, change the steps that name it.
 *
 * 1. Saves leave whole and in the order in which the user made them, as far as they concern the same records. New records
 *    that a save names or changes are created before it.
 * 2. Only what closes a record waits: for all that the server would not take after it, whether that was saved earlier or
 *    later, and however long it takes. Other values of the same save leave without it. A choice of which nothing tells
 *    whether it closes a record waits for what was saved before it or with it.
 * 3. Saves go ahead of late ones: those that the server has refused, whose photo doesn't get over the line, or that wait for
 *    such saves. Values that a later save has replaced don't arrive after it.
 * 4. What is too much for the line or the server is taken apart. The smallest part is one photo.
 * 5. A refused save takes in all that waits of its record: first the texts, and if it is refused again, also what closes the
 *    record, and the photos that can't leave without it. Then it is whole, and stays so until the user changes something of
 *    the record.
 * 6. The user is asked about a refused save when nothing is on its way after which the server may take it.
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
  /** Those of its values that close a record, such as "Finished". If nothing tells whether they do, they aren't sure. */
  closing: ReadonlyMap<string, { copy: string; is_sure: boolean }>;
  /** True for a save that only ticks or chooses something. The server may want a photo first. */
  only_chooses?: boolean;
  /** True for a save that has nothing but photos. */
  is_photo?: boolean;
  /** The copies of the records and lines that it creates, as long as the device doesn't know their ids on the server. */
  makes: readonly string[];
  /** The records and lines that its values name, of those that the server has not created yet, each with such a value. */
  names: ReadonlyMap<string, string>;
  /** What its record refers to, such as the trip of a stop, whether the save changes that or not. */
  links: readonly string[];
  /** The copies of the records in whose lists it adds or changes rows. */
  owners: readonly string[];
  /** True for a refused save that the user knows of and keeps as it is. */
  is_kept?: boolean;
  /** When the user was asked about it, if it was refused in this session. */
  asked_at?: number;
  /** Whether it can be taken apart. */
  has_parts?: boolean;
  /** True for a refused save that has taken in all that waits of its record. It isn't taken apart. */
  is_whole?: boolean;
}

/** What is done with saves before the next ones leave. */
export type Change =
  /** Sends a save in parts. */
  | { kind: 'take apart'; save: string }
  /** Sends some values of a save by themselves, after the others. */
  | { kind: 'split off'; save: string; values: readonly string[] }
  /** Sends saves of one record as a single one, at the time of the first. */
  | { kind: 'join'; saves: readonly string[]; is_whole: boolean }
  /** Doesn't send some values of a save. */
  | { kind: 'leave out'; save: string; values: readonly string[] };

export interface Plan {
  /** To be done first. Make a new plan after it. */
  change?: Change;
  /** The saves that the server gets next. */
  send: readonly string[];
  /** Refused saves about which only the user can decide. */
  ask: readonly string[];
  /** The saves that get on without the user. */
  moving: ReadonlySet<string>;
  /** The refused saves about which the user has yet to decide, and those that wait for them. */
  undecided: ReadonlySet<string>;
}

/** The length of these saves as a single one. Later values replace earlier ones. */
const length_of = (...saves: readonly Save[]) =>
  [...new Map(saves.flatMap(({ values }) => [...values])).values()].reduce((sum, length) => sum + length, 0);

/** Whether something is left of a save without these values. */
const has_more = (save: Save, values: readonly string[]) =>
  save.values.size > values.length || save.makes.length > 0;

/** The server has these, or may have them. */
const has_left = is_one_of('sent', 'done', 'in doubt');

type Step = (known: Relations) => Change | undefined;

/** Rule 4. */
const take_apart: Step = ({ all }) => {
  const is_too_much = (save: Save) =>
    is_one_of('broken', 'too large')(save) || (save.state === 'held' && length_of(save) >= largest_save);
  const apart = all.find(save => save.has_parts && is_too_much(save));
  return apart && { kind: 'take apart', save: apart.id };
};

/** Rule 3. */
const leave_out_replaced: Step = ({ all, needs, late }) => {
  for (const save of all) {
    if (!is_one_of('held', 'broken', 'too large')(save)) continue;
    const goes_ahead = (other: Save) =>
      other.at > save.at &&
      !needs(other).includes(save) &&
      (is_one_of('sent', 'done')(other) || (late.has(save) && !late.has(other)));
    const others = all.filter(goes_ahead);
    const values = [...save.values.keys()].filter(value => others.some(other => other.values.has(value)));
    if (values.length) return { kind: 'leave out', save: save.id, values };
  }
  return undefined;
};

/** Rule 2. */
const split_off_ends: Step = ({ all, closes, late }) => {
  for (const save of all) {
    if (!is_waiting(save) || save.is_whole) continue;
    const has_to_wait = (value: string) =>
      closes(save, value).some(each => each.at > save.at || late.has(each));
    const values = [...save.closing.keys()].filter(has_to_wait);
    if (values.length && has_more(save, values)) return { kind: 'split off', save: save.id, values };
  }
  return undefined;
};

/** Joins saves at the time of the first one. Those that the others pass lose their older values before that. */
function join(saves: readonly Save[], { all, needs }: Relations, is_whole = false): Change {
  for (const save of all) {
    if (save.at < saves[0]!.at || saves.includes(save) || save.state === 'done') continue;
    const later = saves.filter(each => each.at > save.at && !needs(each).includes(save));
    const values = [...save.values.keys()].filter(value => later.some(each => each.values.has(value)));
    if (values.length) return { kind: 'leave out', save: save.id, values };
  }
  return { kind: 'join', saves: saves.map(({ id }) => id), is_whole };
}

/** Rule 1. A new record that is not named any more, such as a customer who was replaced, must not hold up the others. */
const join_renamed: Step = known => {
  for (const first of known.all.filter(is_one_of('held', 'refused'))) {
    const named = [...first.names.values()];
    const names_another = (save: Save) =>
      save.state === 'held' &&
      save.record === first.record &&
      save.at > first.at &&
      named.some(value => save.values.has(value)) &&
      known.needs(save).every(each => each === first) &&
      length_of(first, save) < largest_save;
    const other = known.all.find(names_another);
    if (other) return join([first, other], known);
  }
  return undefined;
};

/** Rule 2. Of several ends of a record, the server would only take the first. */
const join_ends: Step = known => {
  const held = known.all.filter(save => save.state === 'held' && save.closing.size > 0);
  for (const first of held) {
    const end = [...first.closing.values()].find(({ is_sure }) => is_sure);
    if (!end || !only_closes(first, end.copy)) continue;
    const is_next = (save: Save) =>
      save.record === first.record && save.at > first.at && only_closes(save, end.copy);
    const other = held.find(is_next);
    if (other) return join([first, other], known);
  }
  return undefined;
};

/** Rule 5. */
const join_refused: Step = known => {
  const is_refused = (save: Save) => save.state === 'refused' || (save.is_whole && !has_left(save));
  for (const refused of known.all.filter(is_refused)) {
    const change = take_in(refused, known);
    if (change) return change;
  }
  return undefined;
};

function take_in(refused: Save, known: Relations): Change | undefined {
  const { all, needs, closes } = known;
  const later = all.filter(({ at }) => at > refused.at);
  // What has left since must not count as newer than the joined save.
  const gone = later.filter(has_left);
  const is_overtaken = ({ copies }: Save) =>
    gone.some(save => save.copies.some(copy => copies.includes(copy)));
  if (is_overtaken(refused)) return undefined;

  const taken = [refused];
  const can_join = (save: Save) =>
    save.record === refused.record &&
    is_one_of('held', 'broken', 'refused')(save) &&
    !is_overtaken(save) &&
    needs(save).every(each => taken.includes(each)) &&
    // A line gets its id when the server has created it, so the save that creates it can't name it elsewhere.
    !taken.some(({ makes }) => makes.some(copy => save.names.has(copy)));
  /** Whether a save has nothing but what closes a record, or may close it. */
  const is_end = (save: Save) => !has_more(save, [...save.closing.keys()]);

  for (const save of later) {
    if (save.is_photo || is_end(save) || !can_join(save)) continue;
    // If the request broke off, the save would be taken apart, refused again, and so on.
    const is_small = length_of(...(length_of(refused) > small_save ? [] : taken), save) <= small_save;
    if (is_small) taken.push(save);
    else if (save.has_parts) return { kind: 'take apart', save: save.id };
  }
  if (taken.length > 1) return join(taken, known);
  if (may_get_help(refused, known)) return undefined;

  // If nothing tells whether a choice closes the record, it may be what the user was asked for.
  const is_answer = ({ at, closing }: Save) =>
    at > (refused.asked_at ?? at) && [...closing.values()].every(({ is_sure }) => !is_sure);
  const belongs = (save: Save) =>
    is_end(save)
      ? closes(save).every(each => taken.includes(each)) || is_answer(save)
      : save.saved_at === refused.saved_at || needs(save).some(each => taken.includes(each));
  for (const save of later)
    if (can_join(save) && belongs(save) && length_of(...taken, save) < largest_save) taken.push(save);
  return taken.length > 1 ? join(taken, known, true) : undefined;
}

/** Whether something gets on without the user after which the server may take a refused save. Rule 6. */
const may_get_help = (refused: Save, { all, moving }: Relations): boolean =>
  all.some(save => {
    if (!moving.has(save)) return false;
    // A choice may need a photo, and a photo that was added after the question may be the answer. Otherwise, the user needn't
    // wait for photos.
    if (save.is_photo)
      return (
        save.record === refused.record &&
        (refused.only_chooses ||
          save.at > (refused.asked_at ?? save.at) ||
          (save.saved_at === refused.saved_at && save.state === 'sent'))
      );
    return [...save.copies, ...save.owners].some(
      copy => refused.copies.includes(copy) || refused.links.includes(copy),
    );
  });

/** The saves that leave now. Rules 1 to 3. */
function next_of({ all, needs, before, closes, late, needs_user }: Relations): readonly Save[] {
  const is_out = is_one_of('sent', 'in doubt');
  const has_to_wait = (save: Save) =>
    closes(save).length > 0 ||
    before(save).some(each => each.state !== 'done' && (is_out(each) || !late.has(each)));
  const free = all.filter(save => is_waiting(save) && !needs(save).length);
  // A later save can be at the server when this one returns, such as one without its photo.
  const passed = new Set(all.filter(({ state }) => state === 'sent').flatMap(before));
  const ready = free.filter(save => !has_to_wait(save) && !passed.has(save));
  const next = ready.filter(({ state }) => state === 'held');
  // Saves can wait for each other, such as a stop for its new trip, and that for its stops. Then the first one begins. It
  // doesn't wait for photos, which may take hours.
  const may_begin = (save: Save) => save.state === 'held' && !closes(save).length && !needs_user.has(save);
  if (!next.length && !all.some(has_left)) next.push(...free.filter(may_begin).slice(0, 1));
  const broken = ready.filter(({ state }) => state === 'broken');
  // The server may need a photo for what has passed it, so they don't leave together.
  for (const save of broken.sort((one, other) => length_of(one) - length_of(other)))
    if (!next.some(each => before(each).includes(save) || before(save).includes(each))) next.push(save);
  if (next.length || all.some(has_left)) return next;
  // Ends can wait for each other, too.
  return free.filter(save => !needs_user.has(save)).slice(0, 1);
}

/** The first one that finds something to change is carried out. Then all begin anew. */
const steps: readonly Step[] = [
  // What can't leave as it is would be joined in vain.
  take_apart,
  // Joined saves get the time of the first one, so older values must be gone before.
  leave_out_replaced,
  // The end of a record must not be joined with a text.
  split_off_ends,
  join_ends,
  // A record that is free again can leave, and then needn't be joined with a refused one.
  join_renamed,
  join_refused,
];

export function make_plan(saves: readonly Save[]): Plan {
  const known = relations_of(saves);
  const nothing = { send: [], ask: [], moving: new Set<string>(), undecided: new Set<string>() };
  for (const step of steps) {
    const change = step(known);
    if (change) return { ...nothing, change };
  }
  const { all, moving, undecided } = known;
  const ids_of = (some: Iterable<Save>) => [...some].map(({ id }) => id);
  const is_asked = (save: Save) =>
    save.state === 'too large' || (save.state === 'refused' && !may_get_help(save, known));
  return {
    send: ids_of(next_of(known)),
    ask: ids_of(all.filter(is_asked)),
    moving: new Set(ids_of(moving)),
    undecided: new Set(ids_of(undecided)),
  };
}
