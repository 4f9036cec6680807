import { made_once } from '../../expr/common/made-once';
import type { FieldDefinition } from '../../fields/types';
import type { RecordValues, StoredRow } from '../../records/types';
import type { ViewId } from '../../screens/types';
import { Failure, may_succeed_later } from '../../session/requests/failures';
import { few_at_once } from '../../session/requests/few-at-once';
import { is_text, object_with, or_null } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_list } from '../copies/fields';
import { as_row } from '../copies/rows';
import type { Database } from '../database';
import type { PendingTransaction, Transaction } from '../documents';
import { picked, typed_values } from './carry-out/matching';
import { lasting_ids_in, with_ids } from './lasting-ids';
import { rows_in } from './lines';
import { is_empty, is_row_list, length_of, longest_text, nested, type Place, record_in } from './values';

/*
 * With a network, forms ask the server what follows from a choice, such as the price from the product. For records that are
 * made offline, the device asks right before it sends them. Only the sent document gets the answers. The copy of the record
 * keeps what the user has typed, because a price must not outlive a corrected product. So the user doesn't see the answers
 * until the record is created, and the device also asks for each correction that was saved before that.
 */

/** Milliseconds before each attempt to ask. */
const pauses = [0, 1000, 3000];
/** Milliseconds for each attempt, so that a save is held up for less than a minute. */
const longest_wait = 12_000;
/** In how many exchanges in a row the server is asked about a save. On a weak line, each can end before the answer. */
const most_exchanges = 3;

/** Null if nothing follows. */
const is_answer = or_null(object_with<RecordValues>({}));

/** Without photos, on which no other value depends. */
const light = (values: RecordValues): RecordValues =>
  Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) => {
      if (is_row_list(value)) return [[name, value.map(light)]];
      return length_of(value) > longest_text ? [] : [[name, value]];
    }),
  );

/** Puts other values into a record and its rows. Undefined removes a value. */
function with_values(record: StoredRow, changes: StoredRow): StoredRow {
  const result = { ...record };
  for (const [name, value] of Object.entries(changes)) {
    if (value === undefined) delete result[name];
    else if (!is_row_list(value)) result[name] = value;
    else {
      const rows = new Map(value.map(row => [row.id, row]));
      result[name] = (record[name] as StoredRow[]).map(row => with_values(row, rows.get(row.id) ?? row));
    }
  }
  return result;
}
function with_record<T extends Transaction>(
  save: T,
  changes: readonly (readonly [Place, RecordValues])[],
): T {
  if (!changes.length) return save;
  const record = with_values(record_in(save)!, nested(changes));
  return { ...save, args: { ...save.args, values: { [record.id]: record } } };
}

/** A record or row that a save creates, or corrects before the user has seen what the server has filled in. */
interface Made {
  place: Place;
  /** The id of its copy. */
  copy: string;
  /** What the save sends of it. */
  values: RecordValues;
  is_new: boolean;
  /** All that the user has typed in it. Undefined without a copy. */
  typed?: RecordValues;
}

async function made_by(store: Database, save: Transaction & { _id: string }): Promise<Made[]> {
  const { pending } = store;
  const { made = [], filled = {} } = pending.note_of(save._id) ?? {};
  if (!made.length && !Object.keys(filled).length) return [];
  const rows = [...rows_in(store, save)].filter(
    ([copy, { place }]) => made.includes(place.id) || copy in filled,
  );
  const copies = new Map((await store.copies(rows.map(([copy]) => copy))).map(copy => [copy._id, copy]));
  return rows.map(([id, row]) => {
    const is_new = made.includes(row.place.id);
    const copy = copies.get(id);
    const typed =
      copy && (is_new ? as_row(copy) : { ...picked(copy, filled[id]!), ...typed_values(pending, copy) });
    return { copy: id, ...row, is_new, typed };
  });
}

/**
 * A save as the user has made it. The server gives a refused save back with the values that it was sent with. Those that
 * followed from others are asked for anew when the save is sent again.
 */
export async function as_typed<T extends Transaction>(store: Database, save: T): Promise<T> {
  const all = save.error ? await made_by(store, save) : [];
  const changes = all.flatMap(({ place, values, typed }) => {
    const names = Object.keys(values).filter(
      name => typed && is_empty(typed[name]) && !is_empty(values[name]),
    );
    return names.length
      ? [[place, Object.fromEntries(names.map(name => [name, typed![name]]))] as const]
      : [];
  });
  return with_record(save, changes);
}

const depth_of = ({ owner }: Place): number => (owner ? depth_of(owner) + 1 : 0);

function row_at(record: StoredRow, { id, list, owner }: Place): StoredRow {
  if (!owner) return record;
  return (row_at(record, owner)[list!] as StoredRow[]).find(row => row.id === id)!;
}

/** What a form has, by its id. */
type Forms = Map<ViewId, Promise<FieldDefinition[]>>;

/** Asks the server what follows from the values of new records. */
export class WhatFollows {
  /** The answers by the revisions of the save and the copy, because a save may have to be sent more than once. */
  private readonly known = new Map<string, RecordValues>();
  /** In how many exchanges the server was asked about a save that ended before the answer, by the save's revision. */
  private readonly asked = new Map<string | undefined, number>();

