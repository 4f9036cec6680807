import type { One2ManyField } from '../fields/one2many/one2many';
import { take_row_fields } from '../fields/one2many/row-fields';
import type { FieldDefinition } from '../fields/types';
import { fill_new_record } from '../records/record/defaults';
import { field_of, has_changes, last_moment } from '../records/record/edits';
import {
  type KeptRecord,
  keep_record,
  live_row,
  sent_before,
  take_kept,
  typed_names,
  without_changed,
} from '../records/record/kept';
import type { LostSave } from '../records/record/lost-save';
import { name_of } from '../records/record/name';
import type { Sent } from '../records/record/new-rows';
import { still_asked } from '../records/record/on-change';
import type { Record } from '../records/record/record';
import { latest_record } from '../records/record/replacing';
import { is_at_work } from '../records/record/runs';
import { find_listed_rows, note_sent_before } from '../records/record/sent-lists';
import { shown_lists } from '../records/record/values';
import { saved_somewhere } from '../records/record-ids';
import type { RecordId } from '../records/types';
import { step_of_form } from '../records/workflow/asked-step';
import { is_same_value } from '../session/requests/alike';
import { is_object } from '../session/requests/answers';
import { can_save, has_edits } from '../session/unsaved-work';
import type { Screen } from './screen/screen';
import type { ViewId } from './types';

/*
 * What the copy of a form is: its unsaved record with all that stood there, as plain data. So nothing is filled in, worked
 * out or asked anew when the copy is put back.
 *
 * A copy belongs to one place: to a record in a view. A new record has no id, so it belongs to the record over which its
 * dialog was opened. A step of a workflow gets another token each time it asks, so its choices, the state of its record and
 * the links that the server has filled in tell which step it is.
 */

interface KeptRow extends KeptRecord {
  /** Such as "4 × Green tea". Missing in copies of older versions. */
  name?: string;
}
interface KeptList {
  /** The changed rows and the new ones. */
  rows: KeptRow[];
  /** The fields that only the form of a row has, not the list. */
  row_fields: FieldDefinition[];
}
export interface Place {
  view: string;
  /** For a workflow step: the states of its records. Empty if it was asked over a list without that field. */
  states?: string;
  /** The records around a dialog with a new record, by model and id. Missing in copies of older versions. */
  around?: [model: string, id: RecordId][];
}
export interface FormCopy extends KeptRecord, Place {
  company: string;
  /** Such as "Sale: S-0001". */
  name: string;
  /** The token of a workflow step. */
  step?: string;
  /** The page that brings the form back: its view, and its record if it shows one. */
  page?: [view: ViewId, id: RecordId];
  /** The lists with changes. */
  lists: { [field_name: string]: KeptList };
  /** For a new record: the save that may have created it. */
  lost?: LostSave;
  lacks_defaults: boolean;
  /**
   * For what is no record to be saved, such as a question: the day on which it was typed. Later starts of the app don't name
   * it, because it may have been decided in another way. It still comes back when the same form is opened.
   */
  day?: string;
}

/** The form of a row belongs to the record around its list. */
export const is_own_form = ({ context, field_instance, modal, parent, type }: Screen): boolean =>
  type === 'form' && !field_instance && (!parent || !!modal || !!context.board_tile);

const token_of = ({ view }: Screen): string | undefined => step_of_form(String(view.custom_id));

const id_of = (record: Record): RecordId => (saved_somewhere(record.id) ? record.id : 0);

export function place_of(screen: Screen): Place {
  const { opened_for, parent, view } = screen;
  const choices = (view.workflow || undefined)?.buttons?.map(({ transition_id }) => transition_id);
  const behind = parent && parent.single_record && parent.active_record;
  const around = (opened_for?.length ? opened_for : behind ? [behind] : []).map(latest_record);
  return {
    view: token_of(screen) ? `step ${view.id} ${choices}` : String(view.custom_id || view.id),
    states: token_of(screen) && around.map(record => record.get_value('state_')).join(''),
    around: around.map(record => [record.screen.model, id_of(record)]),
  };
}

/** Today, by the device's clock. */
export const today = () => new Date().toDateString();

/**
 * After a restart, a list, a calendar or a dashboard doesn't open the dialogs that were open over it. So a dialog about a
 * record leads to the form of that record, and another one to the page that has the same form.
 */
function page_of(screen: Screen, id: RecordId, { around = [], view }: Place): [view: ViewId, id: RecordId] {
  const { connection, modal, root_screen: page } = screen;
  if (page.single_record && page.active_record) return [page.view.id, id_of(page.active_record)];
  const [subject, second] = around;
  const form =
    subject && !id
      ? !second && connection.routes.find(({ model, type }) => type === 'form' && model === subject[0])
      : modal && connection.getRouteDefinitionById(view);
  return form ? [form.id, id || (subject?.[1] ?? 0)] : [page.view.id, 0];
}

