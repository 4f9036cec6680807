import { reaction, runInAction, when } from 'mobx';
import { at_most } from '../expr/common/at-most';
import { read_json } from '../expr/common/json';
import { new_uuid } from '../expr/common/uuid';
import type { One2ManyField } from '../fields/one2many/one2many';
import { take_row_fields } from '../fields/one2many/row-fields';
import type { FieldDefinition } from '../fields/types';
import { wanted_id } from '../records/group/loading';
import { fill_new_record } from '../records/record/defaults';
import { has_changes, last_moment } from '../records/record/edits';
import { is_one2many } from '../records/record/field-index';
import { type KeptRecord, keep_record, live_row, take_kept, without_changed } from '../records/record/kept';
import { comparison, newest_known, search_for_sent } from '../records/record/lost-creation';
import type { Record } from '../records/record/record';
import { is_at_work } from '../records/record/runs';
import { names_to_save } from '../records/record/values';
import { saved_somewhere } from '../records/record-ids';
import { is_searched } from '../records/single-record';
import type { RecordId, RecordValues } from '../records/types';
import type { Connection } from '../session/connection/connection';
import { translated } from '../session/language/translated';
import { ask_person } from '../session/notices/questions';
import { screens_of } from '../session/open-screens/in-sight';
import { is_object } from '../session/requests/answers';
import { begin_in_session, is_session_over, one_for_each_person } from '../session/session-owner';
import { has_edits } from '../session/unsaved-work';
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

interface KeptList {
  /** The changed rows and the new ones. */
  rows: KeptRecord[];
  /** The ids of all rows that the server had. */
  known: RecordId[];
  /** The fields that only the form of a row has, not the list. */
  row_fields: FieldDefinition[];
}
interface KeptForm extends KeptRecord {
  company: string;
  view: string;
  /** Such as "Sale: S-0001". */
  name: string;
  /** The changed lists. A new record has the rows among its values. */
  lists: { [field_name: string]: KeptList };
  /** Whether a save was begun, which may have stored new rows. */
  is_sent: boolean;
  /** For a new record that was sent: the latest edit that the server may have. */
  sent_at?: number;
  /** For a new record: the highest id that the app knew when the user began it. */
  newest: number;
  lacks_defaults: boolean;
}

