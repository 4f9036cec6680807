import { missing_in } from '../../session/connection/recovery';
import { Failure, is_lost, tell_failure } from '../../session/failures';
import { object_with } from '../../session/reading';
import { is_session_over } from '../../session/session-owner';
import { write } from '../../session/writing';
import { own } from '../by-name';
import { BinaryValue } from '../holders/binary-value';
import { is_loaded } from '../same-record';
import type { RecordValues } from '../types';
import { last_moment } from './edits';
import { is_one2many } from './field-index';
import type { Record } from './record';
import { edits_behind, unread_lists } from './values';

const is_row = object_with<RecordValues>({});

/** Names of changed fields, each with the edit that it goes back to. */
type Asked = ReadonlyMap<string, number>;

export interface PendingRequest {
  /** What is not answered yet. */
  asked: Asked;
  silent: boolean;
  /** The answer knows all that was filled in until then, though the edit in the row of a list may be older. */
  knows: number;
  /** False when the user was told that no answer came. */
  done: Promise<boolean>;
}

/**
 * A newer request takes over the names of the open one, whose answer is then ignored. For a list the caller names the
 * edit: it was made in one of the rows.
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
    asked: new Map([...(open?.asked ?? []), ...asked]),
    silent: silent && (open?.silent ?? true),
    knows: Math.max(knows, open?.knows ?? 0),
    done: Promise.resolve(true),
  };
  work.on_change = request;
  request.done = answer_to(record, request);
  return request.done;
}

const less = (asked: Asked, names: readonly string[]): Asked =>
  new Map([...asked].filter(([name]) => !names.includes(name)));

async function answer_to(record: Record, request: PendingRequest): Promise<boolean> {
  const { screen, work } = record;
  let { asked } = request;
  // The price of a product that was chosen in another form of this row, for one.
  if (work.late?.size) await Promise.all(work.late);
  while (asked.size && work.on_change === request) {
    const unread = unread_lists(record).filter(name => asked.has(name));
    if (unread.length) {
      // Nobody can tell what follows from a part of a list. Before a save it is asked once more.
      note_unanswered(record, new Map([...asked].filter(([name]) => unread.includes(name))));
      asked = less(asked, unread);
      if (asked.size) continue;
      work.on_change = undefined;
      break;
    }
    const values = record.get_all_values();
    const body = { view_id: screen.id, values, changed_fields: [...asked.keys()] };
    const options = { silent: request.silent, if_lost: 'caller' } as const;
    const answer = await write(screen, 'POST', '/data/on_change', body, is_row, options);
    if (work.on_change !== request) break;
    if (answer instanceof Failure) return fail(record, request, answer);

    const first = Math.min(...asked.values());
    const last = Math.max(...asked.values());
    const in_doubt = edits_behind(record, answer).filter(edit => first < edit && edit <= last);
    if (in_doubt.length) {
      // It may answer to an edit from before that value was typed, or to one from after: only asking apart tells.
      asked = new Map([...asked].filter(([, edit]) => edit < Math.min(...in_doubt)));
      continue;
    }
    const names = [...asked.keys()];
    asked = less(request.asked, names);
    request.asked = asked;
    if (!asked.size) work.on_change = undefined;
    if (work.unanswered) work.unanswered = less(work.unanswered, names);
    record.apply_server_on_change(work.edits.without_later(answer, last, request.knows), {
      sent: values,
      asked: names,
      edit: last,
    });
  }
  return true;
}

function fail(record: Record, { asked, silent }: PendingRequest, failure: Failure): boolean {
  const { screen, work } = record;
  work.on_change = undefined;
  // Whoever signs in again and goes on gets the answer then.
  const has_ended = failure.kind === 'ended';
  if (has_ended || is_lost(failure)) note_unanswered(record, asked);
  // Offline nobody expects an answer at once, and saving works on the device.
  if (silent || has_ended || screen.connection.offline_mode) return true;
  if (is_lost(failure)) tell_failure(screen, 'repeat');
  return false;
}

/** The server is asked about these edits once more: as soon as it answers again, and before a save. */
export function note_unanswered(record: Record, asked: Asked = new Map()) {
  const { screen, work } = record;
  if (!asked.size) return;
  work.unanswered = new Map([...(work.unanswered ?? []), ...asked]);
  const ask_now = () => is_loaded(record) && !is_session_over(screen) && ask_again(record);
  screen.connection.recovery.read_later(missing_in(screen, 'on_change', ask_now, record));
}

/** The edits that the server still has something to say about. */
export const still_asked = ({ work }: Record): Asked =>
  new Map([...(work.unanswered ?? []), ...(work.on_change?.asked ?? [])]);

/** What can't be answered before a save either is saved as it is shown. */
export async function ask_again(record: Record) {
  const { screen, work } = record;
  // What was given up or saved meanwhile needs no answer.
  const is_changed = ([name]: [string, number]) =>
    own(record._changed, name) || record.get_field(name)?.type === 'one2many';
  work.unanswered = new Map([...(work.unanswered ?? [])].filter(is_changed));
  const asked = less(work.unanswered, [...(work.on_change?.asked.keys() ?? [])]);
  if (!asked.size) return;
  await ask(record, asked, true);
  // What follows from the rows of a list has waited for this.
  const { field_instance: list } = screen;
  if (!work.unanswered.size && list && is_one2many(list))
    list._notify_parent_on_change(Math.max(...asked.values()));
}

/** Edits up to this one have been given up, and with them what the server still has to say about them. */
export function drop_requests(record: Record, until: number) {
  const { work } = record;
  const open = work.on_change;
  const later = (asked: Asked = new Map()) => new Map([...asked].filter(([, edit]) => edit > until));
  work.unanswered = later(work.unanswered);
  work.on_change = undefined;
  const asked = later(open?.asked);
  if (open && asked.size) void ask(record, asked, open.silent);
}

export function adopt_edits(record: Record, former: Record, names: readonly string[]) {
  if (!names.length) return;
  const typed: RecordValues = {};
  // The related objects of a relation go along.
  for (const name of names.flatMap(name => [name, `${name}.`])) {
    if (!Object.hasOwn(former._values, name)) continue;
    const value = former.get_value(name);
    if (value instanceof BinaryValue) value.record = record;
    typed[name] = value;
  }
  record.set_values(typed);
  record.work.edits.take_over(former.work.edits, names);
  // Their answers are for this record too. A save of the former one may be waiting for its own.
  const { on_change: open, unanswered } = former.work;
  const of_these = (asked: Asked = new Map()) => new Map([...asked].filter(([name]) => names.includes(name)));
  const due = of_these(open?.asked);
  note_unanswered(record, of_these(unanswered));
  if (open && due.size) void ask(record, due, open.silent);
}

/** What the server was asked, and the latest edit that its answer belongs to. */
export interface Question {
  /** The values that it knew. */
  sent?: RecordValues;
  asked?: readonly string[];
  edit?: number;
}

export function apply_answer(
  record: Record,
  answer: RecordValues,
  { asked, edit = last_moment() }: Question,
) {
  const names = Object.keys(answer);
  record.store(answer);
  record.mark_changed(
    names.filter(name => {
      const field = record.get_field(name);
      return field && !field.readonly;
    }),
  );
  record.work.edits.note_answer(names, edit, asked);
}
