import { when } from 'mobx';
import { at_most } from '../../expr/common/at-most';
import { is_set } from '../../expr/common/is-set';
import { emptied, outdated_by } from '../../expr/dependencies';
import { holds_number, is_choice, type_of } from '../../expr/field-types';
import { missing_in } from '../../session/connection/recovery';
import { Failure, may_succeed_later, tell_failure, tell_refusal } from '../../session/requests/failures';
import { first_answer } from '../../session/requests/first-answer';
import { object_with, or_null } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import { own } from '../by-name';
import { BinaryValue } from '../holders/binary-value';
import { saved_somewhere } from '../record-ids';
import { is_loaded } from '../same-record';
import type { RecordValues } from '../types';
import { files_due } from './before-save';
import { changes_since, field_of, last_moment } from './edits';
import { field_index, is_one2many } from './field-index';
import { tell_no_answer } from './not-done';
import type { Record } from './record';
import { latest_record } from './replacing';
import { differing_values, edits_behind, note_unedited, take_over_values, unread_lists } from './values';

/*
 * Only the server knows what follows from an edit, such as the price from the product. What happens, in this order:
 *
 * 1. Question. An edit asks the server (`server_on_change`). Only the latest question of a record counts, so it includes
 *    the earlier edits that have no answer yet (`ask`).
 * 2. Answer. It replaces nothing that was typed after the edits of its question (`take_answer`).
 * 3. Refusal. If the server refuses a question about several edits, it is asked about the first one alone, then about the
 *    others. If it refuses these, too, it is asked about the latest one alone. After two refused edits, the rest is left alone.
 * 4. Lost answer. If no answer comes, or the server has failed, the edits stay in `work.unanswered`. The server is asked again
 *    as soon as it can be reached, and before a save (`ask_again`). Without a network, what follows from the edits is `undefined`
 *    until then (`empty_outdated`). The server is asked with the values from before (`former_values`), because many calculate
 *    with them.
 * 5. No answer. If the server refuses an edit, or its answer is lost again before a save, awaited values get back what stood
 *    there before, but for links that don't fit any more. The price of the former product is emptied if the user must fill it in
 *    (`leave_to_user`). A save that waits for the answer stops, so that the user can look at them.
 */

/** Null if nothing follows from the change. */
const is_reaction = or_null(object_with<RecordValues>({}));

/** Names of changed fields, each with the edit that its value comes from. */
type Asked = ReadonlyMap<string, number>;

export interface PendingRequest {
  /** The fields whose answer is still to come. */
  asked: Asked;
  silent: boolean;
  /**
   * For the rows of a list: when the server was asked. The answer replaces what the server filled in before that,
   * even if the edit itself is older.
   */
  knows: number;
  /** False if the user was told that no answer came. */
  done: Promise<boolean>;
}

/**
 * Asks the server what follows from changed fields. If a question is still open, the new one includes its fields, and
 * the former answer is ignored. For a list, the caller names the edit, because it was made in one of the rows.
 */
export function server_on_change(
  record: Record,
  names: readonly string[],
  silent: boolean,
  edit?: number,
): Promise<boolean> {
  const { edits } = record.work;
  const asked = new Map(names.map(name => [name, edit ?? edits.edit_of(name, last_moment())]));
  return ask(record, asked, silent, edit && last_moment());
}

function ask(record: Record, asked: Asked, silent: boolean, knows = 0): Promise<boolean> {
  const { work } = record;
  const open = work.on_change;
  const request: PendingRequest = {
    // Include earlier edits that still need an answer. Many servers repeat the former price, which would then count as the
    // answer about another product.
    asked: new Map([...still_asked(record), ...asked]),
    silent: silent && (open?.silent ?? true),
    knows: Math.max(knows, open?.knows ?? 0),
    done: Promise.resolve(true),
  };
  work.on_change = request;
  note_asked(record);
  request.done = answer_to(record, request).finally(() => note_asked(record));
  return request.done;
}

/** Milliseconds. A save waits for the server's answer, and so for the lists that the server needs for it. */
const longest_read = 10_000;

/**
 * Servers may calculate with the rows of a list that has an `on_change_method`. Until the user opens its tab, the record
 * only has their ids, so the list must be read first. If that fails or takes too long, the server gets the ids.
 */
