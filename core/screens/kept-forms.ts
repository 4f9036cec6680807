import { observable, reaction, runInAction, when } from 'mobx';
import { at_most } from '../expr/common/at-most';
import { read_json } from '../expr/common/json';
import type { BinaryField } from '../fields/binary';
import type { One2ManyField } from '../fields/one2many/one2many';
import { take_row_fields } from '../fields/one2many/row-fields';
import type { FieldDefinition } from '../fields/types';
import { own } from '../records/by-name';
import { BinaryValue } from '../records/holders/binary-value';
import { has_changes } from '../records/record/edits';
import { is_one2many } from '../records/record/field-index';
import { comparison, newest_known, search_for_sent } from '../records/record/lost-creation';
import { next_row_id } from '../records/record/new-rows';
import type { Record } from '../records/record/record';
import { known_to_server, saved_somewhere } from '../records/record-ids';
import type { RecordId, RecordValues } from '../records/types';
import type { Connection } from '../session/connection/connection';
import { translated } from '../session/language/translated';
import { ask_person } from '../session/notices/questions';
import { read_document } from '../session/offline/documents';
import { OwnDocuments } from '../session/offline/own-documents';
import { screens_of } from '../session/open-screens/in-sight';
import { is_object } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import { begin_in_session, is_session_over, one_for_each_person } from '../session/session-owner';
import { has_edits } from '../session/unsaved-work';
import type { Screen } from './screen/screen';
import type { SearchState, ViewId } from './types';

/*
 * The system can end the app while it is in the background. So the device keeps the unsaved changes of open forms: one
 * form for each view, like the app itself. They are put back when the user opens that view again.
 */

/** In ms: what is typed is stored after this time, all at once, so that typing stays fast. */
const pause = 1000;
/** In ms: some forms have no action that saves. */
const longest_wait = 3000;
const longest_read = 30_000;
/** In characters: phones can't read longer storage entries. */
const longest_entry = 500_000;

interface KeptRow {
  /** 0 for a new record. */
  id: RecordId;
  /** The unsaved values. */
  values: RecordValues;
  /** For stored records: the values that the server had when the user changed them. */
  before: RecordValues;
  /** For new records: values that the server has filled in because of the others. */
  filled?: string[];
}
interface KeptList {
  /** The changed rows and the new ones. */
  rows: KeptRow[];
  /** The ids of all rows that the server had. */
  known: RecordId[];
  /** The fields that only the form of a row has, not the list. */
  row_fields: FieldDefinition[];
}
interface KeptForm extends KeptRow {
  /** Such as "Sale: S-0001". */
  name: string;
  lists: { [field_name: string]: KeptList };
  /** Whether a save was begun, which may have stored new rows. */
  is_sent: boolean;
  /** For a new record that was sent, and perhaps stored: the highest id that the app knew before. */
  newest?: number;
}

/** Stands for a chosen file, which is too large for the storage entry. */
const file_key = '_kept_file';

const is_same = (one: unknown, other: unknown) =>
  JSON.stringify(one ?? null) === JSON.stringify(other ?? null);

/** For new rows within a row. Their ids may belong to other rows in this run of the app. */
function with_new_ids(value: unknown): unknown {
  if (!Array.isArray(value)) return value;
  const renew = (row: RecordValues) =>
    Object.fromEntries(
      Object.entries(row).map(([name, each]) => [
        name,
        name === 'id' && !saved_somewhere(each) ? next_row_id() : with_new_ids(each),
      ]),
    );
  return value.map(row => (is_object(row) ? renew(row) : row));
}

/** Waits for the rows of a list. False if they can't be read. */
async function rows_of(field: One2ManyField, record: Record): Promise<boolean> {
  field.initialize(record);
  await at_most(
    longest_read,
    when(() => !!field.list_screen?.initialized),
  );
  await Promise.resolve(field.list_screen?.running_search).catch(() => {});
  return !!field.list_screen?.initialized && !field.list_screen.data.load_failure;
}

/** The unsaved forms of one person on one server. */
export class KeptForms {
  /** By company and view. */
  private forms = new Map<string, KeptForm>();
  private readonly opening = observable.map<string, Promise<void>>(undefined, { deep: false });
  /** The key of each screen whose changes were noted or put back. Other forms wait to be opened again. */
  private readonly taken = new WeakMap<Screen, string>();
  /** The chosen files by key, and null for those that are stored. */
  private readonly files = new Map<string, BinaryValue['data']>();
  private readonly documents: OwnDocuments;
  private readonly file_keys = new WeakMap<BinaryValue, { key: string; data: unknown }>();
  private readonly entry: string;
  private stored = '';
  private writes: Promise<unknown> = Promise.resolve();
  private loaded?: Promise<void>;
  /** False until the stored forms were read: storing before that would overwrite them. */
  private may_store = false;
  private last_file = Date.now();

