import { made_once } from '../../expr/common/made-once';
import { holds_number, is_choice } from '../../expr/field-types';
import type { FieldDefinition } from '../../fields/types';
import type { RecordValues, StoredRow } from '../../records/types';
import type { ViewId } from '../../screens/types';
import { Failure, may_succeed_later } from '../../session/requests/failures';
import { few_at_once } from '../../session/requests/few-at-once';
import { changed_in } from '../../session/requests/reactions';
import { ask, is_text, list_of, object_with, or_null } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_list, model_of } from '../copies/fields';
import { as_row } from '../copies/rows';
import type { Database } from '../database';
import { is_row, type PendingTransaction, type Transaction } from '../documents';
import { files_aside } from './decide/files-aside';
import { lasting_ids_in, with_ids } from './lasting-ids';
import { rows_in, with_lists } from './lines';
import type { LightTransaction } from './outbox';
import { is_empty, is_row_list, length_of, longest_text, nested, type Place, record_in } from './values';

/*
 * With a network, forms ask the server what follows from a change, such as the price from the product. For what is saved
 * without one, the device asks right before it sends the save. Only the sent document gets the answers. The copy of the
 * record keeps its former values until the server has the new ones.
 */

/** Milliseconds before each attempt to ask. */
const pauses = [0, 1000, 3000];
/** Milliseconds for each attempt, so that a save is held up for less than a minute. */
const longest_wait = 12_000;
/** In how many exchanges in a row the server is asked about a save. On a weak line, each can end before the answer. */
const most_exchanges = 3;

/** Null if nothing follows. */
const is_answer = or_null(object_with<RecordValues>({}));
const are_rows = list_of(is_row);

/** Sends a request again if it may succeed later. Undefined if the answer is not wanted any more. */
async function patiently<T>(
  send: () => Promise<T | Failure>,
  is_wanted: () => boolean,
): Promise<T | Failure | undefined> {
  let answer: T | Failure | undefined;
  for (const pause of pauses) {
    if (pause) await new Promise(resolve => setTimeout(resolve, pause));
    if (!is_wanted()) return undefined;
    answer = await send();
    if (!(answer instanceof Failure && may_succeed_later(answer))) break;
  }
  return answer;
}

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

/** A record or row that a save creates or changes. */
interface Changed {
  place: Place;
  /** The id of its copy. */
  copy: string;
  /** What the save sends of it. */
  values: RecordValues;
  is_new: boolean;
  /** All that the device knows of it. Undefined without a copy. */
  known?: RecordValues;
}

async function changed_by(store: Database, save: Transaction & { _id: string }): Promise<Changed[]> {
  const { made = [] } = store.pending.note_of(save._id) ?? {};
  const rows = [...rows_in(store, save)].map(([copy, row]) => ({
    ...row,
    copy,
    is_new: made.includes(row.place.id),
  }));
  const changed = rows.filter(({ is_new, values }) => is_new || Object.keys(values).length);
  const copies = new Map((await store.copies(changed.map(({ copy }) => copy))).map(copy => [copy._id, copy]));
  return changed.map(row => {
    const copy = copies.get(row.copy);
    return { ...row, known: copy && as_row(copy) };
  });
}

/**
 * A save as the user has made it. The server gives a refused save back with the values that it was sent with. Those that
 * followed from others are asked for anew when the save is sent again.
 */
export async function as_typed<T extends Transaction & { _id: string }>(
  store: Database,
  save: T,
): Promise<T> {
  const { names: own, lines = {} } = store.pending.note_of(save._id) ?? {};
  if (!save.error || !own) return save;
  const changes = (await changed_by(store, save)).flatMap(({ place, copy, values, known }) => {
    const { names, links } = lines[copy] ?? { names: own, links: [] };
    const filled = Object.keys(values).flatMap(name => {
      if (!known || links.includes(name)) return [];
      if (!names.includes(name)) return [[name, undefined]];
      return is_empty(known[name]) && !is_empty(values[name]) ? [[name, known[name]]] : [];
    });
    return filled.length ? [[place, Object.fromEntries(filled)] as const] : [];
  });
  return with_record(save, changes);
}