/** The number of edits here, in the rows of lists, and in their open forms. */
const edits_in = ({ data }: Screen): number =>
  data.o2m_fields
    .flatMap(({ open_screens }) => open_screens)
    .reduce((sum, screen) => sum + edits_in(screen), data.changes);

/** Undefined if the form has no unsaved changes. */
export function copy_of(screen: Screen, company: string): FormCopy | undefined {
  const { active_record: record } = screen;
  if (!record) return undefined;
  // Read these in any case, because the form is noted again when they change.
  is_at_work(record);
  edits_in(screen);
  if (!has_edits(screen)) return undefined;
  const changed = Object.keys(record.get_changed_childs_records());
  const is_stored = saved_somewhere(record.id);
  const step = token_of(screen);
  // The server brings the others again.
  const is_touched = ({ name }: One2ManyField) => changed.includes(name);
  const lists = shown_lists(record).filter(list => is_touched(list) || !(is_stored || step));
  const names = lists.map(({ name }) => name);
  const { lost, sending = lost } = record.work;
  const kept = keep_record(record, names);
  // A password is never kept.
  if (!kept.changed.length && !changed.length) return undefined;
  // The record's totals lack a row whose form is still open.
  const uncounted = lists.filter(field => field.unconfirmed && screen.needs_server_on_change(field.name));
  const place = place_of(screen);
  const is_record = kept.id || (!place.around?.length && can_save(screen));
  return {
    ...kept,
    unanswered: [...kept.unanswered, ...uncounted.map(({ name }): [string, number] => [name, last_moment()])],
    ...place,
    company,
    name: screen.name_of_edits,
    step,
    page: page_of(screen, kept.id, place),
    day: is_record ? undefined : today(),
    lists: Object.fromEntries(lists.map(field => [field.name, copy_of_list(field)])),
    lost: is_stored ? undefined : sending,
    lacks_defaults: record.awaits_defaults || !!record.work.lacks_defaults,
  };
}

const copy_of_list = (field: One2ManyField): KeptList => ({
  row_fields: field.row_fields.map(each => each.attributes),
  rows: field
    .getRecords()
    .filter(row => !saved_somewhere(row.id) || has_changes(row))
    .map(row => {
      const kept = keep_record(row);
      const { unconfirmed: open } = field;
      const asked = open && open.row === row ? still_asked(open.form_record) : [];
      return { ...kept, name: name_of(row), unanswered: [...kept.unanswered, ...asked] };
    }),
});

/** Values that were left out, because the server has changed them since. */
export interface Missed {
  texts: string[];
  /** Puts them in all the same, as if the user had typed them again. */
  use?(): void;
}

/** True for the copy of a record that is created by its form, unlike the answer to a step of a workflow. */
export const is_new = ({ id, step }: FormCopy): boolean => !id && !step;

/**
 * A workflow can ask the same about each machine of a contract. Only the links that the server has filled in tell which
 * machine is meant. Links that the user has changed, or that follow from such changes, say nothing. Nor do those that the
 * copy lacks: they may have been on their way, or it has only lists.
 */
export function has_same_links({ edits, values }: FormCopy, record: Record): boolean {
  const changed = edits.flatMap(([name, , , asked]) => (asked?.length === 0 ? [] : name));
  const names = new Set(Object.keys(values).map(field_of));
  const is_link = (name: string) =>
    record.get_field(name)?.type === 'many2one' || !!(values[`${name}.`] || record.get_value(`${name}.`));
  const is_same = (name: string) => is_same_value(values[name], record.get_value(name), 0);
  return [...names].every(name => changed.includes(name) || !is_link(name) || is_same(name));
}

/**
 * Puts all back into the form that shows `former`. The `lists` are those that take rows. Returns what was left out.
 */
export function put_back(
  screen: Screen,
  copy: FormCopy,
  former: Record,
  lists: readonly One2ManyField[],
): Missed[] {
  const record = is_new(copy) ? put_new(screen, copy, former, lists) : former;
  const sent = new Map<Record, Sent>();
  const typed = typed_names(copy).filter(name => !record.work.edits.is_typed(name));
  const missed = [
    ...(is_new(copy) ? [] : put_values(record, copy.id ? copy : typed_alone(copy, typed))),
    ...lists.flatMap(list => put_rows(list, copy, sent)),
  ];
  const rows_saved = note_sent_before(sent);
  if (copy.lost) record.work.lost = { ...copy.lost, rows_saved } as LostSave;
  for (const { list_screen } of lists) {
    const { data } = list_screen!;
    // The app may have ended during a save. Then the list has the new rows already.
    find_listed_rows(data.records, list_screen!);
    data.setChanged(data.records.some(row => !saved_somewhere(row.id) || has_changes(row)));
    for (const row of data.records) row.ask_again();
  }
  if (copy.lacks_defaults) void fill_new_record(record);
  record.ask_again();
  return missed;
}

