import { reaction, runInAction, when } from 'mobx';
import { at_most } from '../expr/common/at-most';
import { read_json } from '../expr/common/json';
import { made_once } from '../expr/common/made-once';
import { new_uuid } from '../expr/common/uuid';
import type { One2ManyField } from '../fields/one2many/one2many';
import { take_row_fields } from '../fields/one2many/row-fields';
import type { FieldDefinition } from '../fields/types';
import { delete_records } from '../records/action/change-data';
import { wanted_id } from '../records/group/loading';
import { fill_new_record } from '../records/record/defaults';
import { has_changes, last_moment } from '../records/record/edits';
import { is_one2many } from '../records/record/field-index';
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
import type { Sent } from '../records/record/new-rows';
import { still_asked } from '../records/record/on-change';
import type { Record } from '../records/record/record';
import { latest_record } from '../records/record/replacing';
import { is_at_work } from '../records/record/runs';
import { find_listed_rows, note_sent_before } from '../records/record/sent-lists';
import { shown_lists } from '../records/record/values';
import { saved_somewhere } from '../records/record-ids';
import { is_searched } from '../records/single-record';
import type { RecordId, RecordValues } from '../records/types';
import { is_step_answered, step_of_form } from '../records/workflow/human-input';
import type { Connection } from '../session/connection/connection';
import { translated } from '../session/language/translated';
import { ask_person } from '../session/notices/questions';
import { is_kept, screens_of, with_opened } from '../session/open-screens/in-sight';
import { is_object } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import { latest_only } from '../session/requests/latest';
import { begin_in_session, is_session_over, one_for_each_person } from '../session/session-owner';
import { ask_about_kept, has_edits } from '../session/unsaved-work';
import { KeptFiles } from './kept-files';
import type { Screen } from './screen/screen';
import type { SearchState, ViewDefinition } from './types';

/*
 * The unsaved changes of forms, as plain data on the device. They outlive the app, which the system can end in the
 * background, and the form: another record can be opened there meanwhile.
 */

/** In ms: what is typed is stored after this time, all at once, so that typing stays fast. */
const pause = 1000;
const longest_read = 30_000;
/** In characters: phones can't read longer storage entries. */
const longest_entry = 500_000;
/** In characters: longer texts are stored apart. */
const longest_text = 10_000;

interface KeptList {
  /** The changed rows and the new ones. */
  rows: KeptRecord[];
  /** Rows that the user has deleted since they were sent. */
  deleted: KeptSent[];
  /** The fields that only the form of a row has, not the list. */
  row_fields: FieldDefinition[];
}
interface KeptForm extends KeptRecord {
  company: string;
  view: string;
  /** Such as "Sale: S-0001". */
  name: string;
  /** The lists with changes. */
  lists: { [field_name: string]: KeptList };
  /** For a new record: the save that may have created it. */
  lost?: LostSave;
  lacks_defaults: boolean;
}

interface Waiting {
  key: string;
  name: string;
  is_stored: boolean;
}

/** The form of a workflow step has a name of its own, because many steps share a view. */
const name_of_form = ({ custom_id, id }: ViewDefinition): string => String(custom_id || id);

/**
 * Leaves out the form of a row, which belongs to the record around its list, and questions that can't be recognised when
 * they are asked again.
 */
const is_kept_form = ({ data_origin, field_instance, modal, parent, type, view }: Screen): boolean =>
  type === 'form' &&
  (!parent || (!!modal && !field_instance)) &&
  (data_origin !== 'none' || !!view.custom_id);

/** Stands for a long text, such as the content of a file, which is stored apart. */
const apart_key = '_kept_apart';
const apart_keys = new RegExp(`"${apart_key}":"([^"]+)"`, 'g');

/** Waits for the rows of a list. False if it can't be shown now. */
async function rows_of(field: One2ManyField, record: Record): Promise<boolean> {
  field.initialize(record);
  await at_most(
    longest_read,
    when(() => !!field.list_screen?.initialized),
  );
  await Promise.resolve(field.list_screen?.running_search).catch(() => {});
  return !!field.list_screen?.initialized;
}

