import { observable, reaction, runInAction, when } from 'mobx';
import { at_most } from '../expr/common/at-most';
import { read_json } from '../expr/common/json';
import { made_once } from '../expr/common/made-once';
import { new_uuid } from '../expr/common/uuid';
import type { One2ManyField } from '../fields/one2many/one2many';
import { wanted_id } from '../records/group/loading';
import { fill_new_record } from '../records/record/defaults';
import { is_one2many } from '../records/record/field-index';
import type { LostSave } from '../records/record/lost-save';
import type { RowsSaved } from '../records/record/sent-lists';
import { saved_somewhere } from '../records/record-ids';
import { is_same_record } from '../records/same-record';
import type { RecordId } from '../records/types';
import { step_of_form } from '../records/workflow/human-input';
import type { Connection } from '../session/connection/connection';
import { is_kept, screens_of, with_opened } from '../session/open-screens/in-sight';
import { is_object } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import { begin_in_session, company_in, is_session_over, one_for_each_person } from '../session/session-owner';
import { discards_in, has_edits, is_begun_elsewhere } from '../session/unsaved-work';
import {
  copy_of,
  type FormCopy,
  is_own_form,
  left_out,
  lists_alone,
  type Missed,
  type Place,
  place_of,
  put_into_values,
  put_record,
  put_rows,
  typed_texts,
} from './form-copy';
import { KeptFiles } from './kept-files';
import { ask_about_copy, tell_begun, tell_given_back } from './kept-notices';
import type { Screen } from './screen/screen';

/*
 * The device has a copy of each form with unsaved changes, and nothing else, because the system can end the app at any time.
 *
 * It is written a second after a change, when the user leaves the app, and right before a save is sent. After a restart,
 * `give_back` puts it back as soon as a form shows the place to which it belongs, by whatever way the user got there.
 */

/** In ms: what is typed is stored after this time, all at once, so that typing stays fast. */
const pause = 1000;
/** In ms: the longest time that a form is covered while its lists are read. */
const longest_read = 30_000;
/** In characters: phones can't read longer storage entries. */
const longest_entry = 500_000;

/** Copies as JSON, by their keys. */
type Copies = ReadonlyMap<string, string>;
/** A copy of an earlier run of the app. */
export interface Left extends FormCopy {
  key: string;
  text: string;
  /** The user has chosen to go on with it. */
  is_wanted?: boolean;
  /** A form has its record back, but not its lists yet. */
  is_half_back?: boolean;
}

/** For each form with unsaved changes: the key of its copy, and the company for which the changes were begun. */
const begun_forms = new WeakMap<Screen, { key: string; company: string }>();

