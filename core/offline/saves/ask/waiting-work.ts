import { evalExpr, filled_text } from '../../../expr/templates';
import type { FieldDefinition } from '../../../fields/types';
import type { RecordValues, StoredRow } from '../../../records/types';
import type { ViewDefinition } from '../../../screens/types';
import { createUrl } from '../../../session/connection/addresses';
import { translated } from '../../../session/language/translated';
import { address_of } from '../../../session/navigation/screen-names';
import { create_form, set_form_record } from '../../../session/open-screens/stand-alone-form';
import { same_id } from '../../../session/requests/answers';
import { in_background } from '../../../session/requests/background';
import type { OfflineArgs } from '../../../session/services';
import { model_of } from '../../copies/fields';
import { as_row } from '../../copies/rows';
import type { Database } from '../../database';
import type { PendingTransaction, RecordCopy } from '../../documents';
import { is_lasting } from '../lasting-ids';
import type { LightTransaction } from '../outbox';
import { record_in, rows_of, within } from '../values';

/** A record whose changes the server has not taken yet. */
export interface WaitingRecord {
  key: string;
  /** The record's own name, and what such records are called. */
  name: string;
  kind: string;
  saved_at: Date;
  /** The server's words, if it has refused a change. */
  error?: string;
  /** True when the change was made on another device of this user, or for another company. */
  elsewhere: boolean;
  open(): void;
}

const route_of = (store: Database, model: string) =>
  store.connection.routes.find(({ id }) => same_id(id, store.pool.models[model]?.master_view));

/** The fields that name a record whose view defines no title. */
const naming_fields = ['name', 'number', 'code', 'reference'];

/** The title of a record in lists. An empty text when nothing in the record is a name. */
export function title_of(store: Database, model: string, values: RecordValues): string {
  const route = route_of(store, model);
  const view =
    route && (store.connection.getFullDefinitionById(route.id) ?? store.pool.models[model]!.list ?? route);
  const title = view?.mobile_record_title ? filled_text(evalExpr(values, view.mobile_record_title)) : '';
  const named = naming_fields.map(name => values[name]).find(value => value && typeof value === 'string');
  const first = () => Object.values(as_row(values)).find(value => typeof value === 'string' && value.trim());
  return String(title.trim() || values.rec_name || named || first() || '');
}
/** The name of a record. It is never empty, because in a picker that would look like "none". */
export const name_of = (store: Database, model: string, values: RecordValues) =>
  title_of(store, model, values) ||
  (is_lasting(values.id) ? translated(store.connection.locale, 'New record') : `#${values.id}`);

/** Why the server doesn't have a save yet. Undefined if it gets on by itself, or after others. */
function reason_of({ outbox }: Database, transaction: LightTransaction): string | undefined {
  return outbox.needs_user(transaction) ? String(transaction.error) : undefined;
}

/**
 * The server's refusal, and the typed values with the labels of a form. Without `is_whole`, leaves out the values that
 * were saved after the refused ones, but for those in `later`.
 */
export async function describe(
  store: Database,
  transaction: PendingTransaction,
  is_whole = false,
  later: readonly StoredRow[] = [],
) {
  const { args } = transaction;
  const reason = reason_of(store, transaction) ?? translated(store.connection.locale, 'Not sent yet');
  const model = args.model ?? '';
  const saved = record_in(transaction);
  if (!saved || !(model in store.pool.models)) return reason;
  const first = !is_whole && store.pending.note_of(transaction._id)?.refused_first;
  const sent = (first && within(saved, first)) || saved;
  const is_own = store.pending.has(transaction._id);
  const [own, ...others] = await Promise.all(
    [sent, ...later].map(each => typed_in(store, model, each, is_own)),
  );
  const [name, ...values] = own!;
  const all = [...values, ...others.flatMap(([, ...more]) => more)];
  return [is_lasting(sent.id) && !is_own ? reason : `${name}: ${reason}`, ...new Set(all)].join('\n');
}

