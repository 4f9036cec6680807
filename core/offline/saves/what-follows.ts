import { is_set } from '../../expr/common/is-set';
import { made_once } from '../../expr/common/made-once';
import type { FieldDefinition } from '../../fields/types';
import type { RecordValues, StoredRow } from '../../records/types';
import type { ViewId } from '../../screens/types';
import { Failure, is_lost } from '../../session/requests/failures';
import { few_at_once } from '../../session/requests/few-at-once';
import { is_text, object_with, or_null } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_list } from '../copies/fields';
import { as_row } from '../copies/rows';
import type { Database } from '../database';
import type { PendingTransaction, Transaction } from '../documents';
import { lasting_ids_in, with_ids } from './lasting-ids';
import { rows_in } from './lines';
import { is_row_list, length_of, longest_text, nested, type Place, record_in } from './values';

/*
 * With a network, forms ask the server what follows from a choice, such as the price from the product. For records that are
 * made offline, the device asks right before it sends them. Only the sent document gets the answers. The copy of the record
 * keeps what the user has typed, because a price must not outlive a corrected product.
 */

/** Milliseconds before each attempt to ask. */
const pauses = [0, 1000, 3000];
/** Milliseconds for each attempt, so that a save is held up for less than a minute. */
const longest_wait = 12_000;

/** Null if nothing follows. */
const is_answer = or_null(object_with<RecordValues>({}));

const is_empty = (value: unknown) => !is_set(value) || (Array.isArray(value) && !value.length);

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

/** A record or row that a save creates. */
interface Made {
  place: Place;
  /** The id of its copy. */
  copy: string;
  /** What the save sends of it. */
  values: RecordValues;
}

function made_by(store: Database, save: Transaction & { _id: string }): Made[] {
  const { made = [] } = store.pending.note_of(save._id) ?? {};
  const rows = made.length ? [...rows_in(store, save)] : [];
  return rows.flatMap(([copy, row]) => (made.includes(row.place.id) ? { copy, ...row } : []));
}
const copies_of = async (store: Database, all: readonly Made[]) =>
  new Map((await store.copies(all.map(({ copy }) => copy))).map(copy => [copy._id, copy]));

/**
 * A save as the user has made it. The server gives a refused save back with the values that it was sent with. Those that
 * followed from others are asked for anew when the save is sent again.
 */
export async function as_typed<T extends Transaction>(store: Database, save: T): Promise<T> {
  const all = save.error ? made_by(store, save) : [];
  if (!all.length) return save;
  const copies = await copies_of(store, all);
  const changes = all.flatMap(({ copy, place, values }) => {
    const typed = copies.get(copy);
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

  constructor(private readonly store: Database) {}

  /**
   * Gives saves the values that follow. What was typed stays. If the server doesn't answer, the saves stay as they are. Don't
   * call this within `exclusively`: the user's next save would have to wait.
   */
  async added_to(
    saves: readonly PendingTransaction[],
    is_wanted: () => boolean,
  ): Promise<readonly PendingTransaction[]> {
    const { store, known } = this;
    const made = saves.map(save => made_by(store, save));
    const copies = await copies_of(store, made.flat());
    const forms: Forms = new Map();
    let is_answering = true;
    let complete = saves;
    // The values of a record can depend on those of its rows, so the rows come first.
    for (let depth = Math.max(-1, ...made.flat().map(({ place }) => depth_of(place))); depth >= 0; depth--) {
      const due = complete.flatMap((save, at) =>
        made[at]!.flatMap(each => (depth_of(each.place) === depth ? { ...each, save } : [])),
      );
      const found = new Map(complete.map(save => [save, [] as [Place, RecordValues][]]));
      await few_at_once(due, async ({ save, copy, place }) => {
        // A later save may have changed the product again. The price must be that of the last one.
        const latest = copies.get(copy);
        const sent = row_at(record_in(save)!, place);
        const values = { ...light(sent), ...(latest && light(as_row(latest))), id: sent.id };
        const key = `${copy} ${save._rev} ${latest?._rev}`;
        const ask = () =>
          this.ask(copy.split(':')[0]!, values, save, forms, () => is_answering && is_wanted());
        const answer = known.get(key) ?? (await ask());
        if (answer) known.set(key, answer);
        else is_answering = false;
        if (answer && Object.keys(answer).length) found.get(save)!.push([place, answer]);
      });
      complete = complete.map(save => with_record(save, found.get(save)!));
    }
    return complete;
  }

  /** What the server gives to the empty fields of a record. Undefined if it doesn't answer. */
  private async ask(
    model: string,
    values: StoredRow,
    { args: { action_id, _user_context } }: PendingTransaction,
    forms: Forms,
    is_wanted: () => boolean,
  ): Promise<RecordValues | undefined> {
    const { closing, connection, fields_handler } = this.store;
    const form = await fields_handler.form_of_save({ model, values: { [values.id]: values }, action_id });
    const view_id = (form ?? connection.offline_routes.find(route => route.model === model))?.id;
    if (view_id === undefined) return {};
    const fields = await made_once(forms, view_id, () => this.fields_in(view_id));
    const asks = ({ name, on_change_method }: FieldDefinition) => on_change_method && !is_empty(values[name]);
    const changed_fields = fields.filter(asks).map(({ name }) => name);
    if (!changed_fields.length) return {};
    // As in forms, new records have small negative ids.
    const ids = new Map([...lasting_ids_in(values)].map((id, at) => [id, -1 - at]));
    const body = { view_id, values: with_ids(values, ids), changed_fields };
    const context = is_text(_user_context) ? _user_context : undefined;
    const options = { silent: true, if_lost: 'caller', timeout: longest_wait, context } as const;
    for (const pause of pauses) {
      if (pause) await new Promise(resolve => setTimeout(resolve, pause));
      if (!is_wanted()) return undefined;
      const answer = await write(this.store, 'POST', '/data/on_change', body, is_answer, options);
      if (is_lost(answer)) continue;
      if (!answer || answer instanceof Failure) return {};
      // The server takes no more changes of a record that is closed at once.
      const is_added = ({ name, type, readonly }: FieldDefinition) =>
        !readonly &&
        !is_list({ type }) &&
        is_empty(values[name]) &&
        !is_empty(answer[name]) &&
        !closing.closes(model, name, answer[name]);
      return Object.fromEntries(fields.filter(is_added).map(({ name }) => [name, answer[name]]));
    }
    return undefined;
  }

  private async fields_in(view_id: ViewId): Promise<FieldDefinition[]> {
    const { fields_handler } = this.store;
    const names = [...(await fields_handler.names_of(view_id))];
    const fields = names.map(name => fields_handler.getFieldByName(name, view_id));
    return (await Promise.all(fields)) as FieldDefinition[];
  }
}