/** The unsaved forms of one person on one server. */
export class KeptForms {
  /** Each form as JSON. Another tab of a browser has forms of its own, and may have saved some of these since. */
  private readonly forms = new Map<string, string>();
  /** Which of the forms each screen shows. */
  private readonly shown = new Map<Screen, string>();
  /** The forms that have changed since they were stored. */
  private readonly changed = new Set<string>();
  private changes = 0;
  private readonly opening = new Map<string, Promise<void>>();
  /** For each form: on a bad line, the user may open it again before its record could be read. */
  private readonly tries = new Map<string, ReturnType<typeof latest_only>>();
  private readonly entry: string;
  private readonly files: KeptFiles;
  private writes: Promise<unknown> = Promise.resolve();
  private loaded?: Promise<void>;
  private stop_watching = () => {};

  constructor(
    readonly connection: Connection,
    readonly person: string,
  ) {
    begin_in_session(this);
    this.entry = connection.storageKey(`brimora_begun_records_${person}`);
    this.files = new KeptFiles(connection, `${this.entry}_files`);
  }

  /** Called when the user is signed in. */
  go_on() {
    begin_in_session(this);
    if (this.person) this.loaded ??= this.load();
    this.stop_watching();
    this.stop_watching = reaction(
      () => this.note_all(),
      () => this.write(),
      { delay: pause },
    );
  }
  private async load() {
    for (const [key, text] of await this.read()) {
      this.forms.set(key, text);
      for (const [, file] of text.matchAll(apart_keys)) this.files.note_stored(file!);
    }
    in_background(this.tell_begun());
  }
  private async tell_begun() {
    const { connection } = this;
    const { locale, notifications } = connection;
    const names: string[] = [];
    for (const [key, { company, name, view }] of this.all()) {
      if (company !== this.company) continue;
      const token = step_of_form(view);
      if (!token || !(await is_step_answered(connection, token))) names.push(name);
      else if (!is_session_over(this)) {
        this.discard(key);
        const message = translated(locale, 'This step has been answered.');
        notifications.addSnack({ message, about: name, level: 'info' });
      }
    }
    if (!names.length || is_session_over(this)) return;
    const message = translated(locale, 'Begun and not saved yet: {names}', { names: names.join('; ') });
    notifications.addSnack({ message, level: 'info' });
  }
  private async read(): Promise<Map<string, string>> {
    const stored = read_json(await this.connection.storage.getItem(this.entry));
    return new Map(is_object(stored) ? (Object.entries(stored) as [string, string][]) : []);
  }

  private get company(): string {
    const { user_context } = this.connection;
    return String((user_context && user_context.company) || '');
  }
  private all(): [string, KeptForm][] {
    return [...this.forms].map(([key, text]) => [key, JSON.parse(text)]);
  }

  /** Notes what is unsaved in the open forms. */
  private note_all(): number {
    const closed = [...this.shown.keys()].filter(screen => !is_kept(screen));
    for (const screen of is_session_over(this) ? [] : [...closed, ...this.open_screens]) {
      try {
        this.note(screen);
      } catch (error) {
        // The code of a view has failed. Other forms are kept all the same, and saves go on.
        console.warn('A form could not be kept on the device', String(error));
      }
    }
    return this.changes;
  }
  /** The main screens, and all that is open in them and over them. */
  private get open_screens(): Screen[] {
    return screens_of(this.connection.main_screen_group).flatMap(with_opened);
  }
  private note(screen: Screen) {
    if (!is_kept_form(screen)) return;
    const known = this.shown.get(screen);
    const form = is_kept(screen) ? this.form_of(screen) : undefined;
    if (form) {
      const key = known ?? new_uuid();
      this.shown.set(screen, key);
      this.put(key, this.as_text(form));
    } else if (known) {
      this.shown.delete(screen);
      this.put(known);
    }
  }
  private put(key: string, text?: string) {
    if (this.forms.get(key) === text) return;
    if (text) this.forms.set(key, text);
    else this.forms.delete(key);
    this.changed.add(key);
    this.changes++;
  }

