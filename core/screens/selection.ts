import { find_again } from '../records/group/apart';
import { work_to_show } from '../records/record/outcomes';
import type { Record } from '../records/record/record';
import { without_running } from '../records/record/runs';
import { missing_in } from '../session/connection/recovery';
import { Failure } from '../session/requests/failures';
import type { SpreadsheetScreen } from './spreadsheet';

/** A tap, click or key press on a row, which is given by its record's id or else by its position. */
export interface SelectionGesture {
  id?: number;
  index?: number;
  toogle?: boolean;
  range?: boolean;
}

/** The new selection after a gesture. Undefined if there is no record at that place. */
export function after_gesture(
  screen: SpreadsheetScreen,
  { id = 0, index = 0, toogle = false, range = false }: SelectionGesture,
): readonly Record[] | undefined {
  const { data, selected_records: selection } = screen;
  const record = id ? data.get_record_by_id(id) : data.get_record_by_index(index);
  if (!record) return undefined;
  // Compare ids, because loading a page creates new record objects.
  const selected = screen.is_selected(record.id);
  if (screen.single_selection) return selected ? [] : [record];
  if (toogle) return selected && selection.length === 1 ? [] : [record];
  // An action that is still running has taken its rows. More rows are meant for the next one.
  const free = () => without_running(screen, selection);
  if (range) {
    const last = data.records.findIndex(({ id: other }) => other === selection.at(-1)?.id);
    const anchor = last < 0 ? index : last;
    const between = data.records.slice(Math.min(index, anchor), Math.max(index, anchor) + 1);
    return [...free(), ...between.filter(candidate => !screen.is_selected(candidate.id))];
  }
  return selected ? selection.filter(({ id: other }) => other !== record.id) : [...free(), record];
}

/**
 * After the list was read again, deselects the rows that its search no longer finds, also those of other pages, and
 * the rows that an action has moved to another page or into a closed group. Otherwise the next action would affect rows
 * that the user can't see.
 */
export async function deselect_gone(screen: SpreadsheetScreen, reading?: Promise<unknown>): Promise<void> {
  const { acted_on, data } = screen;
  const { latest } = data.loads;
  const acted = new Set([...acted_on].map(({ id }) => id));
  const note_shown = work_to_show(screen);
  const answer = await reading;
  // If another page was opened meanwhile, its rows may be the only ones that were read.
  const is_read = data.loads.latest === latest;
  const read = new Set(is_read ? data.records.map(({ id }) => id) : []);
  if (answer && is_read) {
    note_shown();
    const is_grouped = data.records.some(({ grouped_by }) => grouped_by);
    data.deselect(({ id }) => !read.has(id) && (is_grouped || acted.has(id)));
  }
  const others = screen.selected_records.filter(({ id }) => !read.has(id));
  if (!others.length) return;
  const again = missing_in(screen, 'selected rows', () => deselect_gone(screen));
  const found = await find_again(data, others, again);
  if (found instanceof Failure) return;
  const asked = new Set(others);
  data.deselect(record => asked.has(record) && !found.has(record.id));
}