const lists_due = (record: Record): Promise<unknown>[] =>
  field_index(record.screen)
    .of_type('one2many')
    .filter(is_one2many)
    .filter(({ on_change_method }) => on_change_method && record === record.screen.active_record)
    .map(async field => {
      if (saved_somewhere(record.id)) field.initialize(record);
      const { list_screen: list } = field;
      await list?.running_setup?.catch(() => {});
      await when(() => !list?.data.loading);
    })
    .map(reading => at_most(longest_read, reading));

/** Many servers repeat all that they were sent. A repeated value doesn't follow from the edit. */
function without_repeated(record: Record, answer: RecordValues, asked: Asked): RecordValues {
  // Fields that were left to the user are empty here, but the server was sent their former values.
  const differing = { ...differing_values(record, answer), ...left_values(record, asked) };
  // The related object can have more members than before, although the link is the same.
  const owner_of = (name: string) => (Object.hasOwn(answer, field_of(name)) ? field_of(name) : name);
  return Object.fromEntries(
    Object.entries(answer).filter(([name]) => Object.hasOwn(differing, owner_of(name))),
  );
}

const less = (asked: Asked, names: readonly string[]): Asked =>
  new Map([...asked].filter(([name]) => !names.includes(name)));

async function answer_to(record: Record, request: PendingRequest): Promise<boolean> {
  const { screen, work } = record;
  let { asked } = request;
  // Other values may still be arriving, such as the price of a product that was chosen in another form of this row.
  const coming = [...(work.late ?? []), ...files_due(record), ...lists_due(record)];
  if (coming.length) await Promise.all(coming);
  const known = unanswered(record);
  let refused: Asked = new Map();
  let refusal: Failure | undefined;
  while (work.on_change === request) {
    asked = without_unread_lists(record, asked);
    if (!asked.size) break;
    const values = { ...record.get_all_values(), ...former_values(record), ...left_values(record, asked) };
    const body = { view_id: screen.id, values, changed_fields: [...asked.keys()] };
    const options = { silent: true, if_lost: 'caller' } as const;
    const given = await first_answer(
      screen,
      attempt => write(screen, 'POST', '/data/on_change', body, is_reaction, { ...options, ...attempt }),
      () => work.on_change === request,
    );
    if (work.on_change !== request) break;
    if (given instanceof Failure) {
      if (given.kind !== 'refused') return lose(record, request, given);
      if (asked.size > 1) {
        asked = new Map(refusal ? [...asked].slice(-1) : [...asked].slice(0, 1));
        continue;
      }
      const left = refusal ? less(request.asked, [...refused.keys()]) : asked;
      refusal = given;
      refused = new Map([...refused, ...left]);
      work.unanswered = less(unanswered(record), [...left.keys()]);
      if (may_succeed_later(given)) note_unanswered(record, left);
    } else {
      const answer = without_repeated(record, given ?? {}, asked);
      const certain = edits_of_answer(record, asked, answer, values);
      if (certain.size < asked.size) {
        asked = certain;
        continue;
      }
      take_answer(record, request, asked, answer, values);
    }
    asked = less(request.asked, [...refused.keys()]);
  }
  if (work.on_change !== request) return true;
  work.on_change = undefined;
  // The user has heard of earlier edits with which the server still fails.
  const is_known =
    !!refusal && may_succeed_later(refusal) && [...refused].every(([name, edit]) => known.get(name) === edit);
  return !refusal || refuse(record, refused, refusal, request.silent || is_known);
}

/** The server can't calculate with a part of a list. It is asked about such lists again before a save. */
function without_unread_lists(record: Record, asked: Asked): Asked {
  const unread = unread_lists(record).filter(name => asked.has(name));
  if (unread.length) leave_unanswered(record, new Map([...asked].filter(([name]) => unread.includes(name))));
  return less(asked, unread);
}

/**
 * The edits to which the answer certainly reacts. If it would replace a value that was typed between the edits, it may react
 * to an earlier or to a later one, so the server must be asked about the earlier ones alone.
 */
function edits_of_answer(record: Record, asked: Asked, answer: RecordValues, sent: RecordValues): Asked {
  const edits = [...asked.values()];
  const typed_between = edits_behind(record, answer, sent).filter(
    edit => Math.min(...edits) < edit && edit <= Math.max(...edits),
  );
  return new Map([...asked].filter(([, edit]) => !typed_between.some(typed => typed <= edit)));
}

