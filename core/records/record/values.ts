import { emptied } from '../../expr/dependencies';
import { script_run } from '../../expr/scripts/caller';
import type { BinaryField } from '../../fields/binary';
import type { Field } from '../../fields/field/field';
import type { One2ManyField } from '../../fields/one2many/one2many';
import { is_object } from '../../session/requests/answers';
import { own } from '../by-name';
import { BinaryValue } from '../holders/binary-value';
import { NewCalculatedValue } from '../holders/calculated-value';
import type { RecordGroup } from '../record-group';
import { is_same_record } from '../same-record';
import type { RecordValues } from '../types';
import { field_index, is_one2many } from './field-index';
import { id_of_row } from './new-rows';
import type { OnChangeRequest } from './on-change';
import type { Record } from './record';
import { note_ids_of_rows, note_waiting_row } from './waiting-rows';

export interface RawOptions {
  fnames?: string[];
  /** Only the fields that templates use. */
  only_template_values?: boolean;
}

/** The edit that the running change script reacts to. */
export const edit_of_script = (): number | undefined => script_run()?.edit;

/** A change script must not replace what was typed after the edit that it reacts to. */
export function without_later_edits(record: Record, values: RecordValues): RecordValues {
  const edit = edit_of_script();
  return edit === undefined ? values : record.work.edits.without_later(values, edit);
}

export function set_values(record: Record, given: RecordValues, one2many: boolean, force: boolean) {
  note_unedited(record, Object.keys(given));
  record.store(given);
  // JSON leaves out `undefined`, so the server would keep its former value.
  const emptied = Object.keys(given).filter(name => given[name] === undefined);
  if (emptied.length) record.store(Object.fromEntries(emptied.map(name => [name, null])));
  if (one2many && record.group) {
    const lists = new Map(record.group.o2m_fields.map(field => [field.name, field]));
    for (const [name, value] of Object.entries(given)) lists.get(name)?.set_value(value, record);
  }
  record.set_changed(Object.keys(given), force);
}

/** Takes over values of another `Record` object of the same row. Those that `former` awaits are still awaited. */
export function take_over_values(record: Record, former: Record, values: RecordValues) {
  record.set_values(values);
  record.store(emptied(Object.keys(values).filter(name => former.awaits(name))));
}

/** Remembers the server's values of edited fields. */
export function note_before({ work }: Record, values: RecordValues) {
  work.before = { ...work.before, ...values };
}

/** Call this before these fields get new values, which the user may then edit. */
export function note_unedited(record: Record, names: readonly string[]) {
  const unedited = names.filter(name => !own(record._changed, name));
  note_before(record, Object.fromEntries(unedited.map(name => [name, record.get_value(name)])));
}

/** Call this when the user begins to type a value that the record gets once they leave the field. */
export function begin_edit(record: Record, name: string) {
  note_unedited(record, [name]);
  record.set_changed([name]);
}

export function set_changed(record: Record, names: string[], force: boolean) {
  const entered = force ? names : names.filter(name => record.isField(name));
  if (entered.length) {
    record.work.edits.note(entered, edit_of_script());
    record.mark_changed(entered);
    forget_refusals(record, entered);
    if (record.group) record.group.setChanged(true);
  }
  const pending = record.on_change();
  if (pending.length) void Promise.allSettled(pending).then(() => record.run_on_change_callbacks(names));
  else record.run_on_change_callbacks(names);
}

/** The server's error about the former value says nothing about the new one. */
function forget_refusals(record: Record, names: string[]) {
  const over = names.filter(name => {
    const error = own(record._errors, name);
    return !!error && error !== 'required' && error !== record.get_field(name)?.fault_in(record);
  });
  if (!over.length) return;
  const errors = Object.entries(record._errors).filter(([name]) => !over.includes(name));
  record.set_errors(Object.fromEntries(errors));
}

/** Files and computed values are kept as objects. This gives what is sent of them. */
const plain = (value: unknown): unknown =>
  is_object(value) && typeof value.get_value === 'function' ? value.get_value() : value;

/** Null if the field refuses its value. */
function plain_value(record: Record, name: string): unknown {
  if (record.awaits(name)) return undefined;
  const field = field_index(record.screen).by_name.get(name);
  return field && !field.validate(record) ? null : plain(record.get_value(name));
}