/** Whether users see the field in each record, and must fill it in. */
const is_asked_for = ({ required, readonly, visible, ...rules }: FieldDefinition): boolean =>
  !!required && !readonly && visible !== false && !rules.invisible_if && !rules.pyson_invisible_expr;

const depth_of = ({ owner }: Place): number => (owner ? depth_of(owner) + 1 : 0);

function row_at(record: StoredRow, { id, list, owner }: Place): StoredRow {
  if (!owner) return record;
  return (row_at(record, owner)[list!] as StoredRow[]).find(row => row.id === id)!;
}

/** What a form has, by its id. */
type Forms = Map<ViewId, Promise<FieldDefinition[]>>;

/** Asks the server what follows from the values of saves. */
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
    const changed = await Promise.all(saves.map(save => changed_by(store, save)));
    const forms: Forms = new Map();
    let is_answering = true;
    let complete = saves;
    // The values of a record can depend on those of its rows, so the rows come first.
    const deepest = Math.max(-1, ...changed.flat().map(({ place }) => depth_of(place)));
    for (let depth = deepest; depth >= 0; depth--) {
      const due = complete.flatMap((save, at) =>
        changed[at]!.flatMap(each => (depth_of(each.place) === depth ? { ...each, save } : [])),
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

  /** What the server gives to the other fields of a record. Undefined if it is not wanted any more. */
  private async ask(
    { copy, place, is_new, known = {} }: Changed,
    save: PendingTransaction,
    forms: Forms,
    is_wanted: () => boolean,
  ): Promise<RecordValues | Failure | undefined> {
    const { closing, connection, fields_handler } = this.store;
    const { action_id, _user_context } = save.args;
    const model = copy.split(':')[0]!;
    const sent = row_at(record_in(save)!, place);
    // A later save may have chosen another product. The server may refuse that one, so the price must be that of this one.
    const is_same = (name: string) => !(name in sent) || sent[name] === known[name];
    const others = Object.entries(known).filter(([name]) => is_same(name.replace(/\.$/, '')));
    const with_sent = (row: RecordValues): StoredRow => ({ ...light(row), ...light(sent), id: sent.id });
    let values = with_sent(Object.fromEntries(others));
    const form = await fields_handler.form_of_save({ model, values: { [values.id]: values }, action_id });
    const view_id = (form ?? connection.offline_routes.find(route => route.model === model))?.id;
    if (view_id === undefined) return {};
    const fields = await made_once(forms, view_id, () => this.fields_in(view_id));
    // Of a list that the server has, the save sends a part, and the server can't calculate with that.
    const asks = ({ name, type, on_change_method }: FieldDefinition) =>
      on_change_method && (is_new ? !is_empty(sent[name]) : name in sent && !is_list({ type }));
    const changed_fields = fields.filter(asks).map(({ name }) => name);
    if (!changed_fields.length) return {};
    const context = is_text(_user_context) ? _user_context : undefined;
    const options = { timeout: longest_wait, context };
    if (!is_new && sent.id > 0) {
      // The copy lacks what only forms show, what the server has added to earlier saves, and what colleagues have changed.
      // Many servers repeat all that they are sent, so old values would come back.
      const args = { view_id, model, search: [['id', '=', sent.id]] };
      const read = () => ask(connection, '/data/get', args, are_rows, { ...options, server_only: true });
      const rows = await patiently(read, is_wanted);
      if (!rows || (rows instanceof Failure && may_succeed_later(rows))) return rows;
      if (rows instanceof Failure || !rows[0]) return {};
      values = with_sent(rows[0]);
    }
    if (!is_new) Object.assign(values, await this.lists_of(model, values, fields));
    // As in forms, new records have small negative ids.
    const ids = new Map([...lasting_ids_in(values)].map((id, at) => [id, -1 - at]));
    const asked = with_ids(values, ids) as StoredRow;
    const body = { view_id, values: asked, changed_fields };
    const more = { ...options, silent: true, if_lost: 'caller' } as const;
    const send = () => write(this.store, 'POST', '/data/on_change', body, is_answer, more);
    const answer = await patiently(send, is_wanted);
    if (answer instanceof Failure && answer.status !== 500 && may_succeed_later(answer)) return answer;
    if (!answer || answer instanceof Failure) {
      if (!is_wanted()) return undefined;
      // The price of the former product must not stay. Without one, the server refuses the save, and the user is asked.
      const chosen = fields.filter(field => asks(field) && is_choice(field.type)).map(({ name }) => name);
      const filled = is_new ? [] : connection.reactions.to(model, chosen, values);
      const is_former = (field: FieldDefinition) =>
        filled.includes(field.name) &&
        holds_number(field.type) &&
        !(field.name in sent) &&
        is_asked_for(field);
      return Object.fromEntries(fields.filter(is_former).map(({ name }) => [name, null]));
    }
    // Some people never fill in a form with a network. A typed text may come back in the server's own way.
    const others_filled = Object.entries(answer).filter(([name]) => !is_text(sent[name]));
    connection.reactions.note(model, changed_fields, Object.fromEntries(others_filled), asked);
    const is_last = await this.is_last(copy, save);
    const filled = changed_in(answer, asked);
    // For numbers and ticks, 0 and false are values, such as the price of a free product. A link without a record has them,
    // too.
    const has_zero = (type: string) => holds_number(type) || type === 'boolean';
    const is_added = ({ name, type, readonly }: FieldDefinition) =>
      (filled.includes(name) || (is_new && has_zero(type))) &&
      !readonly &&
      !is_list({ type }) &&
      // A new record gets the server's defaults for what is empty. Another customer may have no address, and then that of
      // the former one must not stay.
      (is_new ? is_empty(sent[name]) && !is_empty(answer[name]) : !(name in sent)) &&
      (is_last || !closing.closes(model, name, answer[name]));
    return Object.fromEntries(fields.filter(is_added).map(({ name }) => [name, answer[name]]));
  }

  /** Whether nothing else of a record waits. The server takes no more changes of it once it is closed. */
  private async is_last(copy: string, save: PendingTransaction): Promise<boolean> {
    const { outbox, pending } = this.store;
    const own = [...pending.transactions_of(copy), ...pending.referring_to(copy)];
    const is_left = (each: LightTransaction) =>
      each._id !== save._id && own.includes(each._id) && outbox.state_of(each) !== 'done';
    const files = await files_aside(this.store);
    return (
      !(await outbox.all()).some(is_left) &&
      !files.some(({ record, links }) => record === copy || links.includes(copy))
    );
  }

  /** The rows in the lists of a stored record, as far as the device has them. */
  private async lists_of(model: string, record: StoredRow, fields: readonly FieldDefinition[]) {
    const { store } = this;
    const ids = await with_lists(store, model, { ...record });
    const lists = fields.filter(field => is_list(field) && Array.isArray(ids[field.name]));
    return Object.fromEntries(
      await Promise.all(
        lists.map(async field => {
          const copies = (ids[field.name] as number[]).map(id => store.get_record_id(model_of(field), id));
          return [field.name, (await store.copies(copies)).map(copy => light(as_row(copy)))] as const;
        }),
      ),
    );
  }

  private async fields_in(view_id: ViewId): Promise<FieldDefinition[]> {
    const { fields_handler } = this.store;
    const names = [...(await fields_handler.names_of(view_id))];
    const fields = names.map(name => fields_handler.getFieldByName(name, view_id));
    return (await Promise.all(fields)) as FieldDefinition[];
  }
}
