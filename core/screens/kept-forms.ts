import { observable, reaction, runInAction, when } from 'mobx';
import { at_most } from '../expr/common/at-most';
import { read_json } from '../expr/common/json';
import { made_once } from '../expr/common/made-once';
import { new_uuid } from '../expr/common/uuid';
import type { One2ManyField } from '../fields/one2many/one2many';
import { wanted_id } from '../records/group/loading';
import { is_pressed, note_coming } from '../records/record/before-save';
import { is_one2many } from '../records/record/field-index';
import type { Record } from '../records/record/record';
import { is_at_work } from '../records/record/runs';
import { saved_somewhere } from '../records/record-ids';
import { is_same_record } from '../records/same-record';
import type { RecordId } from '../records/types';
import { step_of_form } from '../records/workflow/asked-step';
import type { Connection } from '../session/connection/connection';
import { is_kept, screens_of, with_opened } from '../session/open-screens/in-sight';
import { is_object } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import { begin_in_session, company_in, is_session_over, one_for_each_person } from '../session/session-owner';
import { has_edits, is_begun_elsewhere } from '../session/unsaved-work';
import {
  as_texts,
  copy_of,
  type FormCopy,
  has_same_links,
  is_new,
  is_own_form,
  lists_alone,
  type Place,
  place_of,
  put_back,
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
const longest_wait = 30_000;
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
  /** Has only lists that could not be read when the rest was put back. */
  has_late_lists?: boolean;
  /** The user knows that this step has ended. Its copy isn't stored, or the next start of the app would say so again. */
  is_over?: boolean;
}

/** For each form with unsaved changes: the key of its copy, and the company for which the changes were begun. */
const begun_forms = new WeakMap<Screen, { key: string; company: string }>();

