import { own } from '../by-name';
import type { ChangeMap, RecordValues } from '../types';
import type { Record } from './record';
import { shown_lists } from './values';

/*
 * What stays of typed text. Each value goes back to an edit, which has its moment on one clock for all records, and
 * yields only to what knows that edit:
 *
 * 1. What a script or the server makes of an edit leaves alone what was typed later (`without_later`, below).
 * 2. The answer to a save knows what was typed until the record left (`sent_at`). The rest is still to be saved, in the
 *    record that takes the place of the saved one (`replacing.ts`). What somebody gives up meanwhile counts as sent.
 * 3. A read takes no change away, unless somebody has asked for it to give up what they had typed until then
 *    (`take_row` in `reload.ts`). The same holds for all rows of a list (`FullLoad` in `group/loading.ts`): those that
 *    still hold a change stay, even where the search leaves them out.
 * 4. What is typed into the form of a row goes to the row as it happens there (`pass_on` in `fields/one2many/members.ts`),
 *    but not with a save that was pressed before the form was opened (`stays_behind` in `before-save.ts`).
 * 5. A screen that is built anew hands its edited records on (`screens/screen/carried-edits.ts`).
 */

/** Values of the record itself; the rows of its lists count apart. */
export function has_changes(record: Record): boolean {
  return Object.keys(record._changed).length > 0;
}

/** The names of those that go back to an edit after this moment. */
export const changes_since = ({ _changed, work: { edits } }: Record, moment: number): string[] =>
  Object.keys(_changed).filter(name => edits.edit_of(name) > moment);

/** Asking writes the member forms that are open into their lists, so that their edits count. */
export function has_changed_rows(record: Record): boolean {
  if (Object.keys(record.get_changed_childs_records()).length) return true;
  // A save that waits just now leaves out what was opened since.
  return shown_lists(record).some(field => field.has_open_edits);
}

export const is_record_dirty = (record: Record): boolean => has_changes(record) || has_changed_rows(record);

export const field_of = (name: string) => (name.endsWith('.') ? name.slice(0, -1) : name);

/** One for all records, so that an edit of a row and one of its form or its parent can be told apart. */
let clock = 0;
export const last_moment = () => clock;
/** An act that is later than all edits so far, and earlier than those to come. */
export const next_moment = () => ++clock;

/**
 * What has happened to a record's values, and the edit that each of them goes back to: its own if it was typed, else the
 * one that a script or the server has answered to. A value yields only to what goes back to a later edit.
 */
export class EditLog {
  private latest = 0;
  private readonly written = new Map<string, number>();
  private readonly edits = new Map<string, number>();
  /** What the server has filled in, by the names of the fields that it was asked about. */
  private readonly filled = new Map<string, readonly string[]>();

  /** When something happened last; 0 for a record that nobody has typed into. */
  get position(): number {
    return this.latest;
  }
  /** Without an edit that they go back to, the values were typed. */
  note(names: readonly string[], edit?: number) {
    this.latest = ++clock;
    for (const name of names) {
      this.written.set(name, clock);
      this.edits.set(name, edit ?? clock);
      this.filled.delete(name);
    }
  }
  /** What the server has made of an edit. While there is none these are mere defaults, and no work to lose. */
  note_answer(names: readonly string[], edit: number, asked: readonly string[] = []) {
    if (this.latest) clock++;
    for (const name of names.map(field_of)) {
      this.edits.set(name, edit);
      this.filled.set(name, asked);
      if (this.latest) this.written.set(name, clock);
    }
    if (this.latest) this.latest = clock;
  }
  /** Values that come from another record of the same row go back to the same edits. */
  take_over(other: EditLog, names: readonly string[]) {
    for (const name of names.map(field_of)) {
      this.edits.set(name, other.edit_of(name));
      const asked = other.filled.get(name);
      if (asked) this.filled.set(name, asked);
    }
  }
  edit_of(name: string, otherwise = 0): number {
    return this.edits.get(field_of(name)) ?? otherwise;
  }
  /** By a person, or by a script after an edit. */
  is_typed(name: string): boolean {
    return this.edits.has(name) && !this.filled.has(name);
  }
  /** Read-only values, too, that follow from one of these. */
  filled_by(changed: ChangeMap): string[] {
    const follows = ([, asked]: [string, readonly string[]]) => asked.some(name => own(changed, name));
    return [...this.filled].filter(follows).map(([name]) => name);
  }
  is_later(name: string, position: number): boolean {
    return (this.written.get(field_of(name)) ?? 0) > position;
  }
  /** Filled in without a question about an edit. */
  is_default(name: string): boolean {
    return this.filled.get(field_of(name))?.length === 0;
  }
  /**
   * The values less those that go back to a later edit, companions included. What the server has filled in yields to all
   * that knows it.
   */
  without_later(values: RecordValues, edit: number, knows = 0): RecordValues {
    const until = (name: string) => (this.filled.has(field_of(name)) ? Math.max(edit, knows) : edit);
    return Object.fromEntries(Object.entries(values).filter(([name]) => this.edit_of(name) <= until(name)));
  }
}
