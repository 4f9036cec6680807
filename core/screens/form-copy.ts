import { runInAction } from 'mobx';
import type { One2ManyField } from '../fields/one2many/one2many';
import { take_row_fields } from '../fields/one2many/row-fields';
import type { FieldDefinition } from '../fields/types';
import { delete_records } from '../records/action/change-data';
import { field_of, has_changes, last_moment } from '../records/record/edits';
import {
  deleted_but_sent,
  type KeptRecord,
  type KeptSent,
  keep_record,
  live_row,
  sent_before,
  take_kept,
  without_changed,
} from '../records/record/kept';
import type { LostSave } from '../records/record/lost-save';
import { name_of } from '../records/record/name';
import type { Sent } from '../records/record/new-rows';
import { still_asked } from '../records/record/on-change';
import type { Record } from '../records/record/record';
import { latest_record } from '../records/record/replacing';
import { is_at_work } from '../records/record/runs';
import { find_listed_rows, note_sent_before, type RowsSaved } from '../records/record/sent-lists';
import { shown_lists } from '../records/record/values';
import { saved_somewhere } from '../records/record-ids';
import type { RecordId } from '../records/types';
import { step_of_form } from '../records/workflow/human-input';
import { is_object } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import { has_edits } from '../session/unsaved-work';
import type { Screen } from './screen/screen';
import type { ViewId } from './types';

/*
 * What the copy of a form is: its unsaved record with all that stood there, as plain data. So nothing is filled in, worked
 * out or asked anew when the copy is put back.
 *
 * A copy belongs to one place: to a record in a view. A new record has no id, so it belongs to the record over which its
 * dialog was opened. A step of a workflow gets another token each time it asks, so its choices tell which step it is.
 */

interface KeptRow extends KeptRecord {
  /** Such as "4 × Green tea". Missing in copies of older versions. */
  name?: string;
}
interface KeptList {
  /** The changed rows and the new ones. */
  rows: KeptRow[];
  /** Rows that the user has deleted since they were sent. */
  deleted: KeptSent[];
  /** The fields that only the form of a row has, not the list. */
  row_fields: FieldDefinition[];
}
export interface Place {
  view: string;
  /** 0 for a new record. */
  id: RecordId;
  /** The records around a dialog with a new record, by model and id. Missing in copies of older versions. */
  around?: [model: string, id: RecordId][];
}
export interface FormCopy extends KeptRecord, Place {
  company: string;
  /** Such as "Sale: S-0001". */
  name: string;
  /** The token of a workflow step. */
  step?: string;
  /** The page on which the form was open: its view, and its record if it shows one. */
  page?: [view: ViewId, id: RecordId];
  /** The lists with changes. */
  lists: { [field_name: string]: KeptList };
  /** For a new record: the save that may have created it. */
  lost?: LostSave;
  lacks_defaults: boolean;
  /** The lists could not be read when the rest was put back. */
  lists_alone?: boolean;
  /** Has only values that were left out when the rest was put back. The user may not have read that yet. */
  left_out?: boolean;
}

/** The form of a row belongs to the record around its list. */
export const is_own_form = ({ context, field_instance, modal, parent, type }: Screen): boolean =>
  type === 'form' && !field_instance && (!parent || !!modal || !!context.board_tile);

const token_of = ({ view }: Screen): string | undefined => step_of_form(String(view.custom_id));

const id_of = (record: Record): RecordId => (saved_somewhere(record.id) ? record.id : 0);

export function place_of(screen: Screen, id: RecordId): Place {
  const { opened_for, parent, view } = screen;
  const choices = (view.workflow || undefined)?.buttons?.map(({ transition_id }) => transition_id);
  const behind = parent && parent.single_record && parent.active_record;
  const around = opened_for?.length ? opened_for : behind ? [behind] : [];
  return {
    view: token_of(screen) ? `step ${view.id} ${choices}` : String(view.custom_id || view.id),
    id,
    around: around.map(record => [record.screen.model, id_of(latest_record(record))]),
  };
}

/** The number of edits here, in the rows of lists, and in their open forms. */
const edits_in = ({ data }: Screen): number =>
  data.o2m_fields
    .flatMap(({ open_screens }) => open_screens)
    .reduce((sum, screen) => sum + edits_in(screen), data.changes);

/** Undefined if the form has no unsaved changes. */
export function copy_of(screen: Screen, company: string): FormCopy | undefined {
  const { active_record: record, root_screen: page } = screen;
  if (!record) return undefined;
  // Read these in any case, because the form is noted again when they change.
  is_at_work(record);
  edits_in(screen);
  if (!has_edits(screen)) return undefined;
  const changed = Object.keys(record.get_changed_childs_records());
  const is_stored = saved_somewhere(record.id);
  const lists = shown_lists(record).filter(({ name }) => !is_stored || changed.includes(name));
  const names = lists.map(({ name }) => name);
  const { lost, sending = lost } = record.work;
  const kept = keep_record(record, names);
  // The record's totals lack a row whose form is still open.
  const uncounted = lists.filter(field => field.unconfirmed && screen.needs_server_on_change(field.name));
  return {
    ...kept,
    unanswered: [...kept.unanswered, ...uncounted.map(({ name }): [string, number] => [name, last_moment()])],
    ...place_of(screen, kept.id),
    company,
    name: screen.name_of_edits || screen.title,
    step: token_of(screen),
    page: [page.view.id, page.single_record && page.active_record ? id_of(page.active_record) : 0],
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
  deleted: deleted_but_sent(field),
});

/** Values that were left out, because the server has changed them since. */
export interface Missed {
  texts: string[];
  /** These values alone. */
  kept: KeptRecord;
  /** Puts them in all the same, as if the user had typed them again. */
  use?(): void;
}