  /** Stores the latest state at once, because the app may be about to end. */
  store() {
    this.note_all();
    this.write();
  }
  private write() {
    if (!this.loaded || !this.changed.size) return;
    const changed = [...this.changed];
    this.changed.clear();
    this.writes = Promise.all([this.loaded, this.writes]).then(async () => {
      try {
        const stored = await this.read();
        for (const key of changed) {
          const text = this.forms.get(key);
          stored.delete(key);
          if (text) stored.set(key, text);
        }
        const text = JSON.stringify(Object.fromEntries(within_limit(stored)));
        const { storage } = this.connection;
        await (stored.size ? storage.setItem(this.entry, text) : storage.removeItem(this.entry));
        // The user may choose more files meanwhile.
        const texts = () => [...stored.values(), ...this.forms.values()];
        await this.files.store(file => texts().some(each => each.includes(file)));
      } catch (error) {
        for (const key of changed) this.changed.add(key);
        console.warn('Unsaved changes could not be kept on the device', String(error));
      }
    });
  }
  /** Called when the user signs out, after they have saved or discarded what is open. */
  forget_open() {
    for (const screen of this.open_screens) {
      const key = this.shown.get(screen);
      if (key) this.put(key);
      this.shown.delete(screen);
    }
    this.write();
  }
  discard(key: string) {
    this.put(key);
    this.write();
  }
  /** Keeps the record of a form for later, so that the form can show another one. False for a form without a record. */
  put_aside(screen: Screen): boolean {
    for (const field of screen.data.o2m_fields) field.flush_open_form();
    this.note(screen);
    this.write();
    return this.shown.delete(screen);
  }

  /** The forms that a link leads to, and that no screen shows. For "New", these are all new records of the view. */
  waiting(view: ViewDefinition, state: SearchState): Waiting[] {
    const id = wanted_id(state.current_search) ?? 0;
    return !id && is_searched(state) ? [] : this.waiting_for(view, id);
  }
  private waiting_for(view: ViewDefinition, id: RecordId): Waiting[] {
    const { db_handler } = this.connection;
    // A dialog that was just closed is still among these, until `note_all` forgets it.
    const open = new Set(this.shown.values());
    // A record that was saved on this device may have got the server's id since.
    const latest = (id: RecordId) => db_handler?.pending.created.get(id) ?? id;
    return this.all().flatMap(([key, form]) => {
      const leads_there = view.singleton || latest(form.id) === latest(id);
      const is_here = form.view === name_of_form(view) && form.company === this.company;
      const is_waiting = leads_there && is_here && !open.has(key);
      return is_waiting ? { key, name: form.name, is_stored: !!form.id } : [];
    });
  }
  /** Asks whether the user wants to go on with one of these new records. */
  ask_about(waiting: readonly Waiting[], go_on_with: (key: string) => unknown) {
    const begun = waiting.map(({ key, name }) => ({
      name,
      go_on: () => go_on_with(key),
      discard: () => this.discard(key),
    }));
    ask_about_kept(this.connection, begun);
  }
  /** Called when a dialog has its record. Goes on with what was typed there before, and kept. */
  async go_on_in(dialog: Screen) {
    const { active_record: record, view } = dialog;
    if (!record || !dialog.modal || !is_kept_form(dialog)) return;
    await this.loaded;
    const waiting = () => this.waiting_for(view, saved_somewhere(record.id) ? record.id : 0);
    if (!waiting().length) return;
    const go_on_with = (key: string) => this.reopen(key, () => dialog);
    // The user must not type before the changes are there.
    dialog.set_processing(true);
    try {
      await this.refresh();
      const [first] = waiting();
      if (first?.is_stored || view.custom_id) await (first && go_on_with(first.key));
      else this.ask_about(waiting(), go_on_with);
    } finally {
      dialog.set_processing(false);
    }
  }
  /** Forgets what another tab of the browser has saved or discarded. */
  async refresh() {
    await this.writes;
    const stored = await this.read().catch(() => undefined);
    for (const key of [...this.forms.keys()])
      if (stored && !stored.has(key) && !this.changed.has(key)) this.forms.delete(key);
  }