  constructor(
    readonly connection: Connection,
    readonly person: string,
  ) {
    begin_in_session(this);
    this.entry = connection.storageKey(`brimora_begun_${person}`);
    this.documents = new OwnDocuments(connection, this.entry);
  }

  /** Called when the user is signed in. */
  go_on() {
    begin_in_session(this);
    if (this.person) this.loaded ??= this.load();
  }
  private async load() {
    const text = await this.connection.storage.getItem(this.entry);
    const known = read_json(text);
    for (const [, key] of String(text).matchAll(new RegExp(`"${file_key}":"([^"]+)"`, 'g')))
      this.files.set(key!, null);
    if (is_object(known)) this.forms = new Map(Object.entries(known) as [string, KeptForm][]);
    this.stored = this.text;
    this.may_store = true;
    const names = [...this.forms].flatMap(([key, { name }]) => (key.startsWith(this.key_of('')) ? name : []));
    if (names.length && !is_session_over(this)) {
      const { locale, notifications } = this.connection;
      const message = translated(locale, 'Begun and not saved yet: {names}', { names: names.join('; ') });
      notifications.addSnack({ message, level: 'info' });
    }
    reaction(
      () => this.note_all(),
      () => this.store(),
      { delay: pause },
    );
  }

  private key_of(view: ViewId) {
    const { user_context } = this.connection;
    return `${(user_context && user_context.company) || ''} ${view}`;
  }
  /** The JSON text to store. If there is too much, the oldest forms are left out. */
  private get text(): string {
    let left = longest_entry;
    const kept = [...this.forms].reverse().filter(([, form]) => {
      left -= JSON.stringify(form).length;
      return left > 0;
    });
    return kept.length ? JSON.stringify(Object.fromEntries(kept.reverse())) : '';
  }

  /** Notes what is unsaved in the open forms. Forms that the user has not opened again yet stay as they are. */
  private note_all(): string {
    const group = this.connection.main_screen_group;
    if (is_session_over(this)) return this.stored;
    for (const screen of screens_of(group)) {
      const key = this.key_of(screen.id);
      if (screen.type !== 'form' || screen.data_origin === 'none' || this.opening.has(key)) continue;
      const form = this.form_of(screen, this.forms.get(key)?.newest);
      const former = this.taken.get(screen);
      // The user may have changed to another company, where the form will be saved.
      if (former && (!form || former !== key)) this.forms.delete(former);
      if (!form) continue;
      this.forms.set(key, form);
      this.taken.set(screen, key);
    }
    return this.text;
  }
  /** Stores the latest state at once, because the app may be about to end. */
  store() {
    if (this.may_store) this.write(this.note_all());
  }
  private write(text: string) {
    if (text === this.stored) return;
    this.stored = text;
    const { storage } = this.connection;
    this.writes = this.writes.then(async () => {
      await this.store_files(text);
      await (text ? storage.setItem(this.entry, text) : storage.removeItem(this.entry));
    });
  }
  /** Stores the files that the text names, and deletes the others. */
  private async store_files(text: string) {
    for (const [key, data] of this.files) {
      const is_used = text.includes(key);
      if (is_used && !data) continue;
      try {
        await this.documents.write(key, is_used ? { data } : undefined);
        if (is_used) this.files.set(key, null);
        else this.files.delete(key);
      } catch (error) {
        console.warn('A chosen file could not be kept on the device', String(error));
      }
    }
  }
  /** Called when the user signs out, after they have saved or discarded what is open. */
  forget_open() {
    for (const screen of screens_of(this.connection.main_screen_group)) {
      const key = this.taken.get(screen);
      if (key) this.forms.delete(key);
    }
    if (this.may_store) this.write(this.text);
  }

