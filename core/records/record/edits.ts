import { own } from '../by-name';
import { saved_somewhere } from '../record-ids';
import type { ChangeMap, RecordValues } from '../types';
import type { Record } from './record';
import { shown_lists } from './values';

/*
 * How typed text survives answers that arrive late.
 *
 * One clock numbers all edits, and each record remembers the edit that each of its values comes from (`EditLog`). An
 * answer must not replace a value that comes from a later edit than its question. For example, the user chooses a
 * product (edit 5), and types a price (edit 6) before the server has answered with the product's price. The answer
 * belongs to edit 5, so the typed price stays.
 *
 * 1. Reactions to an edit, by a script or by the server, keep to this rule by `without_later`.
 * 2. Saves. The server knows what was typed until the request was sent (`sent_at`). Later edits stay unsaved, and move
 *    to the record that replaces the saved one (`replacing.ts`). Edits that the user discards during the save count as
 *    sent, so the answer doesn't bring them back.
 * 3. Loads. A load that the app starts by itself keeps all unsaved changes. A search or a "Discard" of the user drops
 *    those made before it began, and keeps later ones (`take_row` in `reload.ts`, `FullLoad` in `group/loading.ts`).
 *    Rows that keep a change stay in the list even if the search doesn't find them.
 * 4. Forms of list rows. What is typed there is copied into the row before the record is saved (`stash` in
 *    `fields/one2many/members.ts`). A save that was pressed before the form was opened leaves it out
 *    (`opened_after_press` in `before-save.ts`).
 * 5. Screens that are set up again take over the edited records (`screens/screen/carried-edits.ts`).
 */

/** Looks at the record's own values only. For the rows of its lists, see `has_changed_rows`. */
export function has_changes(record: Record): boolean {
  return Object.keys(record._changed).length > 0;
}

/** The changed fields whose values come from an edit after `moment`. */
export const changes_since = ({ _changed, work: { edits } }: Record, moment: number): string[] =>
  Object.keys(_changed).filter(name => edits.edit_of(name) > moment);

/** The latest edit behind a changed value of the record. If it only has defaults, a moment before all edits. */
export const last_edit = ({ _changed, work: { edits } }: Record): number =>
  Math.max(1, ...Object.keys(_changed).map(name => edits.edit_of(name)));

/** Also writes open row forms into their lists, so that what was typed there counts. */
export function has_changed_rows(record: Record): boolean {
  if (Object.keys(record.get_changed_childs_records()).length) return true;
  // A save that is waiting leaves out forms that were opened since, but they hold changes all the same.
  return shown_lists(record).some(field => field.has_open_edits);
}

/** False while a record holds only what the server has filled in, in its own values and in new rows of its lists. */
export function is_typed_in(record: Record): boolean {
  if (record.work.edits.position) return true;
  const changed = Object.values(record.get_changed_childs_records());
  const is_typed = saved_somewhere(record.id)
    ? changed.length > 0
    : changed.flat().some(row => row.work.edits.position > 0);
  return is_typed || shown_lists(record).some(field => field.has_open_edits);
}

export const is_record_dirty = (record: Record): boolean => has_changes(record) || has_changed_rows(record);

/**
 * True for a read-only record without changes, such as a delivered order: the server refuses even an empty save. Other
 * records are saved before an action even without changes, because the answer brings what colleagues have changed.
 */
export const is_closed = (record: Record): boolean =>
  record._readonly && saved_somewhere(record.id) && !is_record_dirty(record);

/** The field's own name: a record keeps the related object of `party` under "party.". */
export const field_of = (name: string) => (name.endsWith('.') ? name.slice(0, -1) : name);

/**
 * One clock for all records: it tells whether a row, its form or its parent was edited first. It begins with the time of day,
 * so that the edits of an earlier run of the app come first.
 */
let clock = Date.now();
export const last_moment = () => clock;
/** A moment after all edits so far, and before all later ones. */
export const next_moment = () => ++clock;

/**
 * For each value, the edit behind it and when it was written. For those that the server has filled in, also the fields
 * that it was asked about.
 */
export type EditHistory = [name: string, edit: number, written: number, asked?: readonly string[]][];