export function get_values(record: Record, names?: string[]): RecordValues {
  const { by_name } = field_index(record.screen);
  const result: RecordValues = {};
  for (const name of names ?? by_name.keys())
    if (!record.is_unread(name)) result[name] = plain_value(record, name);
  result.id ||= record.id;
  if (by_name.has('real_id') && by_name.has('model')) {
    result.real_id = record.id;
    result.model = record.screen.model;
  }
  return result;
}

export function get_all_values(record: Record): RecordValues {
  const result = get_values(record, Object.keys(record._values));
  for (const field of shown_lists(record))
    if (holds_all_rows(field)) result[field.name] = field.getRecords().map(row => row.get_all_values());
  const fields = field_index(record.screen);
  for (const { name } of fields.of_type('one2many')) note_ids_of_rows(result[name]);
  note_waiting_row(result, record.screen.model, names_to_save(record), fields.by_name);
  return result;
}

/** The changed fields, and those that the server filled in because of them, even if they are read-only. */
export function names_to_save(record: Record): string[] {
  const filled = record.work.edits.filled_by(record._changed).filter(name => record.isField(name));
  return [...new Set([...Object.keys(record._changed), ...filled])];
}

export function get_raw_values(record: Record, options: RawOptions): RecordValues {
  const { screen } = record;
  let names = options.fnames ?? screen.field_names;
  if (options.only_template_values) {
    names = screen.template_fields.map(field => field.name);
    if (options.fnames) names = names.filter(name => options.fnames!.includes(name));
  }
  const wanted = new Set(names);
  const computed = computed_names(record);
  const result: RecordValues = {};
  for (const [name, value] of Object.entries(record._values)) {
    if (wanted.has(name) && !computed.has(name)) result[name] = value;
  }
  for (const [name, childs] of Object.entries(get_childs_records(record))) {
    if (!wanted.has(name)) continue;
    const { only_template_values } = options;
    result[name] = childs.map(child => child.get_raw_values({ only_template_values }));
  }
  return result;
}

function computed_names(record: Record): Set<string> {
  return new Set([...record.listener_fields, ...record.formula_fields].map(field => field.name));
}

export function backend_values(record: Record): RecordValues {
  const computed = computed_names(record);
  const result: RecordValues = {};
  for (const [name, value] of Object.entries(record._values)) {
    if (record.isField(name) && !computed.has(name)) result[name] = value;
  }
  result.id ||= record.id;
  for (const { name } of record.binary_fields) {
    if (Object.hasOwn(result, name))
      result[name] = result[name] instanceof BinaryValue ? result[name].get_value() : null;
  }
  return result;
}

/** The list fields that show the rows of this record now. */
export const shown_lists = (record: Record): One2ManyField[] =>
  record.group ? record.group.o2m_fields.filter(field => embeds(field, record)) : [];

export const get_childs_records = (record: Record): { [field_name: string]: readonly Record[] } =>
  Object.fromEntries(shown_lists(record).map(field => [field.name, field.getRecords()]));

/** False if the list shows one page, or could read only a part: a total of these rows would be wrong. */
function holds_all_rows(field: One2ManyField): boolean {
  const list = embedded_list(field);
  return !list || !(list.lacks_rows || list.page_qty > 1);
}

/** Lists whose rows could not be read yet, so nothing can be calculated from them. */
export const unread_lists = (record: Record): string[] =>
  shown_lists(record).flatMap(field => (embedded_list(field)?.lacks_rows ? field.name : []));

/**
 * True for a saved row that awaits a value, such as the price of a line that was saved without a network. In an unsaved row,
 * computed values may stay empty until it is saved.
 */
const is_incomplete = (row: Record): boolean =>
  !Object.keys(row._changed).length &&
  Object.entries(row._values).some(
    ([name, value]) => value === undefined && row.isField(name) && row.awaits(name),
  );
/** Lists from which the server can't calculate a total yet. */
export const incomplete_lists = (record: Record): string[] =>
  shown_lists(record).flatMap(field => (field.getRecords().some(is_incomplete) ? field.name : []));