/** Stands for a chosen file, whose content is stored apart. */
const file_key = '_kept_file';
const file_keys = new RegExp(`"${file_key}":"([^"]+)"`, 'g');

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
  /** Each form as JSON. Another tab of a browser has forms of its own, and may have saved some of these since. */
  private readonly forms = new Map<string, string>();
  /** Which of the forms each screen shows. */
  private readonly shown = new WeakMap<Screen, string>();
  /** The forms that have changed since they were stored. */
  private readonly changed = new Set<string>();
  private changes = 0;
  private readonly opening = new Map<string, Promise<void>>();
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
    this.entry = connection.storageKey(`brimora_begun_forms_${person}`);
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
      for (const [, file] of text.matchAll(file_keys)) this.files.note_stored(file!);
    }
    const names = this.all().flatMap(([, { company, name }]) => (company === this.company ? name : []));
    if (!names.length || is_session_over(this)) return;
    const { locale, notifications } = this.connection;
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
    const group = this.connection.main_screen_group;
    if (!is_session_over(this)) for (const screen of screens_of(group)) this.note(screen);
    return this.changes;
  }
  private note(screen: Screen) {
    if (screen.type !== 'form' || screen.data_origin === 'none') return;
    const known = this.shown.get(screen);
    const form = this.form_of(screen, known);
    if (form) {
      const key = known ?? new_uuid();
      this.shown.set(screen, key);
      this.put(key, JSON.stringify(form));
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
        const texts = [...stored.values(), ...this.forms.values()];
        await this.files.store(file => texts.some(each => each.includes(file)));
      } catch (error) {
        for (const key of changed) this.changed.add(key);
        console.warn('Unsaved changes could not be kept on the device', String(error));
      }
    });
  }
  /** Called when the user signs out, after they have saved or discarded what is open. */
  forget_open() {
    for (const screen of screens_of(this.connection.main_screen_group)) {
      const key = this.shown.get(screen);
      if (key) this.put(key);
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
  waiting(view: ViewDefinition, state: SearchState): { key: string; name: string; is_stored: boolean }[] {
    const { db_handler, main_screen_group: group } = this.connection;
    const open = new Set(screens_of(group).map(screen => this.shown.get(screen)));
    // A record that was saved on this device may have got the server's id since.
    const latest = (id: RecordId) => db_handler?.pending.created.get(id) ?? id;
    const id = wanted_id(state.current_search) ?? 0;
    if (!id && is_searched(state)) return [];
    return this.all().flatMap(([key, form]) => {
      const leads_there = view.singleton || latest(form.id) === latest(id);
      const is_here = form.view === String(view.id) && form.company === this.company;
      const is_waiting = leads_there && is_here && !open.has(key);
      return is_waiting ? { key, name: form.name, is_stored: !!form.id } : [];
    });
  }
  /** Forgets what another tab of the browser has saved or discarded. */
  async refresh() {
    await this.writes;
    const stored = await this.read().catch(() => undefined);
    for (const key of [...this.forms.keys()])
      if (stored && !stored.has(key) && !this.changed.has(key)) this.forms.delete(key);
  }

  private form_of(screen: Screen, key: string | undefined): KeptForm | undefined {
    const record = screen.active_record;
    // Read this in any case: when the save ends, the form is noted again.
    const is_saving = !!record && is_at_work(record);
    if (!record || !has_edits(screen)) return undefined;
    const keep_file = ({ data, ...file }: RecordValues) => ({
      ...file,
      [file_key]: this.files.key_of(String(data)),
    });
    const changed = Object.entries(record.get_changed_childs_records());
    const is_stored = saved_somewhere(record.id);
    const list_of = (name: string, rows: readonly Record[]): KeptList => ({
      row_fields: (screen.get_field_by_name(name) as One2ManyField).row_fields.map(each => each.attributes),
      rows: (is_stored ? rows : [])
        .filter(row => !saved_somewhere(row.id) || has_changes(row))
        .map(row => keep_record(row, keep_file)),
      known: rows.map(({ id }) => id).filter(saved_somewhere),
    });
    const lists = changed.map(([name, rows]) => [name, list_of(name, rows)]);
    const former = key && this.forms.get(key);
    return {
      ...keep_record(
        record,
        keep_file,
        changed.map(([name]) => name),
      ),
      company: this.company,
      view: String(screen.id),
      name: screen.name_of_edits,
      lists: Object.fromEntries(lists),
      is_sent: is_saving || record.work.sent_at !== undefined || !!record.work.lost,
      sent_at: is_stored ? undefined : record.work.sent_at,
      newest: former ? JSON.parse(former).newest : is_stored ? 0 : newest_known(screen),
      lacks_defaults: record.awaits_defaults || !!record.work.lacks_defaults,
    };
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
    const { form, lost } = await this.with_files(text);
    const id = this.connection.db_handler?.pending.created.get(form.id) ?? form.id;
    const current_search = id ? [['id', '=', id]] : [];
    const screen = add({ current_search, action_params: [] } as SearchState);
    if (!screen) return;
    await when(() => screen.initialized || screen.load_failed);
    await Promise.resolve(screen.running_search).catch(() => {});
    if (screen.load_failed) return;
    if (id) {
      const missed = await this.put_back(screen, id, form);
      if (!missed) return;
      this.tell(
        'This has changed on the server since, so what you had typed was left out:\n{values}',
        missed,
      );
    } else await this.begin_again(screen, form);
    this.shown.set(screen, key);
    this.tell('The device had no room for these files. Choose them again:\n{values}', lost);
  }
  private tell(message: string, lines: readonly string[]) {
    if (!lines.length || is_session_over(this)) return;
    ask_person(this.connection, message, [['OK', 'primary']], { values: { values: lines.join('\n') } });
  }
  /** Reads the form with its files. Also returns the names of those that the device doesn't have. */
  private async with_files(text: string): Promise<{ form: KeptForm; lost: string[] }> {
    const keys = [...text.matchAll(file_keys)].map(([, key]) => key!);
    const contents = new Map(
      await Promise.all(keys.map(async key => [key, await this.files.read(key)] as const)),
    );
    const lost: string[] = [];
    const form = JSON.parse(text, (_name, value) => {
      if (!is_object(value) || !(file_key in value)) return value;
      const { [file_key]: key, ...file } = value;
      const data = contents.get(String(key));
      if (data) return { ...file, data };
      lost.push(String(file.name));
      return undefined;
    });
    return { form, lost };
  }

  private async begin_again(screen: Screen, form: KeptForm) {
    const { active_record: blank, data } = screen;
    const record = runInAction(() => {
      data.clearRecords();
      const added = data.addRecord({ values: { ...form.values } });
      const begin = last_moment();
      take_kept(added, form);
      if (form.sent_at !== undefined) added.work.sent_at = Math.min(begin + form.sent_at, last_moment());
      screen.set_active_record(added);
      // What the user has typed since is newer.
      if (blank) added.adopt_edits(blank, blank.work.edits.typed);
      return added;
    });
    if (form.lacks_defaults) {
      record.work.lacks_defaults = true;
      void fill_new_record(record);
    }
    for (const [name, { row_fields }] of Object.entries(form.lists)) {
      const field = row_fields.length && screen.get_field_by_name(name);
      if (field && is_one2many(field) && (await rows_of(field, record))) take_row_fields(field, row_fields);
    }
    if (!form.is_sent) return;
    const later = record.changed_since_sent();
    const names = names_to_save(record).filter(name => !later.includes(name));
    const sent = Object.fromEntries(names.map(name => [name, form.values[name]]));
    const search = [...search_for_sent(record, sent), ['id', '>', form.newest]] as never;
    // The save that has created the record has also stored its rows.
    const rows_saved = (are_stored?: boolean) => {
      if (!are_stored) return;
      for (const field of data.o2m_fields) field.release();
      for (const { name } of screen.fields.filter(is_one2many)) record.discard_field_edit(name, undefined);
    };
    record.work.lost = { kind: 'creation', newest: form.newest, search, rows_saved };
  }

  /** Returns what the server has changed since. Undefined if something can't be read: then the form stays on the device. */
  private async put_back(screen: Screen, id: RecordId, form: KeptForm): Promise<string[] | undefined> {
    if (screen.data.load_failure === 'gone') return [form.name];
    const record = screen.active_record;
    if (screen.data.load_failure || !record || record.id !== id) return undefined;
    const lists = Object.entries(form.lists).flatMap(([name, list]) => {
      const field = screen.get_field_by_name(name);
      return field && is_one2many(field) ? [{ field, list }] : [];
    });
    const are_read = await Promise.all(lists.map(({ field }) => rows_of(field, record)));
    if (are_read.includes(false)) return undefined;
    return runInAction(() => [
      ...put_values(record, form),
      ...lists.flatMap(({ field, list }) => put_rows(field, list, form.is_sent)),
    ]);
  }
}

/** Leaves out the oldest forms if there are too many. */
function within_limit(forms: ReadonlyMap<string, string>): [string, string][] {
  let left = longest_entry;
  const kept = [...forms].reverse().filter(([, text]) => {
    left -= JSON.stringify(text).length;
    return left > 0;
  });
  return kept.reverse();
}

/** Returns the values that were left out, because the server has changed them since. */
function put_values(record: Record, given: KeptRecord): string[] {
  const { kept, missed } = without_changed(record, given);
  take_kept(record, kept);
  return missed.map(name => {
    const { [name]: value, [`${name}.`]: related } = given.values;
    const text = is_object(related) ? related.rec_name : is_object(value) ? value.name : value;
    return `${record.get_field(name)?.description || name}: ${text ?? '-'}`;
  });
}

function put_rows(field: One2ManyField, { rows, known, row_fields }: KeptList, is_sent: boolean): string[] {
  take_row_fields(field, row_fields);
  // The app may have ended during a save. Then the server has the new rows already.
  const is_new = ({ id }: Record) => is_sent && saved_somewhere(id) && !known.includes(id);
  const created = field.getRecords().filter(is_new);
  const was_created = ({ values }: KeptRecord) => {
    const is_it = comparison(field.list_screen!, { values, is_stored: false });
    // The server may have rounded the numbers, or worked them out.
    const at = created.findIndex(row => is_it(row._values, Number.POSITIVE_INFINITY));
    return at >= 0 && created.splice(at, 1).length > 0;
  };
  const missed = rows.flatMap(kept => {
    const row = kept.id && field.getRecords().find(({ id }) => id === kept.id);
    if (row) return put_values(row, kept);
    if (!kept.id && !was_created(kept)) take_kept(field.addRecord({ values: live_row(kept) }), kept);
    return [];
  });
  if (field.getRecords().some(has_changes)) field.list_screen?.data.setChanged(true);
  return missed;
}

export const kept_forms = one_for_each_person((connection, person) => new KeptForms(connection, person));