/** Writes the answer about the edits `asked` into the record. */
function take_answer(
  record: Record,
  request: PendingRequest,
  asked: Asked,
  answer: RecordValues,
  sent: RecordValues,
) {
  const { work } = record;
  const names = [...asked.keys()];
  const edit = Math.max(...asked.values());
  note_reactions(record, names, answer, sent);
  request.asked = less(request.asked, names);
  if (!request.asked.size) work.on_change = undefined;
  if (work.unanswered) work.unanswered = less(work.unanswered, names);
  const awaited = Object.entries(answer).filter(([name]) => record.awaits(field_of(name)));
  const taken = {
    ...left_values(record, asked),
    ...(request.asked.size ? {} : former_values(record)),
    ...work.edits.without_later(answer, edit, request.knows),
    ...Object.fromEntries(awaited),
  };
  record.apply_server_on_change(taken, { sent, asked: names, edit });
  for (const name of Object.keys(taken)) if (!record.awaits(name)) work.edits.emptied.delete(name);
}

/** Remembers what follows from these fields, for times without a network. */
function note_reactions(record: Record, names: string[], answer: RecordValues, sent: RecordValues) {
  const { screen, work } = record;
  if (!names.every(name => record.get_field(name)?.on_change_method)) return;
  // Servers may write typed values in their own way, such as a phone number. These don't follow from the edit.
  const filled = Object.entries(answer).filter(([name]) => !work.edits.is_typed(name));
  screen.connection.reactions.note(screen.model, names, Object.fromEntries(filled), sent);
}

/** No answer came. False if the user was told. */
function lose(record: Record, { asked, silent }: PendingRequest, { kind }: Failure): boolean {
  const { screen, work } = record;
  work.on_change = undefined;
  leave_unanswered(record, asked);
  // After the next sign-in, the server is asked again. While offline, the device can save without an answer.
  if (silent || kind === 'ended' || screen.connection.offline_mode) return true;
  tell_no_answer(record);
  return false;
}

/** The server has refused these edits. False if the user was told. */
function refuse(record: Record, asked: Asked, refusal: Failure, silent: boolean): boolean {
  const is_told = !silent || awaited_names(record).length > 0;
  leave_to_user(record, asked);
  if (is_told && !tell_refusal(record.screen.connection, refusal)) tell_failure(record.screen, 'unreadable');
  return !is_told;
}

/** Ends the wait for what follows from these edits. Without an answer, the price of the former product would be saved. */
function leave_to_user(record: Record, asked: Asked) {
  const awaited = awaited_names(record);
  if (awaited.length) {
    // They are older than these edits, so links that don't fit a new choice are removed, such as the former customer's address.
    apply_answer(record, former_values(record), {
      asked: [...asked.keys()],
      edit: Math.min(...asked.values()) - 1,
    });
    const checked = Promise.all(record.screen.fields.map(field => field.unlink_former(record)));
    record.note_coming('scripts', checked);
  }
  const names = required_by_choice(record, asked, awaited);
  if (!names.length) return;
  for (const name of names) {
    const value = record.get_value(name);
    if (is_set(value)) record.work.edits.emptied.set(name, value);
  }
  const empty = { ...emptied(names), ...Object.fromEntries(names.map(name => [name, null])) };
  apply_answer(record, empty, { asked: [...asked.keys()], edit: Math.min(...asked.values()) });
}

/**
 * The numbers that followed from a former choice in these fields, such as the price from the product, if the user must fill them
 * in. Only numbers, because users know a price, but not which salesperson stood there.
 */
function required_by_choice(record: Record, asked: Asked, awaited: readonly string[] = []): string[] {
  const { screen, work } = record;
  const { edits } = work;
  const is_former = (name: string, edit: number) =>
    !edits.is_typed(name) &&
    !edits.is_default(name) &&
    (awaited.includes(name) || edits.edit_of(name) < edit);
  return [...asked]
    .filter(([choice]) => is_choice(record.get_field(choice)?.type))
    .flatMap(([choice, edit]) =>
      screen.connection.reactions
        .to(screen.model, [choice], record._values)
        .filter(name => is_former(name, edit)),
    )
    .filter(name => {
      const field = record.get_field(name);
      return field?.must_be_filled_in(record) && holds_number(field.type);
    });
}