/** The name of a record, and what was typed in it and in its lists, with the labels of a form. */
async function typed_in(store: Database, model: string, sent: StoredRow, is_own: boolean): Promise<string[]> {
  const { connection, fields_handler } = store;
  const [copy] = await store.copies([store.get_record_id(model, sent.id)]);
  // Later saves may have changed a value. The copy doesn't have what was typed on another device.
  const values: RecordValues = is_own ? { ...sent, ...copy } : { ...copy, ...sent };
  const id = store.pool.models[model]?.master_view ?? '';
  const names = Object.keys(sent).filter(name => name !== 'id' && !name.endsWith('.'));
  const extra = await store.extra_fields.of(model, sent.id);
  const described = async (name: string): Promise<Partial<FieldDefinition>> => {
    const field = await fields_handler.getFieldByName(name, id);
    if (field.type) return field;
    // Another device may have read the description of such a field.
    return extra.find(each => each.name === name) ?? { name, type: 'char', description: name };
  };
  const fields = await Promise.all(names.map(described));
  for (const [at, { target_model }] of is_own ? [] : fields.entries()) {
    if (!target_model) continue;
    const rows = await store.linked_records(target_model, [sent[names[at]]].flat());
    values[`${names[at]}.`] = Array.isArray(sent[names[at]]) ? rows : rows[0];
  }
  const view = { id, model, type: 'form', data_origin: 'none' } as ViewDefinition;
  const known = fields.filter((field): field is FieldDefinition => !!field.type && !!field.description);
  // A separate label would be a line of its own.
  const labelled = known.map(field => ({ ...field, external_label: false }));
  const form = create_form(connection, { view, fields: labelled, actions: [] });
  const record = set_form_record(form, { ...as_row(values), id: -1 });
  const lists = new Map(rows_of(sent));
  const lines: string[] = [];
  for (const field of form.fields) {
    const yes = translated(connection.locale, field.get_value(record) ? 'Yes' : 'No');
    const typed = (row: StoredRow) => typed_in(store, model_of(field.attributes), row, is_own);
    const rows = await Promise.all((lists.get(field.name) ?? []).map(typed));
    const texts = rows.map(([row, ...others]) => `\n• ${row} (${others.join(', ')})`);
    const text = texts.join('') || (field.type === 'boolean' ? yes : field.get_string_value(record));
    // The form of a new record also sends the fields that were left empty.
    if (text || !is_lasting(sent.id)) lines.push(`${field.description}: ${text || '-'}`);
  }
  return [name_of(store, model, values), ...lines];
}

/** Opens the record of a save in the form in which it was saved. */
export async function open_record({ connection, fields_handler }: Database, args: OfflineArgs, id: number) {
  const route = await fields_handler.form_of_save(args);
  if (!route) return;
  const query = createUrl({ search: [['id', '=', id]] });
  connection.linkOpener?.(address_of(connection.routes, route) + query);
}

/** The records with waiting changes, the latest first. */
export async function waiting_records(store: Database): Promise<WaitingRecord[]> {
  const waiting = (await store.outbox.all())
    .filter(each => store.outbox.state_of(each) !== 'done')
    .sort((one, other) => Date.parse(other.created_at) - Date.parse(one.created_at));
  const found = new Map<string, WaitingRecord>();
  for (const transaction of waiting) {
    const { _id, args, created_at } = transaction;
    const model = args.model ?? '';
    const sent = record_in(transaction);
    if (!sent) continue;
    const key = store.get_record_id(model, sent.id);
    const words = reason_of(store, transaction);
    // The record may be gone from the server. The change can then only be discarded.
    const ask = () => in_background(store.refusals.ask_about(_id));
    const open = words ? ask : () => in_background(open_record(store, args, sent.id));
    const known = found.get(key);
    if (known) {
      if (words && !known.error) Object.assign(known, { error: words, open });
      continue;
    }
    const [copy] = (await store.copies([key])) as (RecordCopy | undefined)[];
    found.set(key, {
      key,
      name: name_of(store, model, { ...copy, ...sent }),
      kind: String(route_of(store, model)?.title ?? ''),
      saved_at: new Date(created_at),
      error: words,
      elsewhere: !store.pending.has(_id),
      open,
    });
  }
  return [...found.values()];
}