  constructor(private readonly store: Database) {}

  /**
   * Gives saves the values that follow. What was typed stays. If the server doesn't answer, the saves stay as they are. Don't
   * call this within `exclusively`: the user's next save would have to wait.
   */
  async added_to(
    saves: readonly PendingTransaction[],
    is_wanted: () => boolean,
  ): Promise<readonly PendingTransaction[]> {
    const { store, known, asked } = this;
    for (const { _rev } of saves) asked.set(_rev, (asked.get(_rev) ?? 0) + 1);
    const made = await Promise.all(saves.map(save => made_by(store, save)));
    const forms: Forms = new Map();
    let is_answering = true;
    let complete = saves;
    // The values of a record can depend on those of its rows, so the rows come first.
    for (let depth = Math.max(-1, ...made.flat().map(({ place }) => depth_of(place))); depth >= 0; depth--) {
      const due = complete.flatMap((save, at) =>
        made[at]!.flatMap(each => (depth_of(each.place) === depth ? { ...each, save } : [])),
      );
      const found = new Map(complete.map(save => [save, [] as [Place, RecordValues][]]));
      await few_at_once(due, async ({ save, ...each }) => {
        const key = `${each.copy} ${save._rev}`;
        const ask = () => this.ask(each, save, forms, () => is_answering && is_wanted());
        const is_given_up = asked.get(save._rev)! > most_exchanges;
        const answer = known.get(key) ?? (is_given_up ? {} : await ask());
        if (!answer || answer instanceof Failure) {
          // A server that fails with one record can still answer for the others.
          is_answering &&= answer?.status === 500;
          return;
        }
        known.set(key, answer);
        if (Object.keys(answer).length) found.get(save)!.push([each.place, answer]);
      });
      complete = complete.map(save => with_record(save, found.get(save)!));
    }
    // The saves leave now. If the server is out of order, they come back, and must not go without their prices then.
    if (is_wanted()) for (const { _rev } of saves) asked.delete(_rev);
    return complete;
  }

  /** What the server gives to the empty fields of a record. Undefined if it is not wanted any more. */
  private async ask(
    { copy, place, is_new, typed = {} }: Made,
    save: PendingTransaction,
    forms: Forms,
    is_wanted: () => boolean,
  ): Promise<RecordValues | Failure | undefined> {
    const { closing, connection, fields_handler } = this.store;
    const { action_id, _user_context } = save.args;
    const model = copy.split(':')[0]!;
    const sent = row_at(record_in(save)!, place);
    // A later save may have chosen another product. The server may refuse that one, so the price must be that of this one.
    const is_same = (name: string) => !(name in sent) || sent[name] === typed[name];
    const others = Object.entries(typed).filter(([name]) => is_same(name.replace(/\.$/, '')));
    const values: StoredRow = { ...light(Object.fromEntries(others)), ...light(sent), id: sent.id };
    const form = await fields_handler.form_of_save({ model, values: { [values.id]: values }, action_id });
    const view_id = (form ?? connection.offline_routes.find(route => route.model === model))?.id;
    if (view_id === undefined) return {};
    const fields = await made_once(forms, view_id, () => this.fields_in(view_id));
    // The server can't calculate with a part of a list.
    const asks = ({ name, type, on_change_method }: FieldDefinition) =>
      on_change_method && !is_empty(sent[name]) && (is_new || !is_list({ type }));
    const changed_fields = fields.filter(asks).map(({ name }) => name);
    if (!changed_fields.length) return {};
    // As in forms, new records have small negative ids.
    const ids = new Map([...lasting_ids_in(values)].map((id, at) => [id, -1 - at]));
    const body = { view_id, values: with_ids(values, ids), changed_fields };
    const context = is_text(_user_context) ? _user_context : undefined;
    const options = { silent: true, if_lost: 'caller', timeout: longest_wait, context } as const;
    let failure: Failure | undefined;
    for (const pause of pauses) {
      if (pause) await new Promise(resolve => setTimeout(resolve, pause));
      if (!is_wanted()) return undefined;
      const answer = await write(this.store, 'POST', '/data/on_change', body, is_answer, options);
      if (answer instanceof Failure && may_succeed_later(answer)) {
        failure = answer;
        continue;
      }
      if (!answer || answer instanceof Failure) return {};
      // The server takes no more changes of a record that is closed at once.
      const is_added = ({ name, type, readonly }: FieldDefinition) =>
        !readonly &&
        !is_list({ type }) &&
        is_empty(values[name]) &&
        // Another customer may have no address. That of the former one must not stay.
        (is_new ? !is_empty(answer[name]) : name in answer) &&
        !closing.closes(model, name, answer[name]);
      return Object.fromEntries(fields.filter(is_added).map(({ name }) => [name, answer[name]]));
    }
    return failure;
  }

  private async fields_in(view_id: ViewId): Promise<FieldDefinition[]> {
    const { fields_handler } = this.store;
    const names = [...(await fields_handler.names_of(view_id))];
    const fields = names.map(name => fields_handler.getFieldByName(name, view_id));
    return (await Promise.all(fields)) as FieldDefinition[];
  }
}