/** The unsaved forms of one person on one server. */
export class KeptForms {
  /** The copies that wait until a form shows their place. */
  readonly left = observable.array<Left>([], { deep: false });
  /** The code of their view has failed. They stay on the device until the next start. */
  private readonly failed = new Set<Left>();
  /** The user is being told that the server has changed these values since. They stay on the device until that is read. */
  private readonly told = new Set<Left>();
  /** The forms that had unsaved changes when they were last looked at. */
  private forms: readonly Screen[] = [];
  /** Forms that get a copy back now. The device keeps that copy until all is there. */
  private readonly covered = observable.map<Screen, Left>(undefined, { deep: false });
  /** What the device should have. */
  private wanted: Copies = new Map();
  /** What the device had when it was last written. Another tab of a browser has copies of its own beside these. */
  private written: Copies = new Map();
  private writes: Promise<unknown> = Promise.resolve();
  private loaded?: Promise<void>;
  private readonly entry: string;
  private readonly files: KeptFiles;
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
    const stops = [
      reaction(
        () => this.copies(),
        copies => this.write(copies),
        { delay: pause },
      ),
      reaction(
        () => (this.left.length ? this.open_forms.filter(screen => this.copy_for(screen)) : []),
        forms => {
          for (const screen of forms) in_background(this.give_back(screen));
        },
        { fireImmediately: true },
      ),
    ];
    this.stop_watching = () => {
      for (const stop of stops) stop();
    };
  }
  private async load() {
    this.written = await this.read();
    this.files.note_stored(this.written.values());
    runInAction(() => {
      for (const [key, text] of this.written) this.leave(text, key);
    });
    this.wanted = this.copies();
    in_background(tell_begun(this));
  }
  private async read(): Promise<Map<string, string>> {
    const stored = read_json(await this.connection.storage.getItem(this.entry));
    return new Map(is_object(stored) ? (Object.entries(stored) as [string, string][]) : []);
  }
  private leave(text: string, key = new_uuid()): Left {
    const copy: FormCopy = JSON.parse(text);
    const left = { ...copy, step: copy.step ?? step_of_form(copy.view), key, text };
    this.left.push(left);
    return left;
  }

  get company(): string {
    return company_in(this.connection);
  }
  /** In the main screens, and in all that is open there. */
  private get open_forms(): Screen[] {
    return screens_of(this.connection.main_screen_group).flatMap(with_opened).filter(is_own_form);
  }

  // Written

  /** What the device should have now. */
  private copies(): Copies {
    if (is_session_over(this)) return this.wanted;
    const copies = new Map(this.left.map(({ key, text }) => [key, text]));
    const open = new Set(this.open_forms);
    // Interrupted forms of another company are kept, but not open.
    this.forms = [...new Set([...this.forms, ...open])].filter(screen => {
      const { key, company } = made_once(begun_forms, screen, () => ({
        key: new_uuid(),
        company: this.company,
      }));
      const former = is_kept(screen) ? this.wanted.get(key) : undefined;
      const text = open.has(screen) ? this.text_of(screen, company, former) : former;
      if (text) copies.set(key, text);
      else begun_forms.delete(screen);
      return !!text;
    });
    return copies;
  }
  private text_of(screen: Screen, company = this.company, former?: string): string | undefined {
    if (this.covered.has(screen)) return former;
    try {
      const copy = copy_of(screen, company);
      return copy && this.files.pack(copy);
    } catch (error) {
      // The code of a view has failed. Other forms are kept all the same, and saves go on.
      console.warn('A form could not be kept on the device', String(error));
      return former;
    }
  }
  /** Stores the latest state at once, because the app may be about to end. */
  store() {
    this.write(this.copies());
  }
  private write(copies: Copies) {
    this.wanted = copies;
    if (!this.loaded) return;
    this.writes = Promise.all([this.loaded, this.writes])
      .then(() => this.update())
      .catch(error => console.warn('Unsaved changes could not be kept on the device', String(error)));
  }
  private async update() {
    const { wanted, written } = this;
    const changed = [...new Set([...written.keys(), ...wanted.keys()])].filter(
      key => wanted.get(key) !== written.get(key),
    );
    if (!changed.length) return;
    const stored = await this.read();
    for (const key of changed) {
      const text = wanted.get(key);
      stored.delete(key);
      if (text) stored.set(key, text);
    }
    const text = JSON.stringify(Object.fromEntries(within_limit(stored)));
    const { storage } = this.connection;
    await (stored.size ? storage.setItem(this.entry, text) : storage.removeItem(this.entry));
    this.written = wanted;
    await this.files.store(() => [...stored.values(), ...this.wanted.values()]);
  }

  /** Called when the user signs out, after they have saved or discarded what is open. */
  forget_open() {
    const copies = new Map(this.copies());
    const open = new Set(this.open_forms);
    for (const screen of this.forms.filter(each => open.has(each))) {
      const { key } = begun_forms.get(screen)!;
      if (is_begun_elsewhere(screen.root_screen)) this.leave(copies.get(key)!, key);
      else copies.delete(key);
    }
    this.forms = this.forms.filter(each => !open.has(each));
    this.write(copies);
  }
  /** Called when the user discards what a form shows, because lists that could not be read may have more of it. */
  discard(screen: Screen) {
    const more = this.left.filter(
      copy =>
        (copy.is_half_back && this.covered.get(screen) === copy) ||
        ((copy.lists_alone || copy.left_out) && this.is_of(copy, screen)),
    );
    for (const copy of more) this.drop(copy);
  }
  /** Keeps what was typed into the form of a workflow step, which makes way and will ask again. */
  put_aside(screen: Screen) {
    const text = this.text_of(screen);
    if (text) this.leave(text);
  }
  drop(copy: Left) {
    this.left.remove(copy);
    this.store();
  }
  /** False if another tab of the browser has saved or discarded the form. */
  private async is_left(copy: Left): Promise<boolean> {
    await this.writes;
    const stored = await this.read().catch(() => undefined);
    if (stored && !stored.has(copy.key) && this.written.has(copy.key)) this.left.remove(copy);
    return this.left.includes(copy);
  }

  // Given back

  /** Whether this form shows the place of the copy. */
  private is_of(copy: Left, screen: Screen): boolean {
    const id = id_in(screen);
    // A record that was saved on this device may have got the server's id since.
    const created = this.connection.db_handler?.pending.created;
    const latest = (id: RecordId) => created?.get(id) ?? id;
    if (id === undefined || latest(copy.id) !== latest(id) || copy.company !== this.company) return false;
    const { around, view } = place_of(screen, id);
    const text = (records: Place['around']) => String(records?.map(([model, id]) => [model, latest(id)]));
    // Older versions knew a step by its token, and not the record around a dialog.
    if (copy.view !== view && copy.view !== screen.view.custom_id) return false;
    return !!id || !copy.around || text(copy.around) === text(around);
  }
  /** Whether this form shows the place of the copy, and can take it now. */
  private belongs(copy: Left, screen: Screen): boolean {
    if (!this.is_of(copy, screen)) return false;
    if (copy.lists_alone) return Object.keys(copy.lists).every(name => is_free(list_in(screen, name)));
    // A begun record never takes the place of another one.
    return !!copy.id || !!copy.step || !has_edits(screen);
  }
  private copy_for(screen: Screen): Left | undefined {
    // The next user of the device has the same connection.
    if (this.covered.has(screen) || is_session_over(this)) return undefined;
    try {
      const taken = new Set([...this.failed, ...this.told, ...this.covered.values()]);
      return this.left.find(copy => !taken.has(copy) && this.belongs(copy, screen));
    } catch {
      // The code of a view has failed.
      return undefined;
    }
  }
  private async give_back(screen: Screen) {
    const copy = this.copy_for(screen);
    if (!copy) return;
    // What this form showed before may have been saved or discarded a moment ago.
    this.store();
    // The user must not type before all is there.
    this.covered.set(screen, copy);
    screen.set_processing(true);
    try {
      await this.put_back(copy, screen);
    } catch (error) {
      this.failed.add(copy);
      throw error;
    } finally {
      copy.is_half_back = false;
      screen.set_processing(false);
      this.covered.delete(screen);
      this.store();
    }
  }
  private async put_back(copy: Left, screen: Screen) {
    for (const work of [screen.running_setup, screen.running_search]) await ended(work);
    await when(() => !screen.data.loading);
    if (!(await this.is_left(copy))) return;
    const { copy: read, lost } = await this.files.unpack<FormCopy>(copy.text);
    // Records made offline have got the server's ids since.
    const form = (this.connection.db_handler?.with_server_ids({ ...read }) ?? read) as FormCopy;
    if (!is_kept(screen) || is_session_over(this) || !this.belongs(copy, screen)) return;
    const { active_record: blank } = screen;
    if (!blank) {
      // A colleague has deleted the record.
      const texts = [form.name, ...typed_texts(form, screen)];
      return in_background(this.tell(form, [{ texts, kept: form }], lost, copy));
    }

    const discards = discards_in(screen);
    const { record, missed } = put_record(screen, form);
    copy.is_half_back = true;
    const is_asked = !form.id && !form.step && !screen.context.board_tile && !copy.is_wanted;
    if (is_asked) in_background(ask_about_copy(screen, blank));
    const is_shown = () => is_kept(screen) && is_same_record(screen.active_record, record);
    const lists = Object.keys(form.lists).flatMap(name => list_in(screen, name) ?? []);
    for (const field of lists) field.initialize(record);
    const are_there = when(() => !is_shown() || lists.every(list => is_read(list) || cannot_be_read(list)));
    await at_most(longest_read, are_there);
    await Promise.all(lists.map(({ list_screen }) => ended(list_screen?.running_setup)));
    if (discards_in(screen) !== discards) return this.drop(copy);
    if (!is_shown()) return;

    const unread = lists.filter(list => !is_read(list)).map(({ name }) => name);
    runInAction(() => {
      const rows = lists.filter(is_read).map(list => ({ list, ...put_rows(list, form.lists[list.name]!) }));
      const in_lists = new Map(rows.map(({ list, missed }) => [list.name, missed]));
      const all_missed = [...missed, ...rows.flatMap(each => each.missed)];
      const rows_saved: RowsSaved = is_stored => {
        for (const each of rows) each.rows_saved(is_stored);
      };
      if (form.lost) record.work.lost = { ...form.lost, rows_saved } as LostSave;
      // From now on, the form is kept like any other.
      this.left.remove(copy);
      if (!form.id) put_into_values(record, form, unread);
      // The changes of lists that can't be read now follow later.
      else if (unread.length) this.leave(this.files.pack(lists_alone(form, unread)));
      const rest =
        form.id && all_missed.length
          ? this.leave(this.files.pack(left_out(form, missed, in_lists)))
          : undefined;
      in_background(this.tell(form, all_missed, lost, rest));
    });
    if (form.lacks_defaults) void fill_new_record(record);
    record.ask_again();
  }
  /** If the app or the session ends before the user has read what was left out, they are told again. */
  private async tell(form: FormCopy, missed: Missed[], lost: string[], copy?: Left) {
    if (copy) this.told.add(copy);
    if (!is_session_over(this)) await tell_given_back(this.connection, form, missed, lost);
    if (!copy) return;
    this.told.delete(copy);
    if (!is_session_over(this)) this.drop(copy);
  }
}

/** The record that the form shows, or that it should show but that is gone. 0 for a new record. */
function id_in({ active_record: record, current_search, data }: Screen): RecordId | undefined {
  if (record) return saved_somewhere(record.id) ? record.id : 0;
  return data.load_failure === 'gone' ? wanted_id(current_search) : undefined;
}

function list_in(screen: Screen, name: string): One2ManyField | undefined {
  const field = screen.get_field_by_name(name);
  return field && is_one2many(field) ? field : undefined;
}
function is_read(field: One2ManyField | undefined): boolean {
  const list = field?.list_screen;
  if (!list || !list.initialized || list.data.loading || list.data.load_failure) return false;
  return !list.initialize_data || list.data.loads.has_answer;
}
/** Closing the form of a row restores the list as it was before. */
const is_free = (field: One2ManyField | undefined): boolean =>
  is_read(field) && field!.open_screens.length === 1;
const cannot_be_read = ({ list_screen: list }: One2ManyField): boolean =>
  !!list && (!!list.load_failed || !!list.data.load_failure);

const ended = (work: Promise<unknown> | undefined) => Promise.resolve(work).catch(() => {});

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

export const kept_forms = one_for_each_person((connection, person) => new KeptForms(connection, person));