/** The rows that `given` proposes for lists on the screen, each with its list field. `sent` are the values of the request. */
function proposed_rows(
  record: Record,
  given: RecordValues,
  sent: RecordValues = {},
): [One2ManyField, RecordValues[]][] {
  return field_index(record.screen)
    .of_type('one2many')
    .filter(is_one2many)
    .flatMap((field): [One2ManyField, RecordValues[]][] => {
      const rows = own(given, field.name);
      const is_shown = field.initialized && field.is_bound_to(record);
      return is_shown && Array.isArray(rows) && rows.every(is_object)
        ? [[field, changes_in(rows, own(sent, field.name))]]
        : [];
    });
}

/** Leaves out the values that came back as they were sent: the row may have newer ones by now. */
function changes_in(rows: RecordValues[], sent: unknown): RecordValues[] {
  const before = new Map(Array.isArray(sent) ? sent.filter(is_object).map(row => [row.id, row]) : []);
  return rows.map(row => {
    const former = row.id !== undefined && before.get(row.id);
    if (!former) return row;
    const is_new = ([name, value]: [string, unknown]) =>
      name === 'id' || !is_equal(former[name] ?? null, value ?? null);
    return Object.fromEntries(Object.entries(row).filter(is_new));
  });
}

/** A list on the screen doesn't read its rows from the record's value, so hand proposed rows to the list itself. */
export function hand_rows(record: Record, given: RecordValues, request: OnChangeRequest = {}) {
  for (const [field, rows] of proposed_rows(record, given, request.sent)) {
    field.take_rows(rows, request);
    record.discard_field_edit(field.name, undefined);
  }
}

const is_equal = (one: unknown, other: unknown) =>
  one === other || JSON.stringify(one) === JSON.stringify(other);

/** The server tells of a stored file otherwise than it gets it, for example by its id alone. */
const is_stored_file = (shown: unknown, given: unknown) =>
  shown instanceof BinaryValue && !shown.data_changed && is_equal(shown.available_value || null, given);

/** The given values that differ from the shown ones. */
export function differing_values(record: Record, given: RecordValues): RecordValues {
  const differs = ([name, value]: [string, unknown]) => {
    const shown = record.get_value(name);
    return !is_equal(plain(shown), value) && !is_stored_file(shown, value);
  };
  return Object.fromEntries(Object.entries(given).filter(differs));
}

/** For each value that `given` would change, the edit that it comes from. Includes the rows of the record's lists. */
export function edits_behind(record: Record, given: RecordValues, sent?: RecordValues): number[] {
  const lists = proposed_rows(record, given, sent);
  const names = Object.keys(differing_values(record, given)).filter(
    name => !record.awaits(name) && !lists.some(([field]) => field.name === name),
  );
  const of_rows = lists.flatMap(([field, rows]) =>
    rows.flatMap(values => {
      const row = field.getRecords().find(({ id }) => id === id_of_row(record.screen, values.id));
      return row ? edits_behind(row, values) : [];
    }),
  );
  return [...names.map(name => record.work.edits.edit_of(name)), ...of_rows];
}

/** The rows that a one-to-many field shows now. */
export function embedded_list(field: One2ManyField): RecordGroup | undefined {
  return field.screen?.data;
}
/** Whether the field shows the rows of this record. They must not be sent with another one. */
export function embeds({ current_record }: One2ManyField, record: Record): boolean {
  return !current_record || is_same_record(current_record, record);
}

export function extend_values(record: Record, names: string[] | undefined, flag: boolean) {
  const { by_name } = field_index(record.screen);
  for (const name of names ?? by_name.keys()) {
    // If the related object can't be read, the value stays without its text.
    by_name
      .get(name)
      ?.extend_value(record, flag)
      .catch(() => {});
  }
}

export function binary_value(record: Record, field: BinaryField): BinaryValue {
  const stored = record.get_value(field.name);
  if (stored instanceof BinaryValue) return stored;
  const holder = BinaryValue.of(field, record, stored);
  record.store({ [field.name]: holder });
  return holder;
}

export function calculated_value(record: Record, field: Field): unknown {
  const stored = record.get_value(field.name);
  if (stored instanceof NewCalculatedValue) return stored.get_value();
  const holder = new NewCalculatedValue(field, record);
  record.store({ [field.name]: holder });
  return holder.get_value();
}