  private form_of(screen: Screen): KeptForm | undefined {
    const record = screen.active_record;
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
      unanswered: [
        ...kept.unanswered,
        ...uncounted.map(({ name }): [string, number] => [name, last_moment()]),
      ],
      company: this.company,
      view: name_of_form(screen.view),
      name: screen.name_of_edits,
      lists: Object.fromEntries(lists.map(field => [field.name, keep_list(field)])),
      lost: is_stored ? undefined : sending,
      lacks_defaults: record.awaits_defaults || !!record.work.lacks_defaults,
    };
  }
  private as_text(form: KeptForm): string {
    return JSON.stringify(form, (_name, value) =>
      typeof value === 'string' && value.length > longest_text
        ? { [apart_key]: this.files.key_of(value) }
        : value,
    );
  }

  /**
   * Opens a form with its unsaved changes. `add` opens the screen with a search. Show the screen only when this has ended:
   * the user must not type before.
   */
  reopen(key: string, add: (search: SearchState) => Screen | false): Promise<void> {
    const opened = this.opening.get(key) ?? this.open(key, add).finally(() => this.opening.delete(key));
    this.opening.set(key, opened);
    return opened;
  }
  private async open(key: string, add: (search: SearchState) => Screen | false) {
    const text = this.forms.get(key);
    if (!text) return;
    const is_latest = made_once(this.tries, key, latest_only)();
    const { form, lost } = await this.with_files(text);
    const { id } = form;
    const current_search = id ? [['id', '=', id]] : [];
    const screen = add({ current_search, action_params: [] } as SearchState);
    if (!screen) return;
    await when(() => screen.initialized || screen.load_failed);
    await Promise.resolve(screen.running_search).catch(() => {});
    const coming = this.put_back(key, screen, form, is_latest).then(missed => {
      if (!missed || is_session_over(this)) return;
      const { locale, notifications } = this.connection;
      if (id && !missed.length)
        notifications.addSnack({
          message: translated(locale, 'Your unsaved changes are still here.'),
          level: 'info',
        });
      const use_typed = missed.flatMap(({ use }) => use ?? []);
      this.tell(
        'This has changed on the server since, so what you had typed was left out:\n{values}',
        missed.flatMap(({ texts }) => texts),
        use_typed,
      );
      this.tell('These files were not kept on the device. Choose them again:\n{values}', lost);
    });
    // What can't be read now shows that itself. The changes come as soon as it is read.
    await Promise.race([coming, when(() => screen.load_failed || (!!id && cannot_be_read(screen)))]);
  }
  private tell(message: string, lines: readonly string[], use_typed: readonly (() => void)[] = []) {
    if (!lines.length) return;
    const values = { values: lines.join('\n') };
    const use_all = () => use_typed.map(use => use());
    const choice = use_typed.length ? [['Use what I had typed', 'transparent_border', use_all] as const] : [];
    ask_person(this.connection, message, [['OK', 'primary'], ...choice], { values });
  }
  /**
   * Reads the form with its files, and with the ids that the server has given to records made offline since. Also returns
   * the names of the files that the device doesn't have.
   */
  private async with_files(text: string): Promise<{ form: KeptForm; lost: string[] }> {
    const keys = [...text.matchAll(apart_keys)].map(([, key]) => key!);
    const contents = new Map(
      await Promise.all(keys.map(async key => [key, await this.files.read(key)] as const)),
    );
    const lost = new Set<string>();
    const form = JSON.parse(text, (name, value) => {
      if (!is_object(value)) return value;
      if (apart_key in value) {
        const content = contents.get(String(value[apart_key]));
        if (!content && name !== 'data') lost.add(name);
        return content;
      }
      // A file without its content.
      if (!value.data_changed || 'data' in value) return value;
      lost.add(String(value.name));
      return undefined;
    });
    return { form: this.connection.db_handler?.with_server_ids(form) ?? form, lost: [...lost] };
  }

  /**
   * Returns what the server has changed since. Undefined if the form has gone on to something else: then the changes stay
   * on the device.
   */
  private async put_back(
    key: string,
    screen: Screen,
    form: KeptForm,
    is_latest: () => boolean,
  ): Promise<Missed[] | undefined> {
    await when(() => screen.initialized);
    const { data } = screen;
    const { id } = form;
    // The user may have gone on to another record, which is gone.
    const is_gone = () => data.load_failure === 'gone' && wanted_id(screen.current_search) === id;
    if (id) await when(() => is_gone() || is_read(screen));
    if (!is_latest()) return undefined;
    if (is_gone()) {
      this.shown.set(screen, key);
      return [{ texts: [form.name] }];
    }
    const blank = screen.active_record;
    const begun = id ? blank : begin_with(screen, form.values);
    if (!begun) return undefined;
    const lists = Object.entries(form.lists).flatMap(([name, list]) => {
      const field = screen.get_field_by_name(name);
      return field && is_one2many(field) ? [{ field, list }] : [];
    });
    const are_shown = await Promise.all(lists.map(({ field }) => rows_of(field, begun)));
    if (id)
      await when(() => [screen, ...lists.flatMap(({ field }) => field.list_screen ?? [])].every(is_read));
    const record = id ? screen.active_record : begun;
    if (
      !is_latest() ||
      !is_kept(screen) ||
      !record ||
      (id && (record.id !== id || are_shown.includes(false)))
    )
      return undefined;
    const { missed, rows_saved } = runInAction(() => {
      const of_record = put_values(record, form);
      const of_lists = lists.flatMap(({ field, list }, at) => {
        if (are_shown[at]) return put_rows(field, list);
        // The list takes the rows from the record as soon as it is shown.
        record.store({ [field.name]: list.rows.map(({ values, changed }) => live_row(values, changed)) });
        record.mark_changed([field.name]);
        return [];
      });
      // What the user has typed since is newer.
      if (!id && blank) record.adopt_edits(blank, blank.work.edits.typed);
      const typed_since = this.shown.get(screen);
      if (typed_since) this.put(typed_since);
      this.shown.set(screen, key);
      return {
        missed: [of_record, ...of_lists.map(each => each.missed)].flat(),
        rows_saved: (are_stored?: boolean) => {
          for (const each of of_lists) each.rows_saved(are_stored);
        },
      };
    });
    if (form.lost) record.work.lost = { ...form.lost, rows_saved } as LostSave;
    if (form.lacks_defaults) {
      record.work.lacks_defaults = true;
      void fill_new_record(record);
    }
    for (const { list_screen: list } of lists.map(({ field }) => field)) {
      if (!list) continue;
      // The app may have ended during a save. Then the list has the new rows already.
      find_listed_rows(list.data.records, list);
      const { records } = list.data;
      list.data.setChanged(records.some(row => !saved_somewhere(row.id) || has_changes(row)));
      for (const row of records) row.ask_again();
    }
    record.ask_again();
    return missed;
  }
}