  private form_of(screen: Screen, newest = newest_known(screen)): KeptForm | undefined {
    const record = screen.active_record;
    // A form that is being saved is read again when the save ends.
    void screen.processing;
    if (!record || !has_edits(screen)) return undefined;
    const list_of = (name: string, rows: readonly Record[]): KeptList => ({
      rows: rows
        .map(row => this.row_of(row, true))
        .filter(({ id, values }) => !id || Object.keys(values).length > 0),
      known: rows.map(({ id }) => id).filter(saved_somewhere),
      row_fields: (screen.get_field_by_name(name) as One2ManyField).row_fields.map(each => each.attributes),
    });
    const changed = Object.entries(record.get_changed_childs_records());
    const lists = changed.map(([name, rows]) => [name, list_of(name, rows)]);
    const is_sent = record.work.sent_at !== undefined;
    const may_exist = is_sent && !saved_somewhere(record.id);
    return {
      ...this.row_of(record, false),
      name: screen.name_of_edits,
      lists: Object.fromEntries(lists),
      is_sent,
      ...(may_exist && { newest }),
    };
  }
  private row_of(record: Record, is_row: boolean): KeptRow {
    const { before = {}, edits } = record.work;
    const is_stored = saved_somewhere(record.id);
    // The lists of the form are kept as `lists`. A row has the lists of its own form as plain values.
    const is_list = (name: string) => !is_row && record.get_field(name)?.type === 'one2many';
    // The server gives new defaults, such as the date of the day.
    const is_kept = (name: string) => (is_stored ? edits.is_typed(name) : !edits.is_default(name));
    const names =
      is_row && !is_stored
        ? Object.keys(record.get_all_values())
        : Object.keys(record._changed).filter(name => is_kept(name) && !is_list(name));
    const values: RecordValues = {};
    // Passwords are never stored.
    const shown = names.filter(name => !record.get_field(name)?.hide_value);
    for (const name of shown.flatMap(name => [name, `${name}.`])) {
      const value = own(record._values, name);
      if (value !== undefined && name !== 'id') values[name] = this.plain(value);
    }
    const known = shown
      .filter(name => Object.hasOwn(before, name))
      .map(name => [name, this.plain(own(before, name)) ?? null]);
    if (is_stored) return { id: record.id, values, before: Object.fromEntries(known) };
    return { id: 0, values, before: {}, filled: names.filter(name => !edits.is_typed(name)) };
  }
  /** A value as it can be stored. Files are stored apart, as they are large and never change. */
  private plain(value: unknown): unknown {
    if (!(value instanceof BinaryValue)) return value;
    const { data, ...file } = value.get_value();
    if (!data || !value.data_changed) return file;
    let known = this.file_keys.get(value);
    if (known?.data !== data) {
      known = { key: `${this.entry}_${++this.last_file}`, data };
      this.file_keys.set(value, known);
      this.files.set(known.key, data);
    }
    return { ...file, [file_key]: known!.key };
  }

  /**
   * Opens a form of an earlier run of the app, with its unsaved changes. `add` opens the screen with a search. Undefined
   * if there is none for this view.
   */
  reopen(view: ViewId, add: (search: SearchState) => Screen | false): Promise<void> | undefined {
    const key = this.key_of(view);
    const form = this.forms.get(key);
    const { db_handler, main_screen_group: group } = this.connection;
    const known = this.opening.get(key);
    if (known || !form || !group || group.getScreen(view)) return known;
    const opened = (async () => {
      // A record that was saved on this device may have got the server's id since.
      const id = db_handler?.pending.created.get(form.id) ?? form.id;
      const current_search = id ? [['id', '=', id]] : [];
      const screen = add({ current_search, action_params: [] } as SearchState);
      if (!screen) return;
      await when(() => screen.initialized || screen.load_failed);
      await Promise.resolve(screen.running_search).catch(() => {});
      // The questions about unsaved changes offer "Save" only if there is an action for it.
      await at_most(
        longest_wait,
        when(() => !!screen.default_save_action),
      );
      const record = screen.active_record;
      const lists = Object.keys(form.lists).flatMap(name => screen.get_field_by_name(name) ?? []);
      const shown = record
        ? await Promise.all(lists.filter(is_one2many).map(list => rows_of(list, record)))
        : [];
      // If something can't be read, the changes stay on the device until the next start.
      if (screen.load_failed || screen.data.load_failure || shown.includes(false)) return;
      this.taken.set(screen, key);
      if (record && (id ? record.id === id : !saved_somewhere(record.id))) await this.put_back(record, form);
      else this.tell_missed([form.name]);
    })().finally(() => runInAction(() => this.opening.delete(key)));
    runInAction(() => this.opening.set(key, opened));
    return opened;
  }