/** The edited values that the server has yet to tell. */
const awaited_names = (record: Record): string[] =>
  Object.keys(record._changed).filter(name => record.awaits(name));

/**
 * The values that the record had before it awaited others. The server is asked with them. Those that its answer lacks stay, and
 * the user has to fill them in if they are empty. Values that only the server knows are not among them.
 */
function former_values(record: Record): RecordValues {
  const former = record.work.edits.emptied;
  const known = awaited_names(record).filter(name => former.has(name));
  return Object.fromEntries(known.map(name => [name, former.get(name)]));
}

/** What stood in the fields that the user must fill in because the server gave no answer about one of these edits. */
function left_values(record: Record, asked: Asked): RecordValues {
  const { emptied: former } = record.work.edits;
  const names = filled_by_choice(record, [...asked.keys()]).filter(
    name => former.has(name) && record.get_value(name) === null,
  );
  return Object.fromEntries(names.map(name => [name, former.get(name)]));
}

/**
 * For a save, after the server was asked again. True if the record or its rows still had former values, such as the price of the
 * former product, which the user must look at now.
 */
export function give_up_awaited(record: Record): boolean {
  const asked = still_asked(record);
  const awaited = awaited_names(record);
  const is_waiting = asked.size > 0 && (awaited.length > 0 || required_by_choice(record, asked).length > 0);
  if (is_waiting) leave_to_user(record, asked);
  const rows = Object.values(record.get_changed_childs_records()).flat();
  return rows.map(give_up_awaited).includes(true) || is_waiting;
}

/** Offline, empties the values that follow from these edits, and those computed from what scripts have changed since. */
export function empty_outdated(record: Record, asked: Asked) {
  const { screen, work } = record;
  if (!screen.connection.offline_mode) return;
  const edits = [...asked.values()];
  const names = [...asked.keys()];
  const changed = [...names, ...changes_since(record, Math.min(...edits) - 1)];
  const filled = filled_by_answer(record, names);
  // The app repeats unanswered questions. Values that are empty already must not count as later changes, because a save may have
  // sent their edit since.
  const outdated = [
    ...filled,
    ...outdated_by(field_index(screen).by_name.values(), [...changed, ...filled]),
  ].filter(name => !record.awaits(name));
  if (!outdated.length) return;
  const left = left_values(record, asked);
  for (const name of outdated) work.edits.emptied.set(name, record.get_value(name) ?? left[name] ?? null);
  apply_answer(record, emptied(outdated), { asked: changed, edit: Math.max(...edits) });
}

/** The values that the server will fill in when it answers about these fields. */
function filled_by_answer(record: Record, names: string[]): string[] {
  const { screen, work } = record;
  const { reactions } = screen.connection;
  const follow = [...reactions.to(screen.model, names, record._values), ...filled_by_choice(record, names)];
  // What the user has typed stays. Only the server knows a required value that they have emptied again, or a link that the app
  // has removed.
  const is_missing = (name: string) => {
    const field = record.get_field(name);
    const is_removed = work.edits.cleared.has(name) && is_choice(field?.type);
    return !is_set(record.get_value(name)) && (is_removed || !!field?.must_be_filled_in(record));
  };
  return follow.filter(name => !work.edits.is_typed(name) || is_missing(name));
}

/** The values that the server has filled in here after an earlier choice in these fields, such as of another product. */
function filled_by_choice(record: Record, names: string[]): string[] {
  const chosen = names.filter(name => is_choice(record.get_field(name)?.type));
  // The server may also have written a typed text in its own way.
  return record.work.edits
    .filled_by(Object.fromEntries(chosen.map(name => [name, true])))
    .filter(name => type_of(record.get_field(name)?.type ?? '').holds !== 'text');
}

function leave_unanswered(record: Record, asked: Asked) {
  note_unanswered(record, asked);
  empty_outdated(record, asked);
}