/** Puts the record back, without its lists. A new record replaces the blank one, which gets defaults of its own. */
export function put_record(screen: Screen, copy: FormCopy): { record: Record; missed: Missed[] } {
  const { active_record } = screen;
  if (active_record && (copy.id || copy.step))
    return {
      record: active_record,
      missed: put_values(active_record, copy.id ? copy : typed_in(copy, active_record)),
    };
  return runInAction(() => {
    screen.data.clearRecords();
    const record = screen.data.addRecord({ values: { ...copy.values } });
    screen.set_active_record(record);
    take_kept(record, copy);
    // Later defaults only fill in what is empty.
    record.work.defaults = {};
    record.work.lacks_defaults = copy.lacks_defaults;
    return { record, missed: [] };
  });
}

/** A step comes with new values each time, such as the amount to approve. */
function typed_in(copy: FormCopy, { work }: Record): FormCopy {
  const typed = copy.edits.flatMap(([name, , , asked]) => (asked || work.edits.is_typed(name) ? [] : name));
  const is_typed = (name: string) => typed.includes(field_of(name));
  return {
    ...copy,
    values: Object.fromEntries(Object.entries(copy.values).filter(([name]) => is_typed(name))),
    changed: copy.changed.filter(is_typed),
    edits: copy.edits.filter(([name]) => is_typed(name)),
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
  return [{ texts: as_texts(given, missed, record), kept: values_alone(given, missed), use }];
}

/** Puts the rows back into a list that has been read. */
export function put_rows(
  field: One2ManyField,
  { rows, deleted, row_fields }: KeptList,
): { missed: Missed[]; rows_saved: RowsSaved } {
  take_row_fields(field, row_fields);
  const list = field.list_screen!;
  const sent = new Map<Record, Sent>();
  const missed = rows.flatMap((kept): Missed[] => {
    const row = kept.id && field.getRecords().find(({ id }) => id === kept.id);
    const with_name = (texts: string[]) => texts.map(text => [kept.name, text].filter(Boolean).join(', '));
    if (row) return put_values(row, kept).map(each => ({ ...each, texts: with_name(each.texts) }));
    // A colleague has deleted the row.
    const get_field = (name: string) => list.get_field_by_name(name);
    if (kept.id) return [{ texts: with_name(as_texts(kept, kept.changed, { get_field })), kept }];
    const added = field.addRecord({ values: live_row(kept.values) });
    take_kept(added, kept);
    if (kept.sent) sent.set(added, sent_before(kept.sent));
    return [];
  });
  const gone = deleted.map(each => {
    const row = field.addRecord({ values: live_row(each.values) });
    sent.set(row, sent_before(each));
    return row;
  });
  const rows_saved = note_sent_before(sent);
  if (gone.length) in_background(delete_records({ screen: list }, gone));
  // The app may have ended during a save. Then the list has the new rows already.
  find_listed_rows(list.data.records, list);
  const { records } = list.data;
  list.data.setChanged(records.some(row => !saved_somewhere(row.id) || has_changes(row)));
  for (const row of records) row.ask_again();
  return { missed, rows_saved };
}

/** What the user had typed into the record, for a message. */
export const typed_texts = (copy: FormCopy, screen: Screen): string[] =>
  as_texts(
    copy,
    copy.edits.flatMap(([name, , , asked]) => (asked ? [] : name)),
    { get_field: name => screen.get_field_by_name(name) },
  );

/** For a stored record: the changes of these lists, without those of the record itself. */
export const lists_alone = (copy: FormCopy, names: readonly string[]): FormCopy => ({
  ...copy,
  values: {},
  changed: [],
  edits: [],
  unanswered: [],
  lists: Object.fromEntries(Object.entries(copy.lists).filter(([name]) => names.includes(name))),
  lists_alone: true,
});

function values_alone<Kept extends KeptRecord>(kept: Kept, names: readonly string[]): Kept {
  const is_named = (name: string) => names.includes(field_of(name));
  return {
    ...kept,
    values: Object.fromEntries(Object.entries(kept.values).filter(([name]) => is_named(name))),
    changed: kept.changed.filter(is_named),
    edits: kept.edits.filter(([name]) => is_named(name)),
    unanswered: [],
  };
}

/** For a stored record: what was left out of the record itself, and of the rows of its lists. */
export function left_out(
  copy: FormCopy,
  [missed]: readonly Missed[],
  in_lists: ReadonlyMap<string, readonly Missed[]>,
): FormCopy {
  const lists = [...in_lists].flatMap(([name, each]) =>
    each.length ? [[name, { ...copy.lists[name]!, rows: each.map(({ kept }) => kept), deleted: [] }]] : [],
  );
  return {
    ...copy,
    ...(missed?.kept ?? values_alone(copy, [])),
    lists: Object.fromEntries(lists),
    left_out: true,
  };
}

/** For a new record: its lists take their rows from its values as soon as they are shown. */
export function put_into_values(record: Record, { lists }: FormCopy, names: readonly string[]) {
  for (const name of names)
    record.store({ [name]: lists[name]!.rows.map(({ values, changed }) => live_row(values, changed)) });
  record.mark_changed([...names]);
}

const as_texts = ({ values }: KeptRecord, names: readonly string[], record: Pick<Record, 'get_field'>) =>
  names.map(name => {
    const { [name]: value, [`${name}.`]: related } = values;
    const text = is_object(related) ? related.rec_name : is_object(value) ? value.name : value;
    return `${record.get_field(name)?.description || name}: ${text ?? '-'}`;
  });