/** The edit behind each value of a record: the typing itself, or the one that a script or the server reacted to. */
export class EditLog {
  /** The moment of the latest change. 0 if the user has not changed the record. */
  position = 0;
  /** When each value was last written. */
  private readonly written = new Map<string, number>();
  private readonly edits = new Map<string, number>();
  /** Fields that the server filled in, each with the fields that it was asked about. */
  private readonly filled = new Map<string, readonly string[]>();
  /**
   * Dates that the app has cleared because their limit moved, and links because their options changed. They return with
   * these, unless the user has chosen another value or none since.
   */
  readonly cleared = new Map<string, unknown>();
  /** What stood in the record before a change without a network has outdated it. */
  readonly emptied = new Map<string, unknown>();

  /** `edit` is the edit that a script reacts to. Without it, the user has typed the values. */
  note(names: readonly string[], edit?: number) {
    this.position = ++clock;
    for (const name of names) {
      this.written.set(name, clock);
      this.edits.set(name, edit ?? clock);
      this.filled.delete(name);
      this.cleared.delete(name);
    }
  }
  /**
   * For values of the server: its answer to an edit of the fields `asked`, or values that it gave unasked, such as
   * defaults. In a record that the user has not changed, they are no unsaved work: `position` stays 0.
   */
  note_answer(names: readonly string[], edit: number, asked: readonly string[] = []) {
    if (this.position) clock++;
    for (const name of names.map(field_of)) {
      this.edits.set(name, edit);
      this.filled.set(name, asked);
      if (this.position) this.written.set(name, clock);
    }
    if (this.position) this.position = clock;
  }
  /** For values copied from another `Record` object of the same row: they still come from the same edits. */
  take_over(other: EditLog, names: readonly string[]) {
    for (const name of names.map(field_of)) {
      this.edits.set(name, other.edit_of(name));
      const asked = other.filled.get(name);
      if (asked) this.filled.set(name, asked);
      if (other.cleared.has(name)) this.cleared.set(name, other.cleared.get(name));
      if (other.emptied.has(name)) this.emptied.set(name, other.emptied.get(name));
    }
  }
  /** The fields whose values the user has typed, or a script has set. */
  get typed(): string[] {
    return [...this.edits.keys()].filter(name => !this.filled.has(name));
  }
  get history(): EditHistory {
    return [...this.edits].map(([name, edit]) => [
      name,
      edit,
      this.written.get(name) ?? 0,
      this.filled.get(name),
    ]);
  }
  /** Takes over the edits of an earlier run of the app. */
  repeat(history: EditHistory) {
    for (const [name, edit, written, asked] of history) {
      this.edits.set(name, edit);
      this.written.set(name, written);
      if (asked) this.filled.set(name, asked);
    }
    this.position = Math.max(0, ...this.written.values());
    // The device's time may have been set back since.
    clock = Math.max(clock, this.position);
  }
  edit_of(name: string, otherwise = 0): number {
    return this.edits.get(field_of(name)) ?? otherwise;
  }
  /** True if the user typed the value, or a script set it. */
  is_typed(name: string): boolean {
    return this.edits.has(name) && !this.filled.has(name);
  }
  /** Fields that the server filled in because one of the changed fields was edited. Some may be read-only. */
  filled_by(changed: ChangeMap): string[] {
    const follows = ([, asked]: [string, readonly string[]]) => asked.some(name => own(changed, name));
    return [...this.filled].filter(follows).map(([name]) => name);
  }
  /** Whether the value was last written after `position`. That can also be a late answer to an earlier edit. */
  is_later(name: string, position: number): boolean {
    return (this.written.get(field_of(name)) ?? 0) > position;
  }
  /** True if the server filled in the value without being asked about an edit. */
  is_default(name: string): boolean {
    return this.filled.get(field_of(name))?.length === 0;
  }
  /**
   * Drops the values of fields that were changed by a later edit than `edit`. Values that the server had filled in
   * itself by the moment `knows` don't count as later: the new answer replaces them.
   */
  without_later(values: RecordValues, edit: number, knows = 0): RecordValues {
    const until = (name: string) => (this.filled.has(field_of(name)) ? Math.max(edit, knows) : edit);
    return Object.fromEntries(Object.entries(values).filter(([name]) => this.edit_of(name) <= until(name)));
  }
}