/** The unsaved forms of one person on one server. */
export class KeptForms {
  /** The copies that wait until a form shows their place. */
  readonly left = observable.array<Left>([], { deep: false });
  /** Blank records that the user has asked for. No copy takes their place. */
  readonly wanted_blanks = new WeakSet<Record>();
  /** The forms that had unsaved changes when they were last looked at. */
  private forms: readonly Screen[] = [];
  /** Forms that get a copy back now. If that fails, the copy stays on the device until the next start. */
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
    const copies = new Map(this.left.flatMap(({ is_over, key, text }) => (is_over ? [] : [[key, text]])));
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
  /** Called when the user discards the changes of this form, also those of lists that could not be read yet. */
  forget_late_lists(screen: Screen) {
    for (const copy of this.left.filter(each => each.has_late_lists && this.is_of(each, screen)))
      this.left.remove(copy);
  }
  /** Keeps what was typed into a form that makes way: a workflow step will ask again, a new record is offered by "New". */
  put_aside(screen: Screen, is_over = false) {
    const text = this.text_of(screen);
    if (text) this.leave(text).is_over = is_over;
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
    const { around, states, view } = place_of(screen);
    if (copy.view !== view || (copy.states && states && copy.states !== states)) return false;
    if (copy.step && screen.active_record && !has_same_links(copy, screen.active_record)) return false;
    const text = (records: Place['around']) => String(records?.map(([model, id]) => [model, latest(id)]));
    // Older versions did not know the record around a dialog.
    return !!id || !copy.around || text(copy.around) === text(around);
  }
  /** Whether this form shows the place of the copy, and can take it now. */
  private belongs(copy: Left, screen: Screen): boolean {
    const { active_record: record } = screen;
    // The answer to a sent action or reload would take the place of what is put back.
    const is_sent = !!record && is_at_work(record) && !is_pressed(record);
    if (!this.is_of(copy, screen) || screen.data.loading || is_sent) return false;
    if (copy.has_late_lists) return lists_in(copy, screen).every(can_take);
    // A begun record never takes the place of another one.
    return !is_new(copy) || (!has_edits(screen) && !(record && this.wanted_blanks.has(record)));
  }
  private copy_for(screen: Screen): Left | undefined {
    // The next user of the device has the same connection.
    if (this.covered.has(screen) || is_session_over(this)) return undefined;
    const taken = new Set(this.covered.values());
    const fitting = this.left.filter(copy => !taken.has(copy) && this.belongs(copy, screen));
    return fitting.find(copy => copy.is_wanted) ?? fitting[0];
  }
  private async give_back(screen: Screen) {
    const copy = this.copy_for(screen);
    if (!copy) return;
    // The user must not type before all is there.
    this.covered.set(screen, copy);
    screen.set_processing(true);
    const work = this.put_back(copy, screen);
    // "Save" and other buttons are not covered. They wait, because the user means their changes, too.
    if (screen.active_record && !is_new(copy)) note_coming(screen.active_record, 'late', ended(work));
    await work.finally(() => screen.set_processing(false));
    this.covered.delete(screen);
  }
  /**
   * The form gets all at once, when its record and its lists have been read. Until then, the copy stays as it is. The rows
   * of lists that can't be read now follow when they can.
   */
  private async put_back(copy: Left, screen: Screen) {
    await settled(screen);
    const { active_record: shown } = screen;
    const lists = lists_in(copy, screen);
    if (shown) for (const list of lists) list.initialize(shown);
    const is_shown = () => is_kept(screen) && is_same_record(screen.active_record, shown);
    const reading = async () => {
      // If the record is gone, its lists are never read.
      await when(() => !shown || !is_shown() || lists.every(({ list_screen }) => list_screen));
      for (const { list_screen: list } of lists) if (list) await settled(list);
    };
    await at_most(longest_wait, reading());
    const { copy: read, lost } = await this.files.unpack<FormCopy>(copy.text);
    // Records made offline have got the server's ids since.
    const form = (this.connection.db_handler?.with_server_ids({ ...read }) ?? read) as FormCopy;
    if (!(await this.is_left(copy)) || is_session_over(this)) return;
    if (!is_shown() || !this.belongs(copy, screen)) return;
    const { active_record: former } = screen;
    const late = former && !is_new(copy) ? lists.filter(list => !can_take(list)) : [];
    runInAction(() => {
      // A colleague may have deleted the record.
      const missed = former
        ? put_back(screen, form, former, lists.filter(can_take))
        : [{ texts: [form.name, ...as_texts(screen, form)] }];
      // From now on, the form is kept like any other.
      this.left.remove(copy);
      if (late.length) this.leave(this.files.pack(lists_alone(form, late))).has_late_lists = true;
      tell_given_back(this.connection, !!form.id && !late.length, missed, lost);
    });
    if (former && is_new(copy) && !screen.context.board_tile && !copy.is_wanted)
      in_background(ask_about_copy(this, screen, former));
  }
}

/** The record that the form shows, or that it should show but that is gone. 0 for a new record. */
function id_in({ active_record: record, current_search, data }: Screen): RecordId | undefined {
  if (record) return saved_somewhere(record.id) ? record.id : 0;
  return data.load_failure === 'gone' ? wanted_id(current_search) : undefined;
}

/** The lists that take rows of the copy. If the record names the view of a list, a new record needs a list of its own. */
const lists_in = (copy: FormCopy, screen: Screen): One2ManyField[] =>
  Object.keys(copy.lists).flatMap(name => {
    const field = screen.get_field_by_name(name);
    return field && is_one2many(field) && !(is_new(copy) && field.display_view_expr) ? field : [];
  });
/** Whether the list has been read. Closing the form of a row restores the list as it was before. */
const can_take = ({ list_screen: list, open_screens }: One2ManyField): boolean =>
  !!list?.initialized &&
  !list.load_failed &&
  !list.data.loading &&
  !list.data.load_failure &&
  open_screens.length === 1;

const ended = (work: Promise<unknown> | undefined) => Promise.resolve(work).catch(() => {});
/** Ends when the screen has its fields and records, or has failed to read them. */
async function settled(screen: Screen) {
  for (const work of [screen.running_setup, screen.running_search]) await ended(work);
  await when(() => !screen.data.loading);
}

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