const is_read = ({ data }: Screen): boolean => !data.loading && !data.load_failure;
const cannot_be_read = ({ data }: Screen): boolean =>
  !!data.load_failure || data.o2m_fields.some(({ screen }) => !!screen?.data.load_failure);

/** Shows a new record with these values. */
const begin_with = (screen: Screen, values: RecordValues): Record =>
  runInAction(() => {
    screen.data.clearRecords();
    const record = screen.data.addRecord({ values: { ...values } });
    screen.set_active_record(record);
    return record;
  });

/** The number of edits here, in the rows of lists, and in their open forms. */
const edits_in = ({ data }: Screen): number =>
  data.o2m_fields
    .flatMap(({ open_screens }) => open_screens)
    .reduce((sum, screen) => sum + edits_in(screen), data.changes);

const keep_list = (field: One2ManyField): KeptList => ({
  row_fields: field.row_fields.map(each => each.attributes),
  rows: field
    .getRecords()
    .filter(row => !saved_somewhere(row.id) || has_changes(row))
    .map(row => {
      const kept = keep_record(row);
      const { unconfirmed: open } = field;
      const asked = open && open.row === row ? still_asked(open.form_record) : [];
      return { ...kept, unanswered: [...kept.unanswered, ...asked] };
    }),
  deleted: deleted_but_sent(field),
});

/** Leaves out the oldest forms if there are too many. */
function within_limit(forms: ReadonlyMap<string, string>): [string, string][] {
  let left = longest_entry;
  const kept = [...forms].reverse().filter(([, text]) => {
    const { length } = JSON.stringify(text);
    const has_room = length < left;
    if (has_room) left -= length;
    return has_room;
  });
  return kept.reverse();
}

const as_texts = ({ values }: KeptRecord, names: readonly string[], record: Pick<Record, 'get_field'>) =>
  names.map(name => {
    const { [name]: value, [`${name}.`]: related } = values;
    const text = is_object(related) ? related.rec_name : is_object(value) ? value.name : value;
    return `${record.get_field(name)?.description || name}: ${text ?? '-'}`;
  });

/** Values that were left out, because the server has changed them since. */
interface Missed {
  texts: string[];
  /** Puts them in all the same, as if the user had typed them again. */
  use?(): void;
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
        ?.set_value(is_object(related) ? { ...related, id: value } : value, latest_record(record));
    }
  };
  return [{ texts: as_texts(given, missed, record), use }];
}

function put_rows(field: One2ManyField, { rows, deleted, row_fields }: KeptList) {
  take_row_fields(field, row_fields);
  const list = field.list_screen!;
  const sent = new Map<Record, Sent>();
  const missed = rows.flatMap(kept => {
    const row = kept.id && field.getRecords().find(({ id }) => id === kept.id);
    if (row) return put_values(row, kept);
    // A colleague has deleted the row.
    if (kept.id)
      return { texts: as_texts(kept, kept.changed, { get_field: name => list.get_field_by_name(name) }) };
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
  return { missed, rows_saved };
}

export const kept_forms = one_for_each_person((connection, person) => new KeptForms(connection, person));