/** The server will be asked about these edits again: as soon as it can be reached, and before a save. */
export function note_unanswered(record: Record, asked: Asked = new Map()) {
  const { screen, work } = record;
  if (!asked.size) return;
  work.unanswered = new Map([...(work.unanswered ?? []), ...asked]);
  note_asked(record);
  const ask_now = () => is_loaded(record) && !is_session_over(screen) && ask_again(record);
  screen.connection.recovery.read_later(missing_in(screen, 'on_change', ask_now, record));
}

/** Edits whose answer was lost. Fields that were discarded or saved meanwhile need none. */
function unanswered(record: Record): Asked {
  const is_changed = ([name]: [string, number]) =>
    own(record._changed, name) || record.get_field(name)?.type === 'one2many';
  return new Map([...(record.work.unanswered ?? [])].filter(is_changed));
}

/** The edits that the server has not answered yet. */
export const still_asked = (record: Record): Asked =>
  new Map([...unanswered(record), ...(record.work.on_change?.asked ?? [])]);

/** Tells components which values may be outdated. The answer to a save has the totals of the saved rows. */
function note_asked(record: Record) {
  const is_unsaved = (name: string) => {
    const field = record.get_field(name);
    return !field || !is_one2many(field) || !!field.list_screen?.data._changed;
  };
  record.asked = [...still_asked(record).keys()].filter(is_unsaved);
}

/** If the answer is lost again, a save goes on with the values as they are shown. */
export async function ask_again(record: Record) {
  const { screen, work } = record;
  work.unanswered = unanswered(record);
  const asked = less(work.unanswered, [...(work.on_change?.asked.keys() ?? [])]);
  if (!asked.size) return;
  await ask(record, asked, true);
  // If this record is a row of a list, the values of the record around it depend on this answer, so ask about these
  // now.
  const { field_instance: list } = screen;
  if (!work.unanswered.size && list && is_one2many(list))
    list._notify_parent_on_change(Math.max(...asked.values()));
}

/** Drops the questions about edits up to `until`, because the user has discarded these edits. */
export function drop_requests(record: Record, until: number) {
  const { work } = record;
  const open = work.on_change;
  const later = (asked: Asked = new Map()) => new Map([...asked].filter(([, edit]) => edit > until));
  work.unanswered = later(work.unanswered);
  work.on_change = undefined;
  const asked = later(open?.asked);
  if (open && asked.size) void ask(record, asked, open.silent);
  else note_asked(record);
}

export function adopt_edits(record: Record, former: Record, names: readonly string[]) {
  if (former.is_untouched) return;
  if (names.length) adopt_values(record, former, names);
  // Ask the open questions for this record, too. A save of the former one may still wait for its own answers. If this
  // record replaces the former one, it also has its lists, with all that was edited there.
  const { on_change: open, unanswered } = former.work;
  const has_lists = latest_record(former) === record;
  const is_due = (name: string) =>
    names.includes(name) || (has_lists && record.get_field(name)?.type === 'one2many');
  const of_these = (asked: Asked = new Map()) => new Map([...asked].filter(([name]) => is_due(name)));
  const due = of_these(open?.asked);
  note_unanswered(record, of_these(unanswered));
  if (open && due.size) void ask(record, due, open.silent, open.knows);
}

function adopt_values(record: Record, former: Record, names: readonly string[]) {
  const typed: RecordValues = {};
  // Take the related object of a link along.
  for (const name of names.flatMap(name => [name, `${name}.`])) {
    if (!Object.hasOwn(former._values, name)) continue;
    // Not by `get_value`, which gives scripts the values of the object that has replaced the former one.
    const value = former._values[name];
    if (value instanceof BinaryValue) value.record = record;
    typed[name] = value;
  }
  take_over_values(record, former, typed);
  record.work.edits.take_over(former.work.edits, names);
}

/** What the server was asked. `edit` is the latest edit that the answer reacts to. */
export interface OnChangeRequest {
  /** The record's values at that time. */
  sent?: RecordValues;
  asked?: readonly string[];
  edit?: number;
}

export function apply_answer(
  record: Record,
  answer: RecordValues,
  { asked, edit = last_moment() }: OnChangeRequest,
) {
  const names = Object.keys(answer);
  note_unedited(record, names);
  record.store(answer);
  record.mark_changed(
    names.filter(name => {
      const field = record.get_field(name);
      return field && !field.readonly;
    }),
  );
  record.work.edits.note_answer(names, edit, asked);
}