  private async put_back(record: Record, form: KeptForm) {
    const { screen } = record;
    const missed = await this.put_values(record, form);
    for (const [name, list] of Object.entries(form.lists)) {
      const field = screen.get_field_by_name(name);
      if (field && is_one2many(field)) missed.push(...(await this.put_rows(field, list, form.is_sent)));
    }
    if (form.newest !== undefined) {
      const { newest } = form;
      const search = [...search_for_sent(record, form.values), ['id', '>', newest]] as never;
      record.work.lost = { kind: 'creation', newest, search, rows_saved: () => {} };
    }
    this.tell_missed(missed);
  }
  private tell_missed(missed: readonly string[]) {
    if (!missed.length || is_session_over(this)) return;
    ask_person(
      this.connection,
      'This has changed on the server since, so what you had typed was left out:\n{values}',
      [['OK', 'primary']],
      { values: { values: missed.join('\n') } },
    );
  }
  /** Leaves out the values that the server has changed since, and returns them as texts. */
  private async put_values(record: Record, { values, before, filled = [] }: KeptRow): Promise<string[]> {
    const missed: string[] = [];
    const typed: RecordValues = {};
    const follows: RecordValues = {};
    for (const [name, value] of Object.entries(values)) {
      // The form can be used while it opens. What the user has typed there is newer.
      if (name.endsWith('.') || record.work.edits.is_typed(name)) continue;
      const shown = this.plain(record.get_value(name));
      // The defaults of a new record may still arrive, also for a field that the user had emptied.
      if (saved_somewhere(record.id) && is_same(shown, value)) continue;
      // The former file of a field is unknown, so a file is only put back into an empty field. And a list has not read
      // what only the form of its rows shows.
      const is_unchanged =
        shown === undefined ||
        (Object.hasOwn(before, name)
          ? is_same(shown, before[name])
          : !record.get_field(name)?.has_value(record));
      if (known_to_server(record.id) && !is_unchanged) {
        const related = values[`${name}.`];
        const text = is_object(related) ? related.rec_name : is_object(value) ? value.name : value;
        missed.push(`${record.get_field(name)?.description || name}: ${text ?? '-'}`);
        continue;
      }
      const given = filled.includes(name) ? follows : typed;
      const is_file = is_object(value) && file_key in value;
      const restored = is_file ? await this.file(record, name, value) : with_new_ids(value);
      if (is_file && !restored) continue;
      given[name] = restored;
      if (`${name}.` in values) given[`${name}.`] = values[`${name}.`];
    }
    const names = Object.keys(typed).filter(name => !name.endsWith('.'));
    if (names.length) record.set_values(typed);
    record.take_values(follows);
    // For a stored record, the server works out again what follows from the values. It must not replace any of them: the
    // user may have typed a price after choosing the product.
    if (names.length && saved_somewhere(record.id)) in_background(record.run_default_on_change(names, 0));
    return missed;
  }
  private async file(record: Record, name: string, { [file_key]: key, ...file }: RecordValues) {
    const db = await this.documents.open().catch(() => undefined);
    const { data } = db ? await read_document(db, String(key)).catch(() => ({ data: undefined })) : {};
    if (typeof data !== 'string') {
      const message = translated(this.connection.locale, 'The file could not be read');
      this.connection.notifications.addSnack({ message, level: 'error' });
      return undefined;
    }
    const field = record.get_field(name) as BinaryField;
    const holder = BinaryValue.of(field, record, { ...file, data, data_changed: true });
    this.file_keys.set(holder, { key: String(key), data });
    return holder;
  }
  private async put_rows(
    field: One2ManyField,
    { rows, known, row_fields }: KeptList,
    is_sent: boolean,
  ): Promise<string[]> {
    take_row_fields(field, row_fields);
    const missed: string[] = [];
    // The app may have ended during a save. Then the server has the new rows already.
    const is_new = ({ id }: Record) => is_sent && saved_somewhere(id) && !known.includes(id);
    const created = field.getRecords().filter(is_new);
    const was_created = ({ values }: KeptRow) => {
      const is_it = comparison(field.list_screen!, { values, is_stored: false });
      // The server may have rounded the numbers, or worked them out.
      const at = created.findIndex(row => is_it(row._values, Number.POSITIVE_INFINITY));
      return at >= 0 && created.splice(at, 1).length > 0;
    };
    for (const kept of rows) {
      const row = kept.id && field.getRecords().find(({ id }) => id === kept.id);
      if (row) missed.push(...(await this.put_values(row, kept)));
      else if (!kept.id && !was_created(kept)) {
        const added = field.addRecord({ values: {} });
        await this.put_values(added, kept);
      }
    }
    if (field.getRecords().some(has_changes)) field.list_screen?.data.setChanged(true);
    return missed;
  }
}

export const kept_forms = one_for_each_person((connection, person) => new KeptForms(connection, person));
