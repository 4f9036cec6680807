import type { RecordValues } from '../types';
import type { Record } from './record';

/** Values of the record itself; the rows of its lists count apart. */
export function has_changes(record: Record): boolean {
  return Object.keys(record._changed).length > 0;
}

/** Asking writes the member forms that are open into their lists, so that their edits count. */
export function has_changed_rows(record: Record): boolean {
  return Object.keys(record.get_changed_childs_records()).length > 0;
}

export const is_record_dirty = (record: Record): boolean => has_changes(record) || has_changed_rows(record);

const field_of = (name: string) => (name.endsWith('.') ? name.slice(0, -1) : name);

/** What the user has edited, in order: an older answer of the server must not overwrite it. */
export class EditLog {
  private count = 0;
  private readonly last = new Map<string, number>();

  get position(): number {
    return this.count;
  }
  note(names: string[]) {
    this.count++;
    for (const name of names) this.last.set(name, this.count);
  }
  /** What the server makes of an edit belongs to it. Without one these are mere defaults. */
  note_answer(names: string[]) {
    if (this.count) this.note(names);
  }
  is_later(name: string, position: number): boolean {
    return (this.last.get(field_of(name)) ?? 0) > position;
  }
  /** The values less those edited after the position, companions included. */
  without_later(values: RecordValues, position: number): RecordValues {
    if (this.count === position) return values;
    return Object.fromEntries(Object.entries(values).filter(([name]) => !this.is_later(name, position)));
  }
}