/** A new record replaces the blank one, which gets defaults of its own, and takes over its lists. */
function put_new(screen: Screen, copy: FormCopy, blank: Record, lists: readonly One2ManyField[]): Record {
  for (const list of lists) if (list.getRecords().length) blank.store({ [list.name]: list.get_value(blank) });
  screen.data.clearRecords();
  const record = screen.data.addRecord({ values: { ...copy.values } });
  screen.set_active_record(record);
  take_kept(record, copy);
  // Later defaults only fill in what is empty.
  record.work.defaults = {};
  record.work.lacks_defaults = copy.lacks_defaults;
  for (const [name, { rows }] of Object.entries(copy.lists)) {
    const list = lists.find(each => each.name === name);
    if (list) list.current_record = record;
    else {
      // This list is made for the record as soon as it is shown, and takes its rows from the record's values.
      record.store({ [name]: rows.map(({ values, changed }) => live_row(values, changed)) });
      record.mark_changed([name]);
    }
  }
  return record;
}

/** A step comes with new values each time, such as the amount to approve. So it gets back only what was typed. */
function typed_alone(kept: KeptRecord, typed = typed_names(kept)): KeptRecord {
  const is_typed = (name: string) => typed.includes(field_of(name));
  return {
    ...kept,
    values: Object.fromEntries(Object.entries(kept.values).filter(([name]) => is_typed(name))),
    changed: kept.changed.filter(is_typed),
    edits: kept.edits.filter(([name]) => is_typed(name)),
  };
}

function put_values(record: Record, given: KeptRecord): Missed[] {
  const { kept, missed } = without_changed(record, given);
  take_kept(record, kept);
  if (!missed.length) return [];
  const use = () => {
    for (const name of missed) {
      const { [name]: value, [`${name}.`]: related } = given.values;
      record
        .get_field(name)
        ?.choose(is_object(related) ? { ...related, id: value } : value, latest_record(record));
    }
  };
  return [{ texts: as_texts(record.screen, given, missed), use }];
}

/** Puts the rows back into a list that has been read. Notes in `sent` which of them the server may have. */
function put_rows(field: One2ManyField, copy: FormCopy, sent: Map<Record, Sent>): Missed[] {
  const { rows, row_fields } = copy.lists[field.name]!;
  take_row_fields(field, row_fields);
  // The new rows of a new record or a step take the place of those that come with it. Stored rows stay, because the copy has
  // only the changed ones.
  if (!copy.id)
    field.list_screen!.data.removeRecords(field.getRecords().filter(({ id }) => !saved_somewhere(id)));
  return rows.flatMap((kept): Missed[] => {
    const row = kept.id && field.getRecords().find(({ id }) => id === kept.id);
    const with_name = (texts: string[]) => texts.map(text => [kept.name, text].filter(Boolean).join(', '));
    // These rows may have come with the step. Then nothing tells whether a colleague has changed them.
    if (row && copy.step) {
      take_kept(row, typed_alone(kept));
      return [];
    }
    if (row) return put_values(row, kept).map(each => ({ ...each, texts: with_name(each.texts) }));
    // A colleague has deleted the row.
    if (kept.id) return [{ texts: with_name(as_texts(field.list_screen!, kept)) }];
    const added = field.addRecord({ values: live_row(kept.values) });
    take_kept(added, kept);
    if (kept.sent) sent.set(added, sent_before(kept.sent));
    return [];
  });
}

/** The changes of these lists, without those of the record itself. */
export const lists_alone = (copy: FormCopy, lists: readonly One2ManyField[]): FormCopy => ({
  ...copy,
  values: {},
  changed: [],
  edits: [],
  unanswered: [],
  lists: Object.fromEntries(lists.map(({ name }) => [name, copy.lists[name]!])),
});

/** What the user had typed, for a message. */
export const as_texts = (screen: Screen, kept: KeptRecord, names = typed_names(kept)): string[] =>
  names.map(name => {
    const { [name]: value, [`${name}.`]: related } = kept.values;
    const text = is_object(related) ? related.rec_name : is_object(value) ? value.name : value;
    return `${screen.get_field_by_name(name)?.description || name}: ${text ?? '-'}`;
  });
